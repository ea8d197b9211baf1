// The orders in which products of 16-bit floats are added up.
//
// Each step of such a sum rounds, so the order shows in the last bits of what a network
// gives. Most windows take their taps in turn. The others have orders that suit vectors
// of eight and four pixels; they hold on every processor, whatever its vectors.
#pragma once

#include "nn/cpu/conv/conv.h"
#include "nn/cpu/conv/windows.h"

// Of the general operator's windows; null for products in turn.
const half_order* find_half_order(const window_shape& window, bool depthwise);

// Of 3 x 3 windows in the fast operator.
extern const half_order packed_half_order;

// One output channel of several.
struct half_plane {
  int channel, channels;
  const float* weights;  // by input channel and tap
  float bias;
  f16* output;
  int64_t out_row;
};

// Computes all its rows. Reads up to vec_lanes pixels behind each row.
void sum_halves(const half_order& order, const window_source<float>& source, const row_grid& grid,
                const half_plane& plane);
