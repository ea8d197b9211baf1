// Finds how far a whole picture is shifted, however far that is, from all its pixels.
#pragma once

#include "image/image.h"

struct Shift {
  int x = 0;
  int y = 0;
  bool operator==(const Shift&) const = default;
};

// Finds the shift, in whole pixels, at which the frame shows most nearly what the reference
// shows. Reaches about an eighth of the longer side.
//   reference, frame  luma in plane 0, equally large and bright
//   clear             whether it can be relied on: elsewhere they are less alike. Else there
//                     is no shift
// Returns 0 or 4.
[[nodiscard]] int FindWholeShift(const Image& reference, const Image& frame, Shift* shift,
                                 bool* clear);
