// Brings two differently exposed frames to one brightness, so that their luma can
// be compared.
#pragma once

#include <cstdint>

#include "image/histogram.h"
#include "image/image.h"

// Points the darker of *ref and *frame (the frame, when their means are equal) to
// *matched, a gray copy of its luma with the distribution of the other. Both have
// one size, and the caller releases *matched. Returns 0, or 4 with nothing changed.
[[nodiscard]] int MatchPairBrightness(const Image** ref, const Image** frame, LumaStatistics ofRef,
                                      LumaStatistics ofFrame, Image** matched);
