// What a pooling window may cover beyond the input.
#pragma once

#include "nn/core/net.h"

struct kelp_pads {
  int32_t left, right, top, bottom;
};

// Effective pads of a two-dimensional pooling layer whose shapes are inferred:
// `pads` include what the last window needs, and may be negative when it ends
// inside the input; `extra` are the stored ones that an average counts.
void kelp_pooling_pads(kelp_net* net, kelp_ref layer, kelp_pads* pads, kelp_pads* extra);
