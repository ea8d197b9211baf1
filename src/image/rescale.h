// Bilinear resizing of 16-bit planes in fixed point.
#pragma once

#include <cstdint>

// Resizes between planes of at least 2 x 2 samples; pitches count samples.
// Destination column i takes source column
//   (i + colOffsetIn) * srcWidth / dstWidth - colOffsetOut,
// rows likewise; offsets of 0.5 align the centres of the samples.
//   bits  sample precision: the lower, the finer the weights
// Returns 0, or 4 with the destination untouched.
[[nodiscard]] int rescale_fixpoint(int16_t* dst, int dstWidth, int dstHeight, int dstPitch,
                                   const int16_t* src, int srcWidth, int srcHeight, int srcPitch,
                                   float colOffsetIn, float rowOffsetIn, float colOffsetOut,
                                   float rowOffsetOut, int bits);
