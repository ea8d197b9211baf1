// Transposed convolution: every input element spreads its window of weights over
// the output.
#include "nn/cpu/activation.h"
#include "nn/cpu/conv/arm_halves.h"
#include "nn/cpu/conv/layer.h"
#include "nn/cpu/conv/windows.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"
#include "platform/memory.h"

namespace {

struct deconvolution_layer : kelp_window_params {
  explicit deconvolution_layer(const kelp_deconv_params& p)
      : kelp_window_params(p.window),
        extra_h(p.output_padding_h + p.output_extra_h),
        extra_w(p.output_padding_w + p.output_extra_w),
        multiplier(p.requant_multiplier),
        shift(p.requant_shift),
        activation(p.activation) {
    for (int* pad : {&pad_top, &pad_left, &pad_bottom, &pad_right}) *pad = std::max(*pad, 0);
  }

  int taps() const { return kernel_h * kernel_w; }
  // Whether windows lie side by side.
  bool is_tiling() const {
    return kernel_h == stride_h && kernel_w == stride_w && dilation_h == 1 && dilation_w == 1;
  }
  // The pixels of a row that go through the taps of a common window together, where
  // that decides roundings; 0 for other windows.
  int pixels_at_once() const {
    const int k = kernel_h, s = stride_h;
    if (kernel_w != k || stride_w != s || dilation_h != 1 || dilation_w != 1) return 0;
    if (k == 8 && s == 8) return 1;
    return (k == 2 && s == 2) || (k == 3 && s <= 2) || (k == 4 && s <= 4 && s != 3) ? 8 : 0;
  }

  int extra_h, extra_w;  // rows and columns added to the output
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

// 16-bit floats whose sums are rounded twice at each step: to 32 bits, then to 16.
struct stepwise_half_arithmetic {
  using value = float;
  static vec_f32 add_product(vec_f32 x, vec_f32 w, vec_f32 sum) {
    return vec_round_f16(vec_fma(x, w, sum));
  }
};

template <typename Element>
using arithmetic = std::conditional_t<
    std::is_same_v<Element, float>, float_arithmetic,
    std::conditional_t<std::is_same_v<Element, f16>, stepwise_half_arithmetic, integer_arithmetic>>;

constexpr int tile_vectors = 4;
constexpr int tile = tile_vectors * vec_lanes;

// Adds the products of some channels with a weight each to `count` neighbouring sums.
// Reads whole tiles.
template <typename Arithmetic, typename Value>
void add_products(const Value* from, int64_t plane, const Value* weights, int channels, Value* to,
                  int count) {
  for (int x = 0; x < count; x += tile) {
    Value room[tile];
    vec<Value> sums[tile_vectors];
    unrolled<tile_vectors>([&](auto v) { sums[v] = vec_load(to + x + v * vec_lanes); });
    for (int c = 0; c < channels; ++c) {
      const Value* in = from + c * plane + x;
      const vec<Value> weight = vec_all(weights[c]);
      unrolled<tile_vectors>([&](auto v) {
        sums[v] = Arithmetic::add_product(vec_load(in + v * vec_lanes), weight, sums[v]);
      });
    }
    unrolled<tile_vectors>([&](auto v) { vec_store(room + v * vec_lanes, sums[v]); });
    std::copy_n(room, std::min(count - x, tile), to + x);
  }
}

template <typename Element>
class deconvolution {
 public:
  deconvolution(const op_call& call, const deconvolution_layer& layer)
      : call_(call),
        p_(layer),
        in_(call.in),
        out_(call.out),
        full_(layer, call.in.dims),
        group_in_(in_.dims.c / layer.group),
        group_out_(out_.dims.c / layer.group),
        plane_(int64_t{in_.dims.h} * in_.dims.w) {}

  uint32_t run() {
    if (!find_constants()) return kelp_bad_argument;
    // Tiles may be read beyond the last element.
    const bool tiling = p_.is_tiling();
    const int64_t sums = tiling ? int64_t{block_channels} * in_.dims.w : full_.size() + tile;
    if (!input_.Allocate(in_.dims.c * plane_ + tile) || !sums_.Allocate(sums) ||
        !packed_.Allocate(int64_t{p_.taps()} * group_in_ * (tiling ? group_out_ : 1))) {
      return kelp_no_memory;
    }
    for (int n = 0; n < out_.dims.n; ++n) {
      load(n);
      if (tiling) {
        for (int g = 0; g < p_.group; ++g) lay_tiles(n, g);
        continue;
      }
      for (int c = 0; c < out_.dims.c; ++c) {
        const Value start = start_of(c);
        std::fill_n(sums_.get(), full_.size(), start);
        spread(c);
        crop(n, c, start);
      }
    }
    if constexpr (is_float_element<Element>) {
      return activate_output<Element>(call_.net, call_.layer, call_.out, p_.activation);
    }
    return kelp_ok;
  }

