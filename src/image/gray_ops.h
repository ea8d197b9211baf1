// Plane operations on whole images: plane 0, 8 bits a sample. Images of one call
// are equally large.
#pragma once

#include <cstdint>
#include <cstring>

#include "image/extremum_filter.h"
#include "image/for_pixels.h"
#include "image/image.h"
#include "image/label.h"
#include "image/lookup_table.h"
#include "image/plane_ops.h"
#include "image/row_bands.h"
#include "image/upscale.h"

// Calls row(y) for every row, side by side where the image is large enough for
// threads to pay. A row and the odd one below it stay together.
//   pixels  kSlowPixels or kFastPixels
template <typename Function>
void ForEachRow(const Image& image, int pixels, const Function& row) {
  ForRowBands(image.height, RowsPerBand(image.width, pixels), [&](int top, int bottom) {
    for (int y = top; y < bottom; ++y) row(y);
  });
}

// dst = pixel(src...) for every pixel. dst may be one of the sources.
template <typename Function, typename... Source>
void MapPixels(Image* dst, const Function& pixel, const Source*... src) {
  ForEachRow(*dst, kFastPixels, [&](int y) {
    MapRow(Row<uint8_t>(*dst, 0, y), dst->width, pixel, Row<const uint8_t>(*src, 0, y)...);
  });
}

inline void FillRect(Image* image, const Rect& rect, uint8_t value) {
  if (rect.right <= rect.left) return;
  for (int y = rect.top; y < rect.bottom; ++y) {
    std::memset(Row<uint8_t>(*image, 0, y) + rect.left, value, Width(rect));
  }
}

inline void FillGray(Image* image, uint8_t value) {
  FillRect(image, {0, 0, image->width, image->height}, value);
}

inline void CopyGray(Image* dst, const Image* src) {
  CopyPlane(dst->plane[0], dst->pitch[0], src->plane[0], src->pitch[0], src->width, src->height);
}

inline void ApplyLut(const Image* src, Image* dst, const uint8_t lut[256]) {
  AdjustImgByTable(src->plane[0], src->width, src->height, src->pitch[0], dst->plane[0],
                   dst->pitch[0], lut);
}

// 255 where src is at least t, else 0.
inline void Threshold(const Image* src, Image* dst, int t) {
  ThresholdPlane(src->plane[0], src->width, src->height, src->pitch[0], dst->plane[0],
                 dst->pitch[0], t);
}

// Masks, in place.
inline void Dilate(Image* mask, int r) {
  DilateMask(mask->plane[0], mask->pitch[0], mask->width, mask->height, r, nullptr);
}
inline void Erode(Image* mask, int r) {
  ErodeMask(mask->plane[0], mask->pitch[0], mask->width, mask->height, r, nullptr);
}
inline void Intersect(Image* mask, const Image* other) {
  AndMask(mask->plane[0], mask->pitch[0], other->plane[0], other->pitch[0], mask->plane[0],
          mask->pitch[0], mask->width, mask->height);
}
[[nodiscard]] inline int Open(Image* mask, int r) {
  return EraseSmallBlobs(mask->plane[0], mask->width, mask->height, mask->pitch[0], r);
}
[[nodiscard]] inline int Close(Image* mask, int r) {
  return FillMaskGaps(mask->plane[0], mask->width, mask->height, mask->pitch[0], r);
}

// 3 x 3 maximum and minimum, in place. Return 0, or 4 with the image as it was.
[[nodiscard]] inline int MaxFilter(Image* image) {
  return MaxFilter3x3InPlace(image->plane[0], image->width, image->height, image->pitch[0]);
}
[[nodiscard]] inline int MinFilter(Image* image) {
  return MinFilter3x3InPlace(image->plane[0], image->width, image->height, image->pitch[0]);
}
// The same over 2r + 1 pixels a side. Images smaller than that stay as they are.
[[nodiscard]] inline int MaxFilter(Image* image, int r) {
  return maxfilter_radius(image->plane[0], image->plane[0], image->width, image->height,
                          image->pitch[0], r);
}
[[nodiscard]] inline int MinFilter(Image* image, int r) {
  return minfilter_radius(image->plane[0], image->plane[0], image->width, image->height,
                          image->pitch[0], r);
}

// Enlarges src by 1 << shift into all of dst.
inline void Upscale(const Image* src, Image* dst, int shift) {
  ScaleCopyPlane(dst->plane[0], dst->width, dst->height, dst->pitch[0], src->plane[0], src->width,
                 src->height, src->pitch[0], nullptr, shift);
}
