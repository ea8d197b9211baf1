// Completes what a low exposure shows of lights, where something passed in front of them.
#pragma once

#include "image/image.h"

// Where the reference frame clips, the low exposure shows a light, unless something dark
// stood before it at that moment. Then no frame has seen what is there, and the low
// exposure takes what it shows of the light around.
//   ref, low  0x801 or 0x802, of one size and aligned; low is changed in place
// Returns 0, 4 or the code of a failed step, with `low` untouched.
[[nodiscard]] int FillHiddenLights(void* mem, const Image* ref, Image* low);
