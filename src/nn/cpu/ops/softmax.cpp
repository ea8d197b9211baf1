// Turns the values along one axis into shares of 1.
#include "nn/cpu/exponential.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"
#include "platform/memory.h"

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

// Lines along the columns, each on its own.
template <typename Element>
void share_columns(const tensor_view<Element>& in, const tensor_view<Element>& out) {
  for_each_line(in, out, 3, [](const Element* x, int64_t, Element* y, int64_t, int count) {
    float top = x[0], sum = 0;
    for (int i = 1; i < count; ++i) top = std::max<float>(top, x[i]);
    for (int i = 0; i < count; ++i) y[i] = exponential(x[i] - top);
    for (int i = 0; i < count; ++i) sum += y[i];
    for (int i = 0; i < count; ++i) y[i] = y[i] / sum;
  });
}

// Lines along the channels or rows: all that pass through a row of columns at once.
template <typename Element>
uint32_t share_rows(const tensor_view<Element>& in, const tensor_view<Element>& out, int axis) {
  const kelp_dims& d = in.dims;
  const Scratch<float> tops(d.w), sums(d.w);
  if (!tops || !sums) return kelp_no_memory;
  const int count = axis == 1 ? d.c : d.h, width = d.w;
  for (int n = 0; n < d.n; ++n) {
    for (int k = 0; k < (axis == 1 ? d.h : d.c); ++k) {
      const auto row = [&](const tensor_view<Element>& t, int i) {
        return axis == 1 ? t.row(n, i, k) : t.row(n, k, i);
      };
      float *const top = tops.get(), *const sum = sums.get();
      std::copy_n(row(in, 0), width, top);
      std::fill_n(sum, width, 0.0f);
      for (int i = 1; i < count; ++i) {
        const Element* x = row(in, i);
        for (int w = 0; w < width; ++w) top[w] = std::max<float>(top[w], x[w]);
      }
      for (int i = 0; i < count; ++i) {
        const Element* x = row(in, i);
        Element* y = row(out, i);
        for (int w = 0; w < width; ++w) {
          y[w] = exponential(x[w] - top[w]);
          sum[w] += y[w];
        }
      }
      for (int i = 0; i < count; ++i) {
        Element* y = row(out, i);
        for (int w = 0; w < width; ++w) y[w] = y[w] / sum[w];
      }
    }
  }
  return kelp_ok;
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
      if (axis != 3) return share_rows(from, to, axis);
      share_columns(from, to);
    } else {
      softmax_u8(from, to, axis, p.exp_table, call.out.scale);
    }
    return kelp_ok;
  });
}

}  // namespace

const kelp_op_type cpu_softmax = {.object_size = 44, .run = run_op<softmax_layer>};
