// Arithmetic, thresholds and resampling of the face-mask library's pictures.
//
// Rows are given as pointer and bytes from row to row. A sample type is 0x10 for unsigned
// and 0x110 for signed bytes, as in bits 4-11 of a format. Results are clamped to their
// type. All return 0, or -701 for types that an operation doesn't take; then, and where
// nothing is to be computed, the result stays as it was. A result may be its source.
#pragma once

#include <cstdint>

#include "face/mask/image_record.h"

// result = p1 - p2, signed, and p1 + p2 with a signed p2. These take whole formats.
[[nodiscard]] int qelfmsk_ImgSubtract(const uint8_t* p1, uint32_t dwImgLine1, uint32_t fmt1,
                                      const uint8_t* p2, uint32_t dwImgLine2, uint32_t fmt2,
                                      int8_t* result, uint32_t dwRltLine, uint32_t fmtR,
                                      uint32_t dwWidth, uint32_t height);
[[nodiscard]] int qelfmsk_ImgAdd(const uint8_t* p1, uint32_t dwImgLine1, uint32_t fmt1,
                                 const int8_t* p2, uint32_t dwImgLine2, uint32_t fmt2,
                                 uint8_t* result, uint32_t dwRltLine, uint32_t fmtR,
                                 uint32_t dwWidth, uint32_t height);

// dst = src * k / 256, rounded to the nearest, halves upward. k = 256 writes nothing.
[[nodiscard]] int qelfmsk_ImgMultiConst(const uint8_t* src, uint32_t srcLine, uint32_t srcType,
                                        uint8_t* dst, uint32_t dstLine, uint32_t dstType,
                                        uint32_t width, uint32_t height, int64_t k);

// Goes only a part of the way to src * k / 256: `map` / 256, and where it is 0 nothing is
// written. An entry of the map serves 2^shift rows and columns. Signed samples only.
[[nodiscard]] int qelfmsk_ImgMultiConstByMap(const int8_t* src, uint32_t srcLine, uint32_t srcType,
                                             int8_t* dst, uint32_t dstLine, uint32_t dstType,
                                             uint32_t width, uint32_t height, const uint8_t* map,
                                             int64_t mapLine, int64_t shift, int64_t k);

// dst = (src + offset) * scale / 256, rounded down. Other or unequal types write nothing,
// yet give 0.
int qelfmsk_ImgOffsetScale(const uint8_t* src, uint32_t srcLine, uint32_t srcType, uint8_t* dst,
                           int32_t dstLine, uint32_t dstType, uint32_t width, uint32_t height,
                           int64_t offset, int64_t scale);

// Splits unsigned samples by whether they are above the threshold:
//   mode    1    2  3  4    5    others
//   above   0    s  0  255  s    255
//   others  255  0  s  s    255  0
int qelfmsk_ImgThreshold(const uint8_t* src, uint32_t srcLine, uint8_t* dst, uint32_t dstLine,
                         uint32_t width, uint32_t height, int64_t threshold, int32_t mode);

// Resizes by the nearest pixel: interleaved pictures whose pixels share nothing, and gray
// ones. Returns 0 or -101.
[[nodiscard]] int qelfmsk_ImgZoom(const FMSK_IMAGE* src, const FMSK_IMAGE* dst);

// Resizes a plane: 0 by the nearest pixel, 1 bilinear, 2 by the mean of a block's largest
// and middle pixel, which only shrinks, to at most 256 x 256. Returns 0 or -2.
[[nodiscard]] int qelfmsk_GrayResize(const uint8_t* src, int64_t srcLine, int64_t srcW,
                                     int64_t srcH, uint8_t* dst, int64_t dstLine, int64_t dstW,
                                     int64_t dstH, int32_t mode);

// The plane's value at a place given in 1/256 pixels. A neighbour without weight isn't read.
inline uint8_t InterpolateQ8(const uint8_t* plane, int64_t line, int64_t x, int64_t y) {
  const int fx = static_cast<int>(x & 255), fy = static_cast<int>(y & 255);
  const uint8_t* upper = plane + (y >> 8) * line + (x >> 8);
  const uint8_t* lower = fy ? upper + line : upper;
  const int right = fx ? 1 : 0;
  return static_cast<uint8_t>(((upper[0] * (256 - fx) + upper[right] * fx) * (256 - fy) +
                               (lower[0] * (256 - fx) + lower[right] * fx) * fy) >>
                              16);
}