 private:
  using Arithmetic = arithmetic<Element>;
  using Value = typename Arithmetic::value;
  using Bias = std::conditional_t<std::is_same_v<Element, uint8_t>, int32_t, Element>;

  bool find_constants() {
    const kelp_ref_list& consts = call_.layer.consts;
    comes_in_ = call_.layer.inputs.count > 1 && is_float_element<Element>;
    if (comes_in_) {
      const kelp_tensor* tensor = bound_input(call_.net, call_.layer, 1);
      if (!tensor || tensor->dtype != call_.in.dtype) return false;
      const kelp_dims& d = tensor->dims;
      if (int64_t{d.n} * d.c != int64_t{group_in_} * out_.dims.c || d.h != p_.kernel_h ||
          d.w != p_.kernel_w) {
        return false;
      }
      weights_ = reinterpret_cast<const Element*>(tensor->ptr);
      weight_plane_ = tensor_strides(*tensor).c;
      weight_row_ = tensor_strides(*tensor).h;
    } else {
      weight_plane_ = p_.taps();
      weight_row_ = p_.kernel_w;
      weights_ = constant_weights(call_, weight_plane_ * group_in_ * out_.dims.c, &dense_);
      if (weights_) weight_zero_ = zero_point_of(*tensor_at(call_.net, consts, 0));
    }
    if (p_.bias_term) {
      bias_ = constant_values<Bias>(call_.net, call_.layer, consts.count == 1 ? 0 : 1, out_.dims.c);
    }
    return weights_ && (bias_ || !p_.bias_term);
  }

  void load(int n) {
    Value* to = input_.get();
    kelp_dims item = in_.dims;
    item.n = 1;
    for_each_row(item, [&](int, int c, int h) {
      const Element* from = in_.row(n, c, h);
      for (int x = 0; x < in_.dims.w; ++x) *to++ = value_of(from[x], in_.zero_point);
    });
  }

  static Value value_of(Element element, int32_t zero) {
    if constexpr (is_float_element<Element>) return element;
    return static_cast<Value>(element - zero);
  }

  // Of an output channel, an input channel of its group, and a tap.
  Value weight(int c, int i, int t) const {
    const int group = c / group_out_, member = c % group_out_;
    // Weights that come as an input count output channels fastest.
    const int64_t pair = comes_in_ ? (int64_t{group} * group_in_ + i) * group_out_ + member
                                   : int64_t{c} * group_in_ + i;
    return value_of(
        weights_[pair * weight_plane_ + t / p_.kernel_w * weight_row_ + t % p_.kernel_w],
        weight_zero_);
  }

  Value start_of(int c) const { return bias_ ? static_cast<Value>(bias_[c]) : Value{}; }

  // Windows that tile the output: each tap of each output channel is one output of a
  // convolution by single pixels.
  void lay_tiles(int n, int group) {
    const int first = group * group_out_, taps = p_.taps(), width = in_.dims.w;
    pack_weights(
        group_out_ * taps, group_in_, block_channels,
        [&](int output, int i) { return weight(first + output / taps, i, output % taps); },
        packed_.get());
    const auto multiply = [&]<typename Rounding>(Rounding, int column, int count) {
      constexpr int no_offset[] = {0};
      const Value* from = input_.get() + group * group_in_ * plane_ + column;
      sum_windows<Rounding>(
          {from, plane_, group_in_, no_offset, 1}, {in_.dims.h, count, width}, group_out_ * taps,
          packed_.get(), [&](int output) { return start_of(first + output / taps); },
          tile_sink{*this, n, first, column, count});
    };
    int eights = 0;
    if constexpr (std::is_same_v<Element, f16>) {
      // Pixels that fill no eight round otherwise.
      const int at_once = p_.pixels_at_once();
      eights = at_once ? width / at_once * at_once : 0;
      if (eights && cpu_computes_halves()) {
        multiply(arm_half_products{}, 0, eights);
      } else if (eights) {
        multiply(half_arithmetic{}, 0, eights);
      }
    }
    if (eights < width) multiply(Arithmetic{}, eights, width - eights);
    for (int c = first; c < first + group_out_; ++c) {
      for (int y = 0; y < out_.dims.h; ++y) fill_uncovered(n, c, y, start_of(c));
    }
  }

  // Takes a row of each tap's outputs apart.
  struct tile_sink {
    Value* row(int, int) { return self.sums_.get(); }
    void finish(int output, int channels, int y) {
      const int taps = self.p_.taps(), step = self.p_.stride_w, width = self.out_.dims.w;
      for (int k = 0; k < channels; ++k) {
        const int t = (output + k) % taps;
        const int to_y = y * self.p_.stride_h + t / step - self.p_.pad_top;
        if (to_y < 0 || to_y >= self.out_.dims.h) continue;
        const int left = column * step + t % step - self.p_.pad_left;
        Element* to = self.out_.row(n, first + (output + k) / taps, to_y) + left;
        const Value* from = self.sums_.get() + k * plane;
        int x = left < 0 ? (step - 1 - left) / step : 0;
        if (step == 2 && t % 2 == 0 && k + 1 < channels && x == 0) {
          // With its neighbour in one go; what is left over of either follows alone.
          const int pairs = std::min<int>(plane, (width - left) / 2);
          for (; x < pairs; ++x) {
            to[2 * x] = self.finish(from[x]);
            to[2 * x + 1] = self.finish(from[plane + x]);
          }
          if (x < plane && left + 2 * x < width) to[2 * x] = self.finish(from[x]);
          ++k;
          continue;
        }
        const int end = std::min<int>(plane, (width - left + step - 1) / step);
        for (; x < end; ++x) to[x * step] = self.finish(from[x]);
      }
    }

