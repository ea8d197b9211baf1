// The mean of the (2r + 1) x (2r + 1) window around each pixel, scaled.
//
// The mean is taken with a 16-bit integer factor and truncated, so flat areas may
// come out a little darker or brighter: 255 becomes 252 at r 24. Only the
// rectangle (null: the whole plane) is read and written; its edge pixels repeat
// outward. A null dst means src. All return 0, or 4 with dst untouched.
#pragma once

#include <cstdint>

#include "image/image.h"

// Plane 0, as 8-bit samples whatever the format.
[[nodiscard]] int BoxFilter(const Image* src, Image* dst, int r, const Rect* rect);

// Multiplies the mean by `gain`. Pitches are in samples.
[[nodiscard]] int BoxFilterU8(const uint8_t* src, uint8_t* dst, int width, int height, int srcPitch,
                              int dstPitch, int r, const Rect* rect, int gain);

// Clamps to 0 and 2^bits, itself included.
[[nodiscard]] int BoxFilterU16(const int16_t* src, int16_t* dst, int width, int height,
                               int srcPitch, int dstPitch, int r, const Rect* rect, int bits,
                               int gain);
