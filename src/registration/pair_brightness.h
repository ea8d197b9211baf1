// Brings two differently exposed frames to one brightness, so that their luma can
// be compared.
#pragma once

#include <cstdint>

#include "image/histogram.h"
#include "image/image.h"

enum class Darker { kReference, kFrame };  // the frame, when their means are equal

// Builds the table that gives the luma of the darker one the distribution of the other.
[[nodiscard]] Darker MatchPairLut(LumaStatistics ofRef, LumaStatistics ofFrame, uint8_t lut[256]);

// Points the darker of *ref and *frame to *matched, a gray copy that went through that table.
// Both have one size, and the caller releases *matched. Returns 0, or 4 with nothing changed.
[[nodiscard]] int MatchPairBrightness(const Image** ref, const Image** frame, LumaStatistics ofRef,
                                      LumaStatistics ofFrame, Image** matched);
