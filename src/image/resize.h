// Bilinear resizers that work in the caller's scratch memory.
//
// They return 0, -1 (null pointer) or -2 (scratch too small, or a width they don't
// take), then with dst untouched. Sources are at least 2 x 2 pixels.
#pragma once

#include <cstdint>

#include "image/image.h"

// Resizes a 0x801 or 0x802 frame. Luma is interpolated, chroma picks the nearest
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
