// Resizes packed 8-bit pixels so that each output pixel takes the mean of the area that
// it covers.
#pragma once

#include <cstdint>

// Pixels of `channels` bytes; pitches in bytes. Enlarged pictures are interpolated.
// Returns 0 or 4.
[[nodiscard]] int ResizeAreaU8(const uint8_t* src, int64_t srcPitch, int srcWidth, int srcHeight,
                               uint8_t* dst, int64_t dstPitch, int dstWidth, int dstHeight,
                               int channels);
