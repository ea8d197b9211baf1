#include "face/mask/face_region.h"

#include <algorithm>
#include <cmath>

#include "image/plane_ops.h"
#include "image/resize.h"
#include "image/rotate.h"
#include "platform/memory.h"

namespace {

constexpr float kShorterSide = 150;  // of the crop

// A face with its surroundings.
struct Region {
  int quarters;     // by how many quarter turns clockwise it becomes upright
  int scaledWidth;  // of the picture that the crop is cut from
  int scaledHeight;
  Rect crop;  // in the scaled picture
  Rect mask;  // the same place in the mask
};

// The bounds as shares of a picture's sides.
struct Shares {
  float left, top, right, bottom;

  Rect In(int width, int height) const {
    const auto w = static_cast<float>(width), h = static_cast<float>(height);
    return {static_cast<int>(left * w), static_cast<int>(top * h), static_cast<int>(right * w),
            static_cast<int>(bottom * h)};
  }
};

// A bound moved by a share of the face's size. The one rounding is part of the result.
int Moved(int bound, float share, int64_t size) {
  return SaturateToInt(std::fma(share, static_cast<float>(size), static_cast<float>(bound)));
}

int FindRegion(const Rect& face, int64_t orientation, const Image& picture, const Image& mask,
               Region* region) {
  const int64_t faceWidth = int64_t{face.right} - face.left;
  const int64_t faceHeight = int64_t{face.bottom} - face.top;
  const auto width = static_cast<float>(picture.width), height = static_cast<float>(picture.height);
  const Shares shares = {
      static_cast<float>(std::max(0, Moved(face.left, -0.7f, faceWidth))) / width,
      static_cast<float>(std::max(0, Moved(face.top, -0.6f, faceHeight))) / height,
      static_cast<float>(std::min(picture.width, Moved(face.right, 0.7f, faceWidth))) / width,
      static_cast<float>(std::min(picture.height, Moved(face.bottom, 0.8f, faceHeight))) / height};
  const float across = shares.right - shares.left, down = shares.bottom - shares.top;
  if (across < 1e-6 || down < 1e-6) return kMaskErrArgument;

  const float scale = kShorterSide / std::min(width * across, height * down);
  region->quarters = static_cast<int>((std::max<int64_t>(orientation, 0) % 360 + 45) / 90 % 4);
  region->scaledWidth = static_cast<int>(width * scale);
  region->scaledHeight = static_cast<int>(height * scale);
  if (region->scaledWidth < 2 || region->scaledHeight < 2) return kMaskErrArgument;
  region->crop = shares.In(region->scaledWidth, region->scaledHeight);
  region->mask = shares.In(mask.width, mask.height);
  return IsEmpty(region->crop) || IsEmpty(region->mask) ? kMaskErrArgument : 0;
}

int Rotate(int angle, const FMSK_IMAGE* src, FMSK_IMAGE* dst) {
  if (!src || !dst || src->fmtImg != dst->fmtImg) return kMaskErrArgument;
  const bool swaps = angle != 180;
  if (dst->dwWidth != (swaps ? src->dwHeight : src->dwWidth) ||
      dst->dwHeight != (swaps ? src->dwWidth : src->dwHeight)) {
    return kMaskErrArgument;
  }
  if (src->fmtImg != kFmskGray && src->fmtImg != kFmskBgr) return kMaskErrFormat;
  const auto rotate = src->fmtImg == kFmskGray ? RotatePlane : RotateBGR24;
  rotate(angle, src->pPixel[0], src->dwImgLine[0], src->dwWidth, src->dwHeight, dst->pPixel[0],
         dst->dwImgLine[0], dst->dwWidth, dst->dwHeight);
  return 0;
}

// Makes `dst`, src turned clockwise.
int Turn(int quarters, const FMSK_IMAGE& src, MaskImageGuard* dst) {
  const bool swaps = quarters % 2 != 0;
  QHDR_TRY(dst->Create(src.fmtImg, swaps ? src.dwHeight : src.dwWidth,
                       swaps ? src.dwWidth : src.dwHeight));
  return quarters == 0 ? qelfmsk_ImgCpy(&src, dst->get()) : Rotate(90 * quarters, &src, dst->get());
}

// Makes the upright crop. Of the scaled picture only this part is computed: it may be far
// larger than the picture.
int CutOut(const Image& picture, const Region& region, MaskImageGuard* upright) {
  constexpr int kScratchPerColumn = 16;
  const int scratchSize = kScratchPerColumn * Width(region.crop);
  const Scratch<uint8_t> scratch(scratchSize);
  if (!scratch) return kMaskErrMemory;
  MaskImageGuard crop;
  QHDR_TRY(crop.Create(kFmskBgr, Width(region.crop), Height(region.crop)));
  QHDR_TRY(ResizeBGR24BilinearPart(
      scratch.get(), scratchSize, picture.plane[0], picture.width, picture.height, picture.pitch[0],
      crop->pPixel[0], region.scaledWidth, region.scaledHeight, crop->dwImgLine[0], region.crop));
  return Turn(region.quarters, *crop.get(), upright);
}

}  // namespace

int SegmentRegion(TaskExecutor* executor, const Rect* face, int64_t orientation,
                  const Image& picture, const Image& mask, FaceMask* found, SegmentFace segment) {
  Region region = {};
  region.mask = {0, 0, mask.width, mask.height};
  MaskImageGuard upright, uprightMask;
  Image crop = picture;
  if (face) {
    QHDR_TRY(FindRegion(*face, orientation, picture, mask, &region));
    QHDR_TRY(CutOut(picture, region, &upright));
    crop = QFMS_TransInterImgToQVL(upright.get());
  }

  const bool lies = region.quarters % 2 != 0;
  const int width = Width(region.mask), height = Height(region.mask);
  QHDR_TRY(uprightMask.Create(kFmskGray, lies ? height : width, lies ? width : height));
  Image segmented = QFMS_TransInterImgToQVL(uprightMask.get());
  QHDR_TRY(segment(executor, &crop, &segmented));
  found->place = region.mask;
  return Turn((4 - region.quarters) % 4, *uprightMask.get(), &found->pixels);
}

void Unite(FaceMask* found, Image* mask) {
  const Rect& at = found->place;
  uint8_t* place = Row<uint8_t>(*mask, 0, at.top) + at.left;
  MaxPlanes(place, mask->pitch[0], found->pixels->pPixel[0], found->pixels->dwImgLine[0], place,
            mask->pitch[0], Width(at), Height(at));
}

int GetDealImg(TaskExecutor* executor, const Rect* face, int64_t orientation, const Image* picture,
               Image* mask, SegmentFace segment) {
  if (!picture || !mask) return QHDR_ERR_INVALID_PARAM;
  FaceMask found;
  QHDR_TRY(SegmentRegion(executor, face, orientation, *picture, *mask, &found, segment));
  Unite(&found, mask);
  return 0;
}

int RotateImg90(const FMSK_IMAGE* src, FMSK_IMAGE* dst) { return Rotate(90, src, dst); }
int RotateImg180(const FMSK_IMAGE* src, FMSK_IMAGE* dst) { return Rotate(180, src, dst); }
int RotateImg270(const FMSK_IMAGE* src, FMSK_IMAGE* dst) { return Rotate(270, src, dst); }
