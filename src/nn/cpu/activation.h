// Activations that operators apply to their own results.
#pragma once

#include <limits>

#include "nn/core/layers.h"
#include "nn/cpu/elements.h"

// Applies an activation to `count` elements; NaN stays NaN.
//   slope    the channel's, for PReLU
//   ceiling  the largest result of ReLU
template <typename Element>
void apply_activation(Element* data, int64_t count, uint32_t activation, float slope,
                      float ceiling = std::numeric_limits<float>::infinity()) {
  switch (activation) {
    case kelp_fused_relu:
    case kelp_fused_relu6: {
      const Element zero = 0.0f, top = activation == kelp_fused_relu6 ? 6.0f : ceiling;
      for (int64_t i = 0; i < count; ++i) {
        const Element low = data[i] <= 0 ? zero : data[i];
        data[i] = low > top ? top : low;
      }
      break;
    }
    case kelp_fused_prelu:
      for (int64_t i = 0; i < count; ++i) {
        if (data[i] < 0) data[i] = data[i] * slope;
      }
      break;
    default:
      break;
  }
}

// Applies a layer's fused activation to a whole tensor; PReLU slopes are the
// layer's last constant. 2 for an unknown activation or missing slopes.
template <typename Element>
uint32_t activate_output(kelp_net* net, const kelp_layer& layer, const kelp_tensor& out,
                         uint32_t activation,
                         float ceiling = std::numeric_limits<float>::infinity()) {
  if (activation == kelp_no_activation) return kelp_ok;
  if (activation > kelp_fused_prelu) return kelp_bad_argument;
  const tensor_view<Element> view(out);
  const Element* slopes = nullptr;
  const float* wide_slopes = nullptr;  // 16-bit tensors may have 32-bit slopes
  if (activation == kelp_fused_prelu) {
    const uint32_t last = layer.consts.count - 1;
    slopes = constant_values<Element>(net, layer, last, view.dims.c);
    if (!slopes) wide_slopes = constant_values<float>(net, layer, last, view.dims.c);
    if (!slopes && !wide_slopes) return kelp_bad_argument;
  }
  const auto slope = [&](int c) -> float {
    if (slopes) return slopes[c];
    return wide_slopes ? static_cast<float>(Element(wide_slopes[c])) : 0;
  };
  for (int n = 0; n < view.dims.n; ++n) {
    for (int c = 0; c < view.dims.c; ++c) {
      apply_activation(view.plane(n, c), view.dims.h * view.strides.h, activation, slope(c),
                       ceiling);
    }
  }
  return kelp_ok;
}
