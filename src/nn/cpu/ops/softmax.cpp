// Turns the values along one axis into shares of 1.
#include <cmath>

#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"

namespace {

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
                const uint16_t (&table)[256], float out_scale) {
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

uint32_t softmax_layer(const op_call& call) {
  const auto& p = call.params<kelp_softmax_params>();
  const int axis = p.axis;
  if (axis < 1 || axis > 3 || call.in.dtype != call.out.dtype) return kelp_unsupported;
  return for_element_type(call.in.dtype, [&](auto element) -> uint32_t {
    using Element = decltype(element);
    const tensor_view<Element> from(call.in), to(call.out);
    if constexpr (is_float_element<Element>) {
      softmax(from, to, axis);
    } else {
      softmax_u8(from, to, axis, p.exp_table, call.out.scale);
    }
    return kelp_ok;
  });
}

}  // namespace

const kelp_op_type cpu_softmax = {.object_size = 44, .run = run_op<softmax_layer>};
