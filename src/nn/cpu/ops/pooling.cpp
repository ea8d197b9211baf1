// Maxima and means over windows.
#include <limits>

#include "nn/core/pooling_pads.h"
#include "nn/core/shape.h"
#include "nn/cpu/elements.h"
#include "nn/cpu/operators.h"

namespace {

enum method { max_method = 0, average_method = 1 };

struct window {
  int kernel_h, kernel_w, stride_h, stride_w, pad_top, pad_left;
  bool is(int h, int w, int stride) const {
    return kernel_h == h && kernel_w == w && stride_h == stride && stride_w == stride;
  }
};

// A stretch of rows or columns, end exclusive.
struct span {
  int begin, end;
  int length() const { return end - begin; }
};
span clip(int begin, int length, int low, int high) {
  return {std::max(begin, low), std::min(begin + length, high)};
}

template <typename Element>
Element lowest() {
  if constexpr (std::is_same_v<Element, float>) return std::numeric_limits<float>::lowest();
  if constexpr (std::is_same_v<Element, f16>) return f16(-65504.0f);
  return Element{};
}

// Also notes where each maximum was found, when `places` is given.
template <typename Element>
void pool_max(const tensor_view<Element>& in, const tensor_view<Element>& out, const window& w,
              const tensor_view<Element>* places) {
  for (int n = 0; n < out.dims.n; ++n) {
    for (int c = 0; c < out.dims.c; ++c) {
      for (int oh = 0; oh < out.dims.h; ++oh) {
        const span rows = clip(oh * w.stride_h - w.pad_top, w.kernel_h, 0, in.dims.h);
        for (int ow = 0; ow < out.dims.w; ++ow) {
          const span columns = clip(ow * w.stride_w - w.pad_left, w.kernel_w, 0, in.dims.w);
          Element best = lowest<Element>();
          int64_t place = -1;
          for (int y = rows.begin; y < rows.end; ++y) {
            const Element* row = in.row(n, c, y);
            for (int x = columns.begin; x < columns.end; ++x) {
              if (!(row[x] > best)) continue;
              best = row[x];
              place = y * in.strides.h + x;
            }
          }
          out.row(n, c, oh)[ow] = best;
          if constexpr (is_float_element<Element>) {
            if (places && place >= 0) places->row(n, c, oh)[ow] = static_cast<float>(place);
          }
        }
      }
    }
  }
}

// Quantised means of some windows round in ways of their own.
uint8_t mean_u8(int sum, int cells, const window& w, bool global) {
  if (cells <= 0) return 0;
  if (global) {
    return clamp_u8(static_cast<int>(
        __builtin_fmaf(static_cast<float>(sum), 1.0f / static_cast<float>(cells), 0.5f)));
  }
  if (w.is(3, 3, 1)) return clamp_u8((2 * sum + 9) / 18);
  if (w.is(4, 4, 4)) return clamp_u8((2 * sum + cells - 1) / (2 * cells));  // halves go down
  return clamp_u8((2 * sum + cells) / (2 * cells));
}

template <typename Element>
void pool_average(const tensor_view<Element>& in, const tensor_view<Element>& out, const window& w,
                  const kelp_pads& counted, int pad_value) {
  const bool global = w.kernel_h == in.dims.h && w.kernel_w == in.dims.w && w.kernel_h >= 4 &&
                      w.kernel_w >= 4 && !w.is(4, 4, 4);
  // This window divides by its whole size everywhere.
  const bool fixed = w.is(3, 3, 1);
  for (int n = 0; n < out.dims.n; ++n) {
    for (int c = 0; c < out.dims.c; ++c) {
      for (int oh = 0; oh < out.dims.h; ++oh) {
        const int top = oh * w.stride_h - w.pad_top;
        const span rows = clip(top, w.kernel_h, 0, in.dims.h);
        const span counted_rows = clip(top, w.kernel_h, -counted.top, in.dims.h + counted.bottom);
        for (int ow = 0; ow < out.dims.w; ++ow) {
          const int left = ow * w.stride_w - w.pad_left;
          const span columns = clip(left, w.kernel_w, 0, in.dims.w);
          const int cells =
              counted_rows.length() *
              clip(left, w.kernel_w, -counted.left, in.dims.w + counted.right).length();
          std::conditional_t<std::is_same_v<Element, uint8_t>, int, float> sum = 0;
          for (int y = rows.begin; y < rows.end; ++y) {
            const Element* row = in.row(n, c, y);
            for (int x = columns.begin; x < columns.end; ++x) sum += row[x];
          }
          Element& result = out.row(n, c, oh)[ow];
          if constexpr (std::is_same_v<Element, uint8_t>) {
            const int inside = std::max(rows.length(), 0) * std::max(columns.length(), 0);
            sum += std::max(cells - inside, 0) * pad_value;
            result = mean_u8(sum, cells, w, global);
          } else {
            result = sum / static_cast<float>(fixed ? 9 : std::max(cells, 1));
          }
        }
      }
    }
  }
}

uint32_t run(kelp_net* net, kelp_ref, kelp_ref ref) {
  const auto& layer = *object_at<kelp_layer>(net, ref);
  const shape_rule_context s(net, ref);
  const kelp_tensor* in = bound_input(net, layer, 0);
  const kelp_tensor* out = bound_output(net, layer);
  if (!in || !out) return kelp_not_ready;
  if (in->dtype != out->dtype) return kelp_unsupported;
  if (in->dims.n != out->dims.n || in->dims.c != out->dims.c) return kelp_bad_argument;
  const int method = s.w(21).v;
  if (method != max_method && method != average_method) return kelp_bad_argument;
  const kelp_tensor* places = nullptr;
  if (layer.outputs.count == 2 && in->dtype != kelp_u8) {
    if (method != max_method) return kelp_unsupported;
    places = bound_output(net, layer, 1);
    if (!places || places->dtype != in->dtype) return kelp_bad_argument;
  }
  const window w = {s.w(12).v, s.w(13).v, s.w(14).v, s.w(15).v, s.w(16).v, s.w(17).v};
  kelp_pads effective, counted;
  kelp_pooling_pads(net, ref, &effective, &counted);

  return for_element_type(in->dtype, [&](auto element) -> uint32_t {
    using Element = decltype(element);
    const tensor_view<Element> from(*in), to(*out);
    if (method == average_method) {
      pool_average(from, to, w, counted, s.w(10).v & 0xFF);
    } else if (places) {
      const tensor_view<Element> found(*places);
      pool_max(from, to, w, &found);
    } else {
      pool_max<Element>(from, to, w, nullptr);
    }
    return kelp_ok;
  });
}

}  // namespace

const kelp_op_type cpu_pooling = {.object_size = 36, .run = run};
