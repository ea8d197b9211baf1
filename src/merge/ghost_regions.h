// Decides what to do about each ghost between a normal and a low exposure.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "merge/ghost_rects.h"
#include "merge/luminance.h"

// Groups the difference mask into regions and sorts them. All images are small
// copies of one size.
//   diffMap       gray, 255 where the frames differ
//   norm, low     0x604
//   faceMask      gray, non-zero on faces
//   portraitMask  gray; ghosts of the first kind are taken out of it
//   lowWeight     gray; falls to 0 where the low frame is too dark to help
//   highGhosts    receives ghosts on bright ground that the low frame can repair
//   otherGhosts   receives all others
//   giveUp        set to 1 when a ghost can't be merged safely; never cleared
//   scale         what a side of the copies was divided by
//   scene         scene type, 0 to 2
// Returns 0, 4 or the code of a failed step.
[[nodiscard]] int SGR_BuildGhostMaps(const Image* diffMap, const Image* norm, const Image* low,
                                     const Image* faceMask, Image* portraitMask, LumTorrent lum,
                                     Image* lowWeight, GhostRectList* highGhosts,
                                     GhostRectList* otherGhosts, int64_t* giveUp, int scale,
                                     uint32_t scene);
