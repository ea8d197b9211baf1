#include "face/model_input.h"

#include <algorithm>

#include "face/area_resize.h"
#include "image/format.h"
#include "image/resize.h"
#include "image/rotate.h"
#include "platform/memory.h"

namespace {

constexpr int kPixelBytes = 3;

bool IsQuarterTurn(uint32_t rotation) { return rotation == 90 || rotation == 270; }

// The part of an image that a crop names, on even edges. 2 when nothing is left.
int FindWindow(const Image& image, const Rect* crop, Image* window) {
  *window = image;
  if (!crop) return QHDR_OK;
  const bool packed = image.format == QVL_PAF_BGR24;
  const auto evenStart = [=](int edge, int size) {
    const int start = edge < 0 ? 0 : edge & ~1;
    // The odd last row or column has no chroma of its own, so it comes with its neighbours.
    return start == size - 1 && start > 0 && !packed ? start - 2 : start;
  };
  const auto evenEnd = [](int edge, int size) { return edge >= size ? size - 1 : edge / 2 * 2; };
  const int left = evenStart(crop->left, image.width), top = evenStart(crop->top, image.height);
  window->width = evenEnd(crop->right, image.width) - left + 1;
  window->height = evenEnd(crop->bottom, image.height) - top + 1;
  if (window->width < 1 || window->height < 1) return QHDR_ERR_INVALID_PARAM;
  window->plane[0] = Row<uint8_t>(image, 0, top) + left * (packed ? kPixelBytes : 1);
  if (!packed) window->plane[1] = Row<uint8_t>(image, 1, top / 2) + left;
  return QHDR_OK;
}

Image PackedView(uint8_t* pixels, int width, int height) {
  Image view = {};
  view.format = QVL_PAF_BGR24;
  view.width = width;
  view.height = height;
  view.plane[0] = pixels;
  view.pitch[0] = width * kPixelBytes;
  return view;
}

int ToPacked(const Image& image, Image* packed) {
  return PlaceOfU(image.format) == 1 ? NV21ToBGR24Q5(&image, packed)
                                     : NV12ToBGR24Q5(&image, packed);
}

// Resizes and turns the frame before it is converted. Angles that aren't quarter turns
// count as none.
int PrepareSemiPlanar(const Image& window, uint32_t rotation, Image* target) {
  const bool turnsAcross = IsQuarterTurn(rotation);
  const int width = turnsAcross ? target->height : target->width;
  const int height = turnsAcross ? target->width : target->height;
  constexpr int kScratchPerColumn = 18;
  ImageGuard resized, turned;
  const Scratch<uint8_t> scratch(static_cast<size_t>(width) * kScratchPerColumn);
  if (!scratch) return QHDR_ERR_NO_MEMORY;
  QHDR_TRY(CreateImage(resized.out(), width, height, window.format));
  QHDR_TRY(ResizeSemiPlanar(scratch.get(), width * kScratchPerColumn, &window, resized.get()));
  if (!turnsAcross && rotation != 180) return ToPacked(*resized, target);

  QHDR_TRY(CreateImage(turned.out(), target->width, target->height, window.format));
  const int angle = static_cast<int>(rotation);
  RotatePlane(angle, resized->plane[0], resized->pitch[0], width, height, turned->plane[0],
              turned->pitch[0], turned->width, turned->height);
  RotateUVPlane(angle, resized->plane[1], resized->pitch[1], width, height / 2, turned->plane[1],
                turned->pitch[1], turned->width, turned->height / 2);
  return ToPacked(*turned, target);
}

// Brings packed pixels to the target's size and angle.
int ResizeAndTurn(const Image& window, uint32_t rotation, bool area, Image* target) {
  const bool turnsAcross = IsQuarterTurn(rotation), turns = rotation != 0 && rotation != 360;
  const int width = turnsAcross ? target->height : target->width;
  const int height = turnsAcross ? target->width : target->height;
  Scratch<uint8_t> block;
  if (turns && !block.Allocate(static_cast<size_t>(width) * height * kPixelBytes)) {
    return QHDR_ERR_NO_MEMORY;
  }
  uint8_t* resized = turns ? block.get() : target->plane[0];
  const int pitch = width * kPixelBytes;
  if (window.width == width && window.height == height) {
    CopyPlane(resized, pitch, window.plane[0], window.pitch[0], pitch, height);
  } else if (area) {
    QHDR_TRY(ResizeAreaU8(window.plane[0], window.pitch[0], window.width, window.height, resized,
                          pitch, width, height, kPixelBytes));
  } else {
    constexpr int kScratchPerColumn = 16;
    const Scratch<uint8_t> scratch(static_cast<size_t>(width) * kScratchPerColumn);
    if (!scratch) return QHDR_ERR_NO_MEMORY;
    QHDR_TRY(ResizeBGR24Bilinear(scratch.get(), width * kScratchPerColumn, window.plane[0],
                                 window.width, window.height, window.pitch[0], resized, width,
                                 height, pitch));
  }
  if (!turns) return QHDR_OK;
  return RotatePacked(rotation, resized, target->plane[0], kPixelBytes, width, height);
}

// Converts the frame at its own size first.
int PrepareByArea(Image window, uint32_t rotation, Image* target) {
  // The converter leaves odd last columns and rows alone.
  window.width &= ~1;
  window.height &= ~1;
  const Scratch<uint8_t> block(static_cast<size_t>(window.width) * window.height * kPixelBytes + 1);
  if (!block) return QHDR_ERR_NO_MEMORY;
  Image packed = PackedView(block.get(), window.width, window.height);
  QHDR_TRY(ToPacked(window, &packed));
  return ResizeAndTurn(packed, rotation, true, target);
}

}  // namespace

int PrepareModelInput(const Image& image, const Rect* crop, uint32_t rotation, bool area, int width,
                      int height, uint8_t* buffer) {
  const bool packed = image.format == QVL_PAF_BGR24;
  if (!packed && !IsByteFrame(image.format)) return QHDR_ERR_INVALID_PARAM;
  if ((packed || area) && (rotation > 360 || rotation % 90 != 0)) return QHDR_ERR_INVALID_PARAM;
  Image window;
  QHDR_TRY(FindWindow(image, crop, &window));
  Image target = PackedView(buffer, width, height);
  if (packed) return ResizeAndTurn(window, rotation, area, &target);
  return area ? PrepareByArea(window, rotation, &target)
              : PrepareSemiPlanar(window, rotation, &target);
}

int RotatePacked(uint32_t angle, const uint8_t* src, uint8_t* dst, int bytesPerPixel, int width,
                 int height) {
  if (angle > 360 || angle % 90 != 0) return QHDR_ERR_INVALID_PARAM;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x, src += bytesPerPixel) {
      int64_t place = int64_t{y} * width + x;
      if (angle == 90) place = int64_t{x} * height + height - 1 - y;
      if (angle == 180) place = int64_t{height - 1 - y} * width + width - 1 - x;
      if (angle == 270) place = int64_t{width - 1 - x} * height + y;
      std::copy_n(src, bytesPerPixel, dst + place * bytesPerPixel);
    }
  }
  return QHDR_OK;
}
