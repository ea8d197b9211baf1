// Dense alignment of whole frames: where each 16x16 block of a reference lies in
// another frame of the same scene.
//
// The answer is a map with an offset for each block. Calls for different frames may run side by
// side.
#pragma once

#include <cstdint>

#include "image/histogram.h"
#include "image/image.h"
#include "registration/offset_map.h"

// Aligns two frames whose exposures may differ, after bringing them to one
// brightness.
//   ref, frame      8-bit luma in plane 0, equally large, at least 32 x 32
//   ofRef, ofFrame  of the two frames, or of scaled copies
//   map             of the frames' size; all 0 (no motion) when the alignment fails
// Returns 0, 3 (frames too small) or 4.
[[nodiscard]] int LocalAlignTask(const Image* ref, const Image* frame, LumaStatistics ofRef,
                                 LumaStatistics ofFrame, OffsetMap* map);

// The same for frames of equal brightness.
//   robust  0 compares patches by their squared differences around the mean; other
//           values take the search that copes with clipped areas and still scenes
//   levels  how often the frames are halved, 2 to 9; fewer when they are small
// Returns 0, or with the map untouched 3 (also for block sizes other than 16) or 4.
[[nodiscard]] int CalcPatchFlow(const Image* ref, const Image* cur, OffsetMap* map, int robust,
                                int levels);
