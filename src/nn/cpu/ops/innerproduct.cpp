// Multiplies its input by a matrix of weights.
#include "nn/cpu/activation.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/movement.h"
#include "nn/cpu/vec.h"
#include "platform/memory.h"

namespace {

vec_f32 load(const float* from) { return vec_load(from); }
vec_f32 load(const f16* from) { return vec_load_f16(&from->bits); }

template <typename Element>
float dot(const Element* a, const Element* b, int64_t count) {
  vec_f32 sums[4] = {};
  int64_t i = 0;
  for (; i + 4 * vec_lanes <= count; i += 4 * vec_lanes) {
    for (int k = 0; k < 4; ++k) {
      sums[k] = vec_fma(load(a + i + k * vec_lanes), load(b + i + k * vec_lanes), sums[k]);
    }
  }
  const vec_f32 total = (sums[0] + sums[1]) + (sums[2] + sums[3]);
  float result = 0;
  for (int k = 0; k < vec_lanes; ++k) result += total[k];
  for (; i < count; ++i) result = __builtin_fmaf(a[i], b[i], result);
  return result;
}

struct quantisation {
  int32_t input_zero, weight_zero, output_zero, multiplier, shift;
};

template <typename Element>
using bias_type = std::conditional_t<std::is_same_v<Element, uint8_t>, int32_t, Element>;

template <typename Element>
Element multiply(const Element* x, const Element* weights, int64_t count,
                 const bias_type<Element>* bias, const quantisation& q) {
  if constexpr (std::is_same_v<Element, uint8_t>) {
    uint32_t sum = bias ? static_cast<uint32_t>(*bias) : 0;  // wraps as the format expects
    for (int64_t i = 0; i < count; ++i) {
      sum += static_cast<uint32_t>((x[i] - q.input_zero) * (weights[i] - q.weight_zero));
    }
    const int64_t scaled = int64_t{static_cast<int32_t>(sum)} * q.multiplier;
    return clamp_u8(round_shift(scaled, q.shift) + q.output_zero);
  } else {
    return (bias ? static_cast<float>(*bias) : 0) + dot(x, weights, count);
  }
}

template <typename Element>
uint32_t run_typed(const op_call& call) {
  constexpr bool quantised = std::is_same_v<Element, uint8_t>;
  const kelp_tensor* matrix = tensor_at(call.net, call.layer.consts, 0);
  if (!matrix) return kelp_bad_argument;
  const tensor_view<Element> in(call.in), out(call.out);
  const kelp_dims &d = in.dims, &o = out.dims;
  const int64_t item = int64_t{d.c} * d.h * d.w, weight_count = element_count(matrix->dims);
  // Each whole item is multiplied, or every row on its own: the weights' number tells.
  const bool by_row = !quantised && d.c == o.c && d.h == o.h && weight_count == int64_t{d.w} * o.w;
  const int64_t inner = by_row ? d.w : item;
  const int64_t outputs = by_row ? o.w : int64_t{o.c} * o.h * o.w;
  const auto* weights = constant_values<Element>(call.net, call.layer, 0, weight_count);
  const auto& p = call.params<kelp_innerproduct_params>();
  const bool has_bias = p.bias_term != 0;
  const auto* bias =
      has_bias ? constant_values<bias_type<Element>>(call.net, call.layer, 1, outputs) : nullptr;
  const quantisation q = {in.zero_point, zero_point_of(*matrix), out.zero_point, p.quant_multiplier,
                          p.quant_shift};
  if (weight_count != inner * outputs || !weights || (has_bias && !bias) ||
      (quantised && (q.shift < 0 || q.shift > 63))) {
    return kelp_bad_argument;
  }

  const Scratch<Element> dense(item);  // an item without padding
  if (!dense) return kelp_no_memory;
  const axis_strides dense_strides = {item, int64_t{d.h} * d.w, 0, d.w, 1};
  for (int n = 0; n < o.n; ++n) {
    move_elements<Element>(in.plane(n, 0), logical_strides(call.in), dense.get(), dense_strides,
                           {1, d.c, 1, d.h, d.w});
    int64_t i = 0;
    for (int c = 0; c < o.c; ++c) {
      for (int h = 0; h < o.h; ++h) {
        for (int w = 0; w < o.w; ++w, ++i) {
          const int64_t row = i % outputs;
          out.row(n, c, h)[w] = multiply(dense.get() + i / outputs * inner, weights + row * inner,
                                         inner, has_bias ? bias + row : nullptr, q);
        }
      }
    }
  }
  if constexpr (!quantised) {
    return activate_output<Element>(call.net, call.layer, call.out,
                                    static_cast<uint32_t>(p.activation));
  }
  return kelp_ok;
}

uint32_t innerproduct(const op_call& call) {
  if (call.in.dtype != call.out.dtype) return kelp_unsupported;
  if (call.in.dims.n != call.out.dims.n) return kelp_bad_argument;
  return for_element_type(call.in.dtype,
                          [&](auto element) { return run_typed<decltype(element)>(call); });
}

}  // namespace

const kelp_op_type cpu_innerproduct = {.object_size = 36, .run = run_op<innerproduct>};
