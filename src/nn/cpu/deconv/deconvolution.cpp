// Transposed convolution: every input element spreads its window of weights over
// the output.
#include "nn/core/shape.h"
#include "nn/cpu/activation.h"
#include "nn/cpu/operators.h"

namespace {

struct deconvolution_layer {
  explicit deconvolution_layer(const shape_rule_context& s)
      : group(s.w(12).v),
        kernel_h(s.w(14).v),
        kernel_w(s.w(15).v),
        stride_h(s.w(16).v),
        stride_w(s.w(17).v),
        dilation_h(s.w(18).v),
        dilation_w(s.w(19).v),
        pad_top(std::max(s.w(20).v, 0)),
        pad_left(std::max(s.w(21).v, 0)),
        pad_bottom(std::max(s.w(22).v, 0)),
        pad_right(std::max(s.w(23).v, 0)),
        extra_h(s.byte(139).v + s.byte(141).v),
        extra_w(s.byte(140).v + s.byte(142).v),
        has_bias(s.w(24) != 0),
        multiplier(s.w(28).v),
        shift(s.byte(119).v),
        activation(s.load<uint32_t>(135)) {}

  int taps() const { return kernel_h * kernel_w; }

  int group, kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
  int pad_top, pad_left, pad_bottom, pad_right, extra_h, extra_w;
  bool has_bias;
  int32_t multiplier, shift;
  uint32_t activation;
};

// One output channel before it is cropped. The columns of each stride phase lie
// side by side, so that an input row spreads to neighbouring places.
struct full_plane {
  full_plane(const deconvolution_layer& p, const kelp_dims& in)
      : height((in.h - 1) * p.stride_h + (p.kernel_h - 1) * p.dilation_h + 1),
        width((in.w - 1) * p.stride_w + (p.kernel_w - 1) * p.dilation_w + 1),
        stride(p.stride_w),
        phase((width + stride - 1) / stride),
        row(phase * stride) {}

  int place(int x) const { return x % stride * phase + x / stride; }
  int64_t size() const { return int64_t{row} * height; }

