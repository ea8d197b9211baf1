// Brings small planes, such as masks and maps, back to frame size.
#pragma once

#include <cstdint>

#include "image/image.h"

// Enlarges src 2^s times into dst by linear interpolation, truncating. s = 0 copies.
// Compared with the columns, the rows lag by 2^s: source row 0 fills the first 2^s
// rows, and only then begins the way to row 1.
//   rect  the part of dst to write, null for all of it
// src is at least 2 x 2 pixels.
void ScaleCopyPlane(uint8_t* dst, int dstWidth, int dstHeight, int dstPitch, const uint8_t* src,
                    int srcWidth, int srcHeight, int srcPitch, const Rect* rect, int s);

// Resizes to any size by picking source pixels: index i takes the one nearest to
// scale * (i + 0.5), so that equal sizes shift the picture by one pixel. Returns 0,
// or 4 with dst untouched.
[[nodiscard]] int ResizeNearestU8(const uint8_t* src, int srcWidth, int srcHeight, int srcPitch,
                                  uint8_t* dst, int dstWidth, int dstHeight, int dstPitch);
