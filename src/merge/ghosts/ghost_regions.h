// Decides what to do about each ghost between a normal and a low exposure.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "merge/ghosts/ghost_rects.h"
#include "merge/ghosts/luminance.h"

struct PairGhosts {
  GhostRectList bright = {};  // on bright ground; the low frame can repair them
  GhostRectList others = {};
};

// Groups the difference mask into regions and sorts them. All images are copies of one
// size, a quarter of the frames' sides.
//   pair          YUV444P
//   diffMap       gray, 255 where the frames differ
//   faceMask      gray, non-zero on faces
//   portraitMask  gray; bright ghosts are taken out of it
//   lowWeight     gray; falls to 0 where the low frame is too dark to help
// Returns 0, 4 or the code of a failed step.
[[nodiscard]] int SGR_BuildGhostMaps(const ExposurePair& pair, const Image* diffMap,
                                     const Image* faceMask, Image* portraitMask, Image* lowWeight,
                                     PairGhosts* out);
