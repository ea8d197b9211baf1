// Completes the lights that somebody hides in a low exposure by what is known of them.
#pragma once

#include "merge/ghosts/hidden_light_search.h"

// Fills low.hidden with what the low exposure shows of the lights around, and `gone` with the least
// that the reference tells. Both masks get soft edges.
// Returns 0, or 4 with the frame untouched.
[[nodiscard]] int FillLights(const ReferenceFrame& ref, const LowExposure& low, Image* gone);
