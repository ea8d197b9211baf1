// Turns the values along one axis into shares of 1.
#include <cmath>

#include "nn/core/shape.h"
#include "nn/cpu/elements.h"
#include "nn/cpu/operators.h"

namespace {

constexpr int table_offset = 48;  // of the layer's table of weights for 8-bit data

// Calls line(in, in_step, out, out_step, count) for every line along the axis.
template <typename Element, typename Function>
void for_each_line(const tensor_view<Element>& in, const tensor_view<Element>& out, int axis,
                   Function&& line) {
  const kelp_dims& d = in.dims;
  for (int n = 0; n < d.n; ++n) {
    for (int c = 0; c < (axis == 1 ? 1 : d.c); ++c) {
      for (int h = 0; h < (axis == 2 ? 1 : d.h); ++h) {
        for (int w = 0; w < (axis == 3 ? 1 : d.w); ++w) {
          const auto step = [&](const kelp_strides& s) {
            return axis == 1 ? s.c : axis == 2 ? s.h : s.w;
          };
          line(in.row(n, c, h) + w, step(in.strides), out.row(n, c, h) + w, step(out.strides),
               axis == 1   ? d.c
               : axis == 2 ? d.h
                           : d.w);
        }
      }
    }
  }
}

template <typename Element>
void softmax(const tensor_view<Element>& in, const tensor_view<Element>& out, int axis) {
  for_each_line(in, out, axis,
                [](const Element* x, int64_t step, Element* y, int64_t out_step, int count) {
                  float top = x[0];
                  for (int i = 1; i < count; ++i) top = std::max<float>(top, x[i * step]);
                  float sum = 0;
                  for (int i = 0; i < count; ++i) {
                    y[i * out_step] = std::exp(x[i * step] - top);
                    sum += y[i * out_step];
                  }
                  for (int i = 0; i < count; ++i) y[i * out_step] = y[i * out_step] / sum;
                });
}

void softmax_u8(const tensor_view<uint8_t>& in, const tensor_view<uint8_t>& out, int axis,
                const uint16_t table[256], float out_scale) {
  for_each_line(
      in, out, axis, [&](const uint8_t* x, int64_t step, uint8_t* y, int64_t out_step, int count) {
        int top = 0;
        for (int i = 0; i < count; ++i) top = std::max<int>(top, x[i * step]);
        uint32_t sum = 0;
        for (int i = 0; i < count; ++i) sum += table[top - x[i * step]];
        const int64_t share = i32::from(4194304.0f / (out_scale * static_cast<float>(sum))).v;
        for (int i = 0; i < count; ++i) {
          const int64_t weight = table[top - x[i * step]];
          y[i * out_step] = clamp_u8(round_shift(share * weight, 22) + out.zero_point);
        }
      });
}

uint32_t run(kelp_net* net, kelp_ref, kelp_ref ref) {
  const auto& layer = *object_at<kelp_layer>(net, ref);
  const shape_rule_context s(net, ref);
  const kelp_tensor* in = bound_input(net, layer, 0);
  const kelp_tensor* out = bound_output(net, layer);
  if (!in || !out) return kelp_not_ready;
  const int axis = s.w(8).v;
  if (axis < 1 || axis > 3 || in->dtype != out->dtype) return kelp_unsupported;
  return for_element_type(in->dtype, [&](auto element) -> uint32_t {
    using Element = decltype(element);
    const tensor_view<Element> from(*in), to(*out);
    if constexpr (is_float_element<Element>) {
      softmax(from, to, axis);
    } else {
      uint16_t table[256];
      std::memcpy(table, object_at<char>(net, ref) + table_offset, sizeof table);
      softmax_u8(from, to, axis, table, out->scale);
    }
    return kelp_ok;
  });
}

}  // namespace

const kelp_op_type cpu_softmax = {.object_size = 44, .run = run};