  int height, width, stride, phase, row;
};

// Where the weight of (output channel, input channel, tap) lies.
struct weight_strides {
  int64_t out, in, group;
};

// What sums are kept in: halves round at every step.
template <typename Element>
using sum_type = std::conditional_t<std::is_same_v<Element, uint8_t>, int32_t, Element>;

inline void multiply_add(float& sum, float x, float w, int, int) {
  sum = __builtin_fmaf(x, w, sum);
}
inline void multiply_add(f16& sum, f16 x, f16 w, int, int) { sum = __builtin_fmaf(x, w, sum); }
inline void multiply_add(int32_t& sum, uint8_t x, uint8_t w, int zero_x, int zero_w) {
  sum += (w - zero_w) * (x - zero_x);
}

// Adds all input channels of a group. An output element receives its products in
// the order of the input's rows, columns and channels.
template <typename Element>
void scatter(const deconvolution_layer& p, const full_plane& full, const tensor_view<Element>& in,
             int n, int first_channel, int channels, const Element* weights, int64_t channel_stride,
             int weight_zero, sum_type<Element>* sums) {
  for (int y = 0; y < in.dims.h; ++y) {
    for (int ky = 0; ky < p.kernel_h; ++ky) {
      auto* row = sums + int64_t{y * p.stride_h + ky * p.dilation_h} * full.row;
      for (int kx = p.kernel_w - 1; kx >= 0; --kx) {
        auto* __restrict to = row + full.place(kx * p.dilation_w);
        for (int i = 0; i < channels; ++i) {
          const Element w = weights[i * channel_stride + ky * p.kernel_w + kx];
          const Element* __restrict from = in.row(n, first_channel + i, y);
          for (int x = 0; x < in.dims.w; ++x) {
            multiply_add(to[x], from[x], w, in.zero_point, weight_zero);
          }
        }
      }
    }
  }
}

template <typename Element>
void crop(const deconvolution_layer& p, const full_plane& full, const sum_type<Element>* sums,
          sum_type<Element> bias, const tensor_view<Element>& out, int n, int channel) {
  for (int y = 0; y < out.dims.h; ++y) {
    Element* to = out.row(n, channel, y);
    const int from_y = y + p.pad_top;
    for (int x = 0; x < out.dims.w; ++x) {
      const int from_x = x + p.pad_left;
      // Output padding reaches beyond what any window covers.
      const bool covered = from_y < full.height && from_x < full.width;
      const auto sum = covered ? sums[int64_t{from_y} * full.row + full.place(from_x)] : bias;
      if constexpr (std::is_same_v<Element, uint8_t>) {
        to[x] = clamp_u8(round_shift(int64_t{sum} * p.multiplier, p.shift) + out.zero_point);
      } else {
        to[x] = sum;
      }
    }
  }
}

template <typename Element>
uint32_t run_typed(kelp_net* net, const kelp_layer& layer, const deconvolution_layer& p,
                   const kelp_tensor& input, const kelp_tensor& output) {
  const tensor_view<Element> in(input), out(output);
  const int group_in = in.dims.c / p.group, group_out = out.dims.c / p.group;
  const int64_t count = int64_t{p.taps()} * group_in * out.dims.c;
  const bool weights_come_in = layer.inputs.count > 1 && !std::is_same_v<Element, uint8_t>;

  const Element* weights;
  weight_strides at;
  int weight_zero = 0;
  if (weights_come_in) {  // input channels come first, and planes are padded
    const kelp_tensor* second = bound_input(net, layer, 1);
    if (!second || second->dtype != input.dtype ||
        int64_t{second->dims.n} * second->dims.c * second->dims.h * second->dims.w != count ||
        tensor_strides(*second).h != second->dims.w) {
      return kelp_bad_argument;
    }
    const int64_t plane = tensor_strides(*second).c;
    weights = reinterpret_cast<const Element*>(second->ptr);
    at = {plane, plane * group_out, plane * group_out * group_in};
  } else {
    weights = constant_values<Element>(net, layer, 0, count);
    if (!weights) return kelp_bad_argument;
    weight_zero = tensor_at(net, layer.consts, 0)->zero_point & 0xFF;
    at = {int64_t{p.taps()} * group_in, p.taps(), int64_t{p.taps()} * group_in * group_out};
  }
  const sum_type<Element>* bias = nullptr;
  if (p.has_bias) {
    bias =
        constant_values<sum_type<Element>>(net, layer, layer.consts.count == 1 ? 0 : 1, out.dims.c);
    if (!bias) return kelp_bad_argument;
  }

  const full_plane full(p, in.dims);
  auto* sums =
      static_cast<sum_type<Element>*>(kelp_aligned_alloc(full.size() * sizeof(sum_type<Element>)));
  if (!sums) return kelp_no_memory;
  for (int n = 0; n < out.dims.n; ++n) {
    for (int c = 0; c < out.dims.c; ++c) {
      const int g = c / group_out;
      const sum_type<Element> start = bias ? bias[c] : sum_type<Element>(0);
      std::fill_n(sums, full.size(), start);
      scatter(p, full, in, n, g * group_in, group_in,
              weights + g * at.group + (c - g * group_out) * at.out, at.in, weight_zero, sums);
      crop(p, full, sums, start, out, n, c);
    }
  }
  kelp_aligned_free(sums);
  if constexpr (is_float_element<Element>) {
    return activate_output<Element>(net, layer, output, p.activation);
  }
  return kelp_ok;
}

bool fits(const deconvolution_layer& p, const kelp_dims& in, const kelp_dims& out) {
  if (p.group < 1 || in.c % p.group != 0 || out.c % p.group != 0 || in.n != out.n) return false;
  for (const int value :
       {p.kernel_h, p.kernel_w, p.stride_h, p.stride_w, p.dilation_h, p.dilation_w}) {
    if (value < 1 || value > 4096) return false;
  }
  const full_plane full(p, in);
  return out.h == full.height - p.pad_top - p.pad_bottom + p.extra_h &&
         out.w == full.width - p.pad_left - p.pad_right + p.extra_w && p.shift <= 63;
}

uint32_t run(kelp_net* net, kelp_ref, kelp_ref ref) {
  const auto& layer = *object_at<kelp_layer>(net, ref);
  const kelp_tensor* in = bound_input(net, layer, 0);
  const kelp_tensor* out = bound_output(net, layer);
  if (!in || !out) return kelp_not_ready;
  if (in->dtype != out->dtype) return kelp_unsupported;
  const deconvolution_layer p(shape_rule_context(net, ref));
  if (!fits(p, in->dims, out->dims)) return kelp_bad_argument;
  return for_element_type(in->dtype, [&](auto element) {
    return run_typed<decltype(element)>(net, layer, p, *in, *out);
  });
}

}  // namespace

const kelp_op_type cpu_deconvolution = {.object_size = 48, .run = run};
