// Makes a low exposure show the reference's moment where somebody passed in front of a
// light. All frames are 0x801, 0x802 or 0xF02, of one format and size, and aligned.
#pragma once

#include "image/image.h"

// Where the reference frame clips, the low exposure shows a light, unless something dark
// stood before it at that moment. Then no frame has seen what is there, and the low
// exposure takes what it shows of the light around.
// Returns 0, 4 or the code of a failed step, with `low` untouched.
[[nodiscard]] int FillHiddenLights(const Image* ref, Image* low);

// The same for two low exposures, of 8 bits, which first of all take such lights from each
// other. Returns 0, 4 or the code of a failed step.
[[nodiscard]] int FillHiddenLightsOfTwo(const Image* ref, Image* a, Image* b);

// Where the frames differ inside the ghost mask, the low exposure takes the reference's
// pixels, darkened. What clips in the reference stays as it is.
//   ghosts  as large as the frames; plane 0 counts
//   rect    the part to look at, with edges on even pixels
//   darken  maps the reference's levels onto the low exposure's, on 8 bits
// Returns 0, 4 or the code of a failed step, with `low` untouched.
[[nodiscard]] int TakeFigures(const Image* ref, Image* low, const Image* ghosts, const Rect& rect,
                              const uint8_t darken[256]);
