// Cleans the flows of a searched level.
#pragma once

#include "registration/patch_flow_level.h"

// Writes the rounded mean of each reference patch, one byte a cell.
void PatchMeans(const FlowLevel& level, uint8_t* means);

// Replaces each flow by a smoothed one, unless the patch then fits clearly worse.
// `halvings` says how much smaller than the frame the level is. Returns 0 or 4.
[[nodiscard]] int RegulariseLevelFlow(FlowLevel* level, int halvings);

// Sets areas without texture to no motion, and clipped ones unless they fit clearly worse
// that way; takes out stray flows. Returns 0 or 4.
[[nodiscard]] int FinishFinestFlow(FlowLevel* level);
