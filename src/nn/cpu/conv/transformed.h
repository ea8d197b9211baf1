// Convolution by 3 x 3 windows with 16 products for four outputs in place of 36: input
// and weights are transformed, multiplied place by place, and the sums transformed back.
#pragma once

#include "nn/cpu/conv/planes.h"

// Weights that were stored transformed; those of 8-bit data four times as large, which
// keeps them whole.
template <typename Element>
using transformed_weight = std::conditional_t<std::is_same_v<Element, uint8_t>, int16_t, Element>;

// How many there are.
template <typename Element>
int64_t transformed_weight_count(int in_channels, int out_channels);

// Like convolve(), of dense planes with stride 1 and a constant border; `args.weights`
// isn't read. False without memory.
template <typename Element>
bool convolve_transformed(const conv_args<Element>& args,
                          const transformed_weight<Element>* weights);
