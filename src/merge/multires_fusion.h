// Pyramid fusions beside the main one (fusion.h): a three-frame fusion with
// floating-point weights, and the blend of two 16-bit planes.
#pragma once

#include <cstdint>

#include "image/image.h"

// Fuse three NV12 or NV21 frames into `out`, luma first.
//   frames    at least 2 x 2 pixels, all of one size, as are the masks
//   roles     the engine's role table; roles 0, 4 and 1 are normal, darker, darkest
//   ghostMap  0 to 128: how far the darkest frame may be used for chroma
//   zigzag    0 to 128: how far the darker frame may be used
//   portrait  0 to 255
// The OpenCL handle isn't used. Return 0 or 4.
[[nodiscard]] int MultiResFusionY(void* ocl, Image* const* frames, Image* out, const int32_t* roles,
                                  const Image* ghostMap, const Image* zigzag);
[[nodiscard]] int MultiResFusionUV(void* ocl, Image* const* frames, Image* out,
                                   const int32_t* roles, const Image* ghostMap, const Image* zigzag,
                                   const Image* portrait);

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
