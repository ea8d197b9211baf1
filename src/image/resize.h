// Bilinear resizers that work in the caller's scratch memory.
//
// They return 0, -1 (null pointer) or -2 (scratch too small, or a width they don't
// take), then with dst untouched. The scratch is aligned for 16-bit values.
#pragma once

#include <algorithm>
#include <cstdint>

#include "image/image.h"

// Resizes an NV12 or NV21 frame. Luma is interpolated, chroma picks the nearest
// pair. dst has an even width; scratchSize is at least 18 bytes a column of dst.
[[nodiscard]] int ResizeSemiPlanar(uint8_t* scratch, int scratchSize, const Image* src, Image* dst);
[[nodiscard]] inline int ResizeSemiPlanarB(uint8_t* scratch, int scratchSize, const Image* src,
                                           Image* dst) {
  return ResizeSemiPlanar(scratch, scratchSize, src, dst);
}

// Resizes an 8-bit plane; scratchSize is at least 10 bytes a column of dst.
[[nodiscard]] int ResizeGrayBilinear(uint8_t* scratch, int scratchSize, const uint8_t* src,
                                     int srcWidth, int srcHeight, int srcPitch, uint8_t* dst,
                                     int dstWidth, int dstHeight, int dstPitch);

// Resizes packed pixels of 3 bytes; scratchSize is at least 16 bytes a column of dst.
// Positions count from the corner pixel, and what lies on or beyond the last source
// row or column repeats the one before it.
[[nodiscard]] int ResizeBGR24Bilinear(uint8_t* scratch, int scratchSize, const uint8_t* src,
                                      int srcWidth, int srcHeight, int srcPitch, uint8_t* dst,
                                      int dstWidth, int dstHeight, int dstPitch);
// The same, but computes only a part of the result, with its corner at the start of dst.
[[nodiscard]] int ResizeBGR24BilinearPart(uint8_t* scratch, int scratchSize, const uint8_t* src,
                                          int srcWidth, int srcHeight, int srcPitch, uint8_t* dst,
                                          int dstWidth, int dstHeight, int dstPitch,
                                          const Rect& part);

// The value halfway between b and c on a cubic through four neighbours.
inline int Midpoint(int a, int b, int c, int d, int white) {
  return std::clamp((9 * (b + c) - a - d + 8) >> 4, 0, white);
}

// Doubles a line: n samples from n / 2, the even ones copied. n is even and at least 6.
// Samples are uint8_t or uint16_t.
template <typename Sample>
void Upscale2xLine(const Sample* src, Sample* dst, int n, int white = 255);
