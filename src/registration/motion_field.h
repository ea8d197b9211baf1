// Dense alignment of a part of a frame: where each block of a reference lies in
// another frame of the same scene and brightness.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "registration/offset_map.h"

// Writes the offsets of the rectangle's blocks.
//   ref, cur     8-bit luma in plane 0
//   map          of the rectangle's size, with blocks of 8 << finestLevel
//   rect         of both frames, null for all of ref; may reach outside them
//   levels       how often the rectangle is halved, at most 9; 0 chooses by its size
//   finestLevel  the last halving that is searched, 0 or more
//   margin       how many pixels around the rectangle are searched as well
// Returns 0, or with the map untouched 2 (empty rectangle), 3 (block size and
// finest level don't match) or 4.
[[nodiscard]] int CalcMotionField(const Image* ref, const Image* cur, OffsetMap* map,
                                  const Rect* rect, int levels, int finestLevel, int margin);
