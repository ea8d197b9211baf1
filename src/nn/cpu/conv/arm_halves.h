// Convolution of 16-bit floats with Arm's own arithmetic. Call nothing here unless
// cpu_computes_halves().
#pragma once

#include "nn/cpu/conv/planes.h"
#include "nn/cpu/conv/windows.h"

uint64_t arm_half_scratch_bytes(const conv_args<f16>& args);
void convolve_arm_halves(const conv_args<f16>& args, void* scratch);

// The same arithmetic for sums that are kept as floats.
#if defined(__aarch64__)
struct arm_half_products {
  using value = float;
};
template <>
row_function<float> find_row_function<arm_half_products>(int wanted);
#else
using arm_half_products = half_arithmetic;
#endif
