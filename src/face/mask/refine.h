// Lets the soft edges of a mask follow the edges of a picture.
#pragma once

#include <cstdint>

// Smooths p, guided by I: inside each (2r + 1) x (2r + 1) window the result is close to a
// linear function of the guide. All three planes share a pitch; q may be p.
//   eps  holds back the slope where the guide is nearly flat; at least 1 for sums that fit
// Returns 0, 1 (eps not above 0) or 4, then with q untouched.
[[nodiscard]] int GuidedFilter_U8(const uint8_t* I, const uint8_t* p, uint8_t* q, int64_t pitch,
                                  int64_t w, int64_t h, int64_t r, float eps);

// The mean of the window around each pixel, edges repeated, toward zero. dst may be src.
// Below its first row the 8-bit form may give one less. The 32-bit form has no padding.
// Both return 0, or 4 with dst untouched.
[[nodiscard]] int BoxMean_U8(const uint8_t* src, int pitch, int w, int h, uint8_t* dst, int r);
[[nodiscard]] int BoxMean_I32(const int32_t* src, int w, int h, int32_t* dst, int r);
