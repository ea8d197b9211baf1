// Pyramid fusions beside the main one (fusion.h): a three-frame fusion with
// floating-point weights, and the blend of two 16-bit planes.
#pragma once

#include <cstdint>

#include "image/image.h"

// NV12 or NV21, of one size, at least 2 x 2 pixels.
struct TwoLowExposures {
  Image* normal;
  Image* dark;
  Image* darkest;
};

// Fuse three frames into `out`, first luma, which the colours then follow. All masks are as large.
//   darkTrust, darkestTrust  0 to 128: how far each frame may be used
//   portraits                0 to 255
// Return 0 or 4.
[[nodiscard]] int MultiResFusionY(const TwoLowExposures& frames, const Image* darkTrust,
                                  Image* out);
[[nodiscard]] int MultiResFusionUV(const TwoLowExposures& frames, const Image* darkTrust,
                                   const Image* darkestTrust, const Image* portraits, Image* out);

// Fuses the luma planes of `count` frames, at most four, into the output's.
//   weights    a plane for each frame, with the frames' luma pitch as row length; they
//              sum up to 1 at each pixel and are overwritten
//   maxLevels  0 for no limit
//   refIndex   the frame that sets the tone when `correctTone`
// Returns 0 or 4.
[[nodiscard]] int MultiResolutionFusion(Image* const* frames, float* const* weights, int count,
                                        int maxLevels, Image* out, int refIndex, bool correctTone);

// Blends `other` into `base` where the map allows it and `other` is better
// exposed, and keeps a smoothed half of the change.
//   map   0 (keep base) to 256; overwritten
//   bits  precision of the samples
// The planes share size and pitch (in samples). Returns 0, or 4 with base and
// map unchanged.
[[nodiscard]] int MultiResolutionFusion16(int16_t* base, const int16_t* other, int16_t* map,
                                          int width, int height, int pitch, int bits);
