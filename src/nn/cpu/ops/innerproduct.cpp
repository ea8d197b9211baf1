// Multiplies its input by a matrix of weights.
#include "nn/core/shape.h"
#include "nn/cpu/activation.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/vec.h"

namespace {

float dot(const float* a, const float* b, int64_t count) {
  vec_f32 sums[4] = {};
  int64_t i = 0;
  for (; i + 4 * vec_lanes <= count; i += 4 * vec_lanes) {
    for (int k = 0; k < 4; ++k) {
      sums[k] = vec_fma(vec_load(a + i + k * vec_lanes), vec_load(b + i + k * vec_lanes), sums[k]);
    }
  }
  const vec_f32 total = (sums[0] + sums[1]) + (sums[2] + sums[3]);
  float result = 0;
  for (int k = 0; k < vec_lanes; ++k) result += total[k];
  for (; i < count; ++i) result = __builtin_fmaf(a[i], b[i], result);
  return result;
}

float dot(const f16* a, const f16* b, int64_t count) {
  float result = 0;
  for (int64_t i = 0; i < count; ++i) result += a[i] * static_cast<float>(b[i]);
  return result;
}

// What one output is made of: the rows of some channels, one behind the other.
template <typename Element>
struct vector_view {
  const Element* data;
  int channels, rows, columns;
  int64_t channel_stride, row_stride;

  // Calls part(pointer, place, count) for the dense stretches.
  template <typename Function>
  void for_each_part(Function&& part) const {
    if (row_stride == columns) {
      const int64_t count = int64_t{rows} * columns;
      for (int c = 0; c < channels; ++c) part(data + c * channel_stride, c * count, count);
      return;
    }
    int64_t place = 0;
    for (int c = 0; c < channels; ++c) {
      for (int h = 0; h < rows; ++h, place += columns) {
        part(data + c * channel_stride + h * row_stride, place, int64_t{columns});
      }
    }
  }
};

struct quantisation {
  int32_t input_zero, weight_zero, output_zero, multiplier, shift;
};

template <typename Element>
using bias_type = std::conditional_t<std::is_same_v<Element, uint8_t>, int32_t, Element>;

template <typename Element>
Element multiply(const vector_view<Element>& x, const Element* weights,
                 const bias_type<Element>* bias, const quantisation& q) {
  if constexpr (std::is_same_v<Element, uint8_t>) {
    uint32_t sum = bias ? static_cast<uint32_t>(*bias) : 0;  // wraps as the format expects
    x.for_each_part([&](const uint8_t* part, int64_t place, int64_t count) {
      int32_t partial = 0;
      for (int64_t i = 0; i < count; ++i) {
        partial += (part[i] - q.input_zero) * (weights[place + i] - q.weight_zero);
      }
      sum += static_cast<uint32_t>(partial);
    });
    const int64_t scaled = int64_t{static_cast<int32_t>(sum)} * q.multiplier;
    return clamp_u8(round_shift(scaled, q.shift) + q.output_zero);
  } else {
    float sum = bias ? static_cast<float>(*bias) : 0;
    x.for_each_part([&](const Element* part, int64_t place, int64_t count) {
      sum += dot(part, weights + place, count);
    });
    return sum;
  }
}

template <typename Element>
uint32_t run_typed(const shape_rule_context& s, kelp_net* net, const kelp_layer& layer,
                   const kelp_tensor& input, const kelp_tensor& output) {
  const tensor_view<Element> in(input), out(output);
  const kelp_dims &d = in.dims, &o = out.dims;
  // Either every row is multiplied on its own, or each whole item.
  const bool by_row =
      s.w(17) == d.w && d.c == o.c && d.h == o.h && !std::is_same_v<Element, uint8_t>;
  const int64_t inner = by_row ? d.w : int64_t{d.c} * d.h * d.w;
  const int64_t outputs = by_row ? o.w : int64_t{o.c} * o.h * o.w;
  const auto* weights = constant_values<Element>(net, layer, 0, inner * outputs);
  const auto* bias = constant_values<bias_type<Element>>(net, layer, 1, outputs);
  const bool has_bias = s.w(11) != 0;
  const quantisation q = {
      input.zero_point & 0xFF,
      layer.consts.count ? tensor_at(net, layer.consts, 0)->zero_point & 0xFF : 0,
      output.zero_point & 0xFF, s.w(8).v, s.w(9).v};
  if (!weights || (has_bias && !bias) || q.shift < 0 || q.shift > 63) return kelp_bad_argument;
  const auto value = [&](const vector_view<Element>& x, int64_t i) {
    return multiply(x, weights + i * inner, has_bias ? bias + i : nullptr, q);
  };

  for (int n = 0; n < o.n; ++n) {
    if (by_row) {
      for (int c = 0; c < o.c; ++c) {
        for (int h = 0; h < o.h; ++h) {
          const vector_view<Element> x = {in.row(n, c, h), 1, 1, d.w, 0, d.w};
          for (int i = 0; i < o.w; ++i) out.row(n, c, h)[i] = value(x, i);
        }
      }
      continue;
    }
    const vector_view<Element> x = {in.plane(n, 0), d.c, d.h, d.w, in.strides.c, in.strides.h};
    int64_t i = 0;
    for (int c = 0; c < o.c; ++c) {
      for (int h = 0; h < o.h; ++h) {
        for (int w = 0; w < o.w; ++w) out.row(n, c, h)[w] = value(x, i++);
      }
    }
  }
  if constexpr (is_float_element<Element>) {
    return activate_output<Element>(net, layer, output, static_cast<uint32_t>(s.w(16).v));
  }
  return kelp_ok;
}

uint32_t run(kelp_net* net, kelp_ref, kelp_ref ref) {
  const auto& layer = *object_at<kelp_layer>(net, ref);
  const shape_rule_context s(net, ref);
  const kelp_tensor* in = bound_input(net, layer, 0);
  const kelp_tensor* out = bound_output(net, layer);
  if (!in || !out) return kelp_not_ready;
  if (in->dtype != out->dtype) return kelp_unsupported;
  if (in->dims.n != out->dims.n) return kelp_bad_argument;
  return for_element_type(in->dtype, [&](auto element) {
    return run_typed<decltype(element)>(s, net, layer, *in, *out);
  });
}

}  // namespace

const kelp_op_type cpu_innerproduct = {.object_size = 36, .run = run};
