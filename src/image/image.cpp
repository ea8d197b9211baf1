#include "image/image.h"

#include "image/format.h"
#include "platform/memory.h"

namespace {

// The rectangle's first byte in a plane.
uint8_t* Corner(const Image& image, int plane, const PlaneInfo& info, const Rect& rect) {
  return Row<uint8_t>(image, plane, rect.top / info.yShare) + LineBytes(info, rect.left);
}

}  // namespace

bool Contains(const Image& image, const Rect& rect) {
  return rect.left >= 0 && rect.left <= rect.right && rect.right <= image.width && rect.top >= 0 &&
         rect.top <= rect.bottom && rect.bottom <= image.height;
}

int CalcPlaneLayout(Image* image, int32_t width, int32_t height, uint32_t format, int32_t rows[3]) {
  if (!image) return QHDR_ERR_INVALID_PARAM;
  image->format = format;
  image->width = width;
  image->height = height;
  for (int k = 0; k < 3; ++k) image->pitch[k] = rows[k] = 0;
  const FormatInfo* info = FindFormat(format);
  if (!info || !info->Allows(FormatInfo::kCreate)) return QHDR_ERR_UNSUPPORTED;
  for (int k = 0; k < info->planes; ++k) {
    image->pitch[k] = PaddedPitch(LineBytes(info->plane[k], width));
    rows[k] = height / info->plane[k].yShare;
  }
  return QHDR_OK;
}

int CreateImage(Image** out, int32_t width, int32_t height, uint32_t format) {
  *out = nullptr;
  Image image = {};
  int32_t rows[3];
  QHDR_TRY(CalcPlaneLayout(&image, width, height, format, rows));
  int64_t bytes = 0;
  for (int k = 0; k < 3; ++k) bytes += int64_t{rows[k]} * image.pitch[k];
  if (bytes < 0 || bytes > INT32_MAX) return QHDR_ERR_NO_MEMORY;

  auto* record = static_cast<Image*>(MMemAlloc(nullptr, sizeof(Image)));
  if (!record) return QHDR_ERR_NO_MEMORY;
  auto* block = static_cast<uint8_t*>(MMemAlloc(nullptr, bytes));
  if (!block) {
    MMemFree(nullptr, record);
    return QHDR_ERR_NO_MEMORY;
  }
  for (int k = 0; k < 3 && image.pitch[k] != 0; ++k) {
    image.plane[k] = block;
    block += int64_t{rows[k]} * image.pitch[k];
  }
  // A line too short for one sample leaves no pitch, yet the block needs an owner.
  if (!image.plane[0]) image.plane[0] = block;
  *record = image;
  *out = record;
  return QHDR_OK;
}

void ReleaseImage(Image** image) {
  if (!*image) return;
  MMemFree(nullptr, (*image)->plane[0]);
  MMemFree(nullptr, *image);
  *image = nullptr;
}

int CopyImage(Image* dst, const Image* src) { return CopyImageRect(dst, nullptr, src, nullptr); }

int CopyImageRect(Image* dst, const Rect* dstRect, const Image* src, const Rect* srcRect) {
  if (!dst || !src || dst->format != src->format) return QHDR_ERR_INVALID_PARAM;
  const Rect to = dstRect ? *dstRect : Rect{0, 0, dst->width, dst->height};
  const Rect from = srcRect ? *srcRect : Rect{0, 0, src->width, src->height};
  if (!Contains(*dst, to) || !Contains(*src, from) || Width(to) != Width(from) ||
      Height(to) != Height(from)) {
    return QHDR_ERR_INVALID_PARAM;
  }
  const FormatInfo* info = FindFormat(src->format);
  if (!info || !info->Allows(FormatInfo::kCopy)) return QHDR_ERR_UNSUPPORTED;
  for (int k = 0; k < info->planes; ++k) {
    const PlaneInfo& plane = info->plane[k];
    CopyPlane(Corner(*dst, k, plane, to), dst->pitch[k], Corner(*src, k, plane, from),
              src->pitch[k], LineBytes(plane, Width(from)), Height(from) / plane.yShare);
  }
  return QHDR_OK;
}

void CopyPlane(uint8_t* dst, int dstPitch, const uint8_t* src, int srcPitch, int bytes, int rows) {
  for (int y = 0; y < rows; ++y) {
    MMemCpy(dst + int64_t{y} * dstPitch, src + int64_t{y} * srcPitch, bytes);
  }
}
