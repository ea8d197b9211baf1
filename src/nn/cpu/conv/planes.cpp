/*
 * Picks how planes are convolved from the element type, the CPU and the width that sums need, then
 * hands the work on. Asking for the scratch size and convolving make the same choice from the same
 * arguments, so memory sized by one fits the other. A caller therefore asks with the very
 * arguments it will convolve with.
 */
#include "nn/cpu/conv/planes.h"

#include "nn/cpu/conv/arm_halves.h"
#include "nn/cpu/conv/plane_convolution.h"

namespace {

// Calls run(convolution) with the arithmetic that a call needs.
template <typename Element, typename Function>
auto with_arithmetic(const conv_args<Element>& args, Function&& run) {
  if constexpr (std::is_same_v<Element, float>) {
    return run(plane_convolution<float, float_arithmetic>(args));
  } else if constexpr (std::is_same_v<Element, f16>) {
    return run(plane_convolution<f16, half_arithmetic>(args));
  } else {
    // Both returns of this branch must have the same type, since auto deduces a single one.
    if (args.wide_sums) return run(plane_convolution<uint8_t, wrapping_arithmetic<uint64_t>>(args));
    return run(plane_convolution<uint8_t, integer_arithmetic>(args));
  }
}

}  // namespace

template <typename Element>
uint64_t conv_scratch_bytes(const conv_args<Element>& args) {
  if constexpr (std::is_same_v<Element, f16>) {
    if (cpu_computes_halves()) return arm_half_scratch_bytes(args);
  }
  return with_arithmetic(args, [](auto&& convolution) { return convolution.scratch_bytes(); });
}

template <typename Element>
void convolve(const conv_args<Element>& args, void* scratch) {
  if constexpr (std::is_same_v<Element, f16>) {
    if (cpu_computes_halves()) return convolve_arm_halves(args, scratch);
  }
  with_arithmetic(args, [&](auto&& convolution) { convolution.run(scratch); });
}

// The template bodies are visible here alone, so each element type in use needs its pair of
// instantiations.
template uint64_t conv_scratch_bytes(const conv_args<float>&);
template uint64_t conv_scratch_bytes(const conv_args<f16>&);
template uint64_t conv_scratch_bytes(const conv_args<uint8_t>&);
template void convolve(const conv_args<float>&, void*);
template void convolve(const conv_args<f16>&, void*);
template void convolve(const conv_args<uint8_t>&, void*);
