// Masks joined with each other, and grown or shrunk.
//
// All masks of a call have one size; otherwise it returns -102 and writes nothing.
#pragma once

#include <cstdint>

#include "face/mask/mask.h"

// The larger, or the smaller, of a and b in each pixel. They only look at what rcMask says
// is content; out's becomes the rectangle around both, or inside both. Outside the part
// that is combined `out` holds b, or what it held when it is a. Return 0 or -102.
[[nodiscard]] int qelfmsk_MaskUnion(const FMSK_MASK* a, const FMSK_MASK* b, FMSK_MASK* out);
[[nodiscard]] int qelfmsk_MaskIntersect(const FMSK_MASK* a, const FMSK_MASK* b, FMSK_MASK* out);

// a - b inside a's rcMask, at least 0. out may be a, but not b.
[[nodiscard]] int qelfmsk_MaskSubtract(const FMSK_MASK* a, const FMSK_MASK* b, FMSK_MASK* out);

// The largest or smallest value of the window of 2 (k / 2) + 1 rows and columns. Pixels
// whose window reaches over an edge stay; so do, when growing, the last row and column of
// the others. dst may be src; its rcMask stays. Return 0, -102 or -201.
[[nodiscard]] int qelfmsk_MaskDilate(const FMSK_MASK* src, FMSK_MASK* dst, int64_t k);
[[nodiscard]] int qelfmsk_MaskErode(const FMSK_MASK* src, FMSK_MASK* dst, int64_t k);

// The smallest value up to r pixels away in the same row or column, and 0 where these
// reach over an edge. Writes nothing when that is everywhere. Returns 0, -2 (null), -102
// or -201.
[[nodiscard]] int qelfmsk_MaskErodeCross(const FMSK_MASK* src, FMSK_MASK* dst, int64_t r);
