// Local contrast for 16-bit luma.
#pragma once

#include "image/image.h"

// Equalises the histogram of plane 0 in tiles x tiles overlapping areas, with
// limited contrast. Dark samples stay as they are, and so do pixels where the
// mask is high.
//   dst        of src's size, may be src; its other planes stay as they are
//   mask       8-bit plane of 1 / 2^maskShift of the size, at least 2 x 2
//   bits       significant bits of a sample, 3 or more
//   tiles      2 or more, at most the width and the height
// Returns 0, or 4 with dst untouched.
[[nodiscard]] int CLAHE(const Image* src, Image* dst, const Image* mask, int maskShift, int bits,
                        int tiles);
