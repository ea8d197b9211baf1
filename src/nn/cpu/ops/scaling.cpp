// Operators that apply stored constants to every channel or element.
#include "nn/cpu/activation.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"

namespace {

template <typename Element>
uint32_t scale_floats(const op_call& call) {
  const tensor_view<Element> in(call.in), out(call.out);
  const int channels = in.dims.c, width = in.dims.w;
  const kelp_tensor* scale = tensor_at(call.net, call.layer.consts, 0);
  if (!scale || (scale->layout != kelp_bias && scale->layout != kelp_planar)) {
    return kelp_bad_argument;
  }
  const bool by_element = scale->layout == kelp_planar;
  const int64_t plane = int64_t{in.dims.h} * width;
  const int64_t count = by_element ? in.dims.n * channels * plane : channels;
  const auto* scales = constant_values<Element>(call.net, call.layer, 0, count);
  const auto* offsets = constant_values<Element>(call.net, call.layer, 1, count);
  if (!scales || !offsets) return kelp_bad_argument;
  for_each_row(in.dims, [&](int n, int c, int h) {
    const Element* x = in.row(n, c, h);
    Element* y = out.row(n, c, h);
    const int64_t first = by_element ? (int64_t{n} * channels + c) * plane + int64_t{h} * width : c;
    const int step = by_element ? 1 : 0;
    for (int i = 0; i < width; ++i) {
      y[i] = fused(x[i], scales[first + i * step], offsets[first + i * step]);
    }
  });
  return activate_output<Element>(
      call.net, call.layer, call.out,
      static_cast<uint32_t>(call.params<kelp_scale_params>().activation));
}

uint32_t scale_bytes(const op_call& call) {
  const tensor_view<uint8_t> in(call.in), out(call.out);
  const auto& p = call.params<kelp_scale_params>();
  const int channels = in.dims.c, shift = p.shift;
  const kelp_tensor* scale = tensor_at(call.net, call.layer.consts, 0);
  const auto* offsets = constant_values<int32_t>(call.net, call.layer, 1, channels);
  if (!scale || !offsets || shift < 0 || shift > 63) return kelp_bad_argument;
  if (scale->dtype != kelp_u8 && scale->dtype != kelp_i32) return kelp_unsupported;
  const auto* bytes = constant_values<uint8_t>(call.net, call.layer, 0, channels);
  const auto* words = constant_values<int32_t>(call.net, call.layer, 0, channels);
  if (!bytes && !words) return kelp_bad_argument;
  for_each_row(in.dims, [&](int n, int c, int h) {
    const int64_t factor =
        words ? words[c] : int64_t{bytes[c] - scale->zero_point} * p.scale_multiplier;
    const uint8_t* x = in.row(n, c, h);
    uint8_t* y = out.row(n, c, h);
    for (int i = 0; i < in.dims.w; ++i) {
      y[i] = clamp_u8(round_shift(x[i] * factor, shift) + offsets[c]);
    }
  });
  return kelp_ok;
}

uint32_t scale(const op_call& call) {
  if (call.in.dtype != call.out.dtype || !same_dims(call.in.dims, call.out.dims)) {
    return kelp_bad_argument;
  }
  return for_element_type(call.in.dtype, [&](auto element) {
    using Element = decltype(element);
    if constexpr (std::is_same_v<Element, uint8_t>) {
      return scale_bytes(call);
    } else {
      return scale_floats<Element>(call);
    }
  });
}

template <typename Element>
uint32_t clamp_channels(const op_call& call) {
  const tensor_view<Element> in(call.in), out(call.out);
  const auto* upper = constant_values<Element>(call.net, call.layer, 0, in.dims.c);
  const auto* lower = constant_values<Element>(call.net, call.layer, 1, in.dims.c);
  if (!upper || !lower || tensor_at(call.net, call.layer.consts, 0)->layout != kelp_bias ||
      call.in.dtype != call.out.dtype || !same_dims(in.dims, out.dims)) {
    return kelp_bad_argument;
  }
  for_each_row(in.dims, [&](int n, int c, int h) {
    const Element* x = in.row(n, c, h);
    Element* y = out.row(n, c, h);
    for (int i = 0; i < in.dims.w; ++i) {
      const Element below = x[i] < upper[c] ? x[i] : upper[c];
      y[i] = below > lower[c] ? below : lower[c];
    }
  });
  return kelp_ok;
}

uint32_t clamp(const op_call& call) {
  if (call.in.dtype == kelp_f32) return clamp_channels<float>(call);
  if (call.in.dtype == kelp_f16) return clamp_channels<f16>(call);
  return kelp_unsupported;
}

}  // namespace

const kelp_op_type cpu_scale = {.object_size = 40, .run = run_op<scale>};
const kelp_op_type cpu_clamp = {.object_size = 40, .run = run_op<clamp>};
