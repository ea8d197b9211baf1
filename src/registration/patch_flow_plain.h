// The plain search of a level: patches are compared by their squared differences
// around the mean, in floating point, and every cell is searched on its own.
#pragma once

#include "registration/patch_flow_search.h"

// Improves the level's flows, with up to `iterations` gradient steps a cell in each
// of two passes. Returns 0 or 4.
[[nodiscard]] int SearchLevelPlain(FlowLevel* level, const PatchGradients& gradients,
                                   int iterations);

// Smooths the flows of flat patches and takes the median elsewhere. Returns 0 or 4.
[[nodiscard]] int BlendLevelFlowPlain(FlowLevel* level);
