// The orders in which products of 16-bit floats are added up.
//
// Each step of such a sum rounds, so the order shows in the last bits of what a network
// gives. Most windows take their taps in turn. The others have orders that suit vectors
// of eight and four pixels; they hold on every processor, whatever its vectors.
#pragma once

#include <array>

#include "nn/cpu/conv/planes.h"

enum class half_rounding {
  once,    // each step to a half, like a fused multiply-add of halves
  twice,   // each step to a float and on to a half
  at_end,  // steps are those of floats
};
enum class half_merging {
  in_turn,  // partial sums are added to the total one by one
  crossed,  // (total + first) + (second + third), of floats
};

// How the products of one input channel, or of two, come to a pixel's total.
struct half_program {
  int8_t sizes[5];  // how many taps each sum takes: first the total, then partial ones
  int8_t taps[49];  // sum after sum; those of a second input channel follow the first's
  half_rounding steps = half_rounding::once;
  half_merging merge = half_merging::in_turn;
  const half_program* single = nullptr;  // programs of two channels: for a last one alone
};

// Of the general operator's windows; null for products in turn.
const half_order* find_half_order(const window_shape& window, bool depthwise);

// Of 3 x 3 windows in the fast operator.
extern const half_order packed_half_order;

// The programs of a row's pixels, and the pixel where each ends.
struct half_span {
  int end;
  const half_program* steps;
};
using half_spans = std::array<half_span, 3>;

// Of row y of `rows`, in one of several output channels.
half_spans find_half_spans(const half_order& order, int channel, int channels, int y, int rows,
                           int width);