    deconvolution& self;
    int n, first, column;
    int64_t plane;  // of the sums
  };

  // A sum receives its products in the order of the input's rows, columns and channels.
  // Halves, which lose bits at every step, keep another order for common windows:
  // channel by channel, and some pixels at a time with their first tap first.
  void spread(int c) {
    constexpr bool halves = std::is_same_v<Element, f16>;
    const int at_once = halves ? p_.pixels_at_once() : 0;
    const int together = at_once ? 1 : group_in_, width = in_.dims.w;
    for (int t = 0; t < p_.taps(); ++t) {
      for (int i = 0; i < group_in_; ++i) packed_[int64_t{t} * group_in_ + i] = weight(c, i, t);
    }
    for (int i = 0; i < group_in_; i += together) {
      const Value* from = input_.get() + (c / group_out_ * group_in_ + i) * plane_;
      for (int y = 0; y < in_.dims.h; ++y, from += width) {
        for (int ky = 0; ky < p_.kernel_h; ++ky) {
          Value* row = sums_.get() + int64_t{y * p_.stride_h + ky * p_.dilation_h} * full_.row;
          const Value* weights = packed_.get() + int64_t{ky} * p_.kernel_w * group_in_ + i;
          const auto add = [&]<typename Rounding>(Rounding, int x, int count, int kx) {
            add_products<Rounding>(from + x, plane_, weights + int64_t{kx} * group_in_, together,
                                   row + full_.place(kx * p_.dilation_w) + x, count);
          };
          int x = 0;
          if constexpr (halves) {
            for (; at_once && x + at_once <= width; x += at_once) {
              for (int kx = 0; kx < p_.kernel_w; ++kx) add(half_arithmetic{}, x, at_once, kx);
            }
          }
          for (int kx = p_.kernel_w - 1; kx >= 0; --kx) add(Arithmetic{}, x, width - x, kx);
        }
      }
    }
  }

  void crop(int n, int c, Value start) {
    for (int y = 0; y < out_.dims.h; ++y) {
      Element* to = out_.row(n, c, y);
      const int covered = fill_uncovered(n, c, y, start);
      const Value* from = sums_.get() + int64_t{y + p_.pad_top} * full_.row;
      int phase = p_.pad_left % full_.stride, column = p_.pad_left / full_.stride;
      for (int x = 0; x < covered; ++x) {
        to[x] = finish(from[phase * full_.phase + column]);
        if (++phase == full_.stride) phase = 0, ++column;
      }
    }
  }

  // Output padding reaches beyond what any window covers. Returns how much of a row is.
  int fill_uncovered(int n, int c, int y, Value start) const {
    const int covered =
        y + p_.pad_top < full_.height ? std::clamp(full_.width - p_.pad_left, 0, out_.dims.w) : 0;
    Element* to = out_.row(n, c, y);
    std::fill(to + covered, to + out_.dims.w, finish(start));
    return covered;
  }

  Element finish(Value sum) const {
    if constexpr (is_float_element<Element>) return sum;
    const int64_t scaled = int64_t{static_cast<int32_t>(sum)} * p_.multiplier;
    return clamp_u8(round_shift(scaled, p_.shift) + out_.zero_point);
  }

  const op_call& call_;
  const deconvolution_layer& p_;
  const tensor_view<Element> in_, out_;
  const full_plane full_;
  const int group_in_, group_out_;
  const int64_t plane_;
  const Element* weights_ = nullptr;
  const Bias* bias_ = nullptr;
  bool comes_in_ = false;
  int64_t weight_plane_ = 0, weight_row_ = 0;
  int32_t weight_zero_ = 0;
  Scratch<Element> dense_;
  Scratch<Value> input_, sums_, packed_;
};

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

uint32_t deconvolve(const op_call& call) {
  if (call.in.dtype != call.out.dtype) return kelp_unsupported;
  const deconvolution_layer p(call.params<kelp_deconv_params>());
  if (!fits(p, call.in.dims, call.out.dims)) return kelp_bad_argument;
  return for_element_type(
      call.in.dtype, [&](auto element) { return deconvolution<decltype(element)>(call, p).run(); });
}

}  // namespace

const kelp_op_type cpu_deconvolution = {.object_size = 48, .run = run_op<deconvolve>};
