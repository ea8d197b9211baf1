// Smooths a plane but keeps the edges of a guide: inside each (2r + 1) x (2r + 1)
// window the result is the linear function of the guide that fits the plane best.
//
// `eps` holds back the slope where the guide is nearly flat; its fraction is
// dropped. Only the rectangle (null: the whole plane) is read and written, and
// the windows are mirrored at its edges, so r must be below its width and its
// height - 1. All return 0, or 4 with dst untouched.
#pragma once

#include <cstdint>

#include "image/image.h"

// Plane 0 of each image, as 8-bit samples. dst may be src or guide.
[[nodiscard]] int GuidedFilter(const Image* guide, const Image* src, Image* dst, int r,
                               const Rect* rect, double eps);

// Samples of up to 12 bits, r up to 15; pitches are in samples. The result isn't
// clamped. dst may be src or guide.
[[nodiscard]] int GuidedFilter16(const int16_t* guide, const int16_t* src, int16_t* dst, int width,
                                 int height, int pitchGuide, int pitchSrc, int pitchDst, int r,
                                 const Rect* rect, double eps);

// Gives the linear functions in place of their result, which is
// (meanA * guide + meanB * 256) >> 10. Both planes are written with a pitch of
// `width` samples, whatever pitchMeanA and pitchMeanB say.
[[nodiscard]] int GuidedFilter16AB(const int16_t* guide, const int16_t* src, int16_t* meanA,
                                   int16_t* meanB, int width, int height, int pitchGuide,
                                   int pitchSrc, int pitchMeanA, int pitchMeanB, int r,
                                   const Rect* rect, double eps);
