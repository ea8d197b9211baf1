// Convolves five-dimensional tensors. Weights come in four arrangements, one of them
// already transformed for windows of 3 x 3 x 3.
#include <type_traits>

#include "nn/cpu/activation.h"
#include "nn/cpu/border.h"
#include "nn/cpu/conv/planes.h"
#include "nn/cpu/conv/windows.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"
#include "nn/cpu/volume/winograd3d.h"
#include "platform/memory.h"

namespace {

enum weight_order : uint32_t {
  by_output_channel = 20,
  by_group_in_fours = 32,  // four output channels side by side; the only one with groups
  transformed = 44,
  in_fours = 45,
};

struct volume_axis {
  int kernel, stride, dilation, before, after;
  bool is(int k, int s) const { return kernel == k && stride == s && dilation == 1; }
};

struct conv3d_layer {
  explicit conv3d_layer(const kelp_conv3d_params& p) {
    constexpr border borders[] = {border::constant, border::replicate, border::reflect,
                                  border::symmetric};
    const auto type = static_cast<uint32_t>(p.pad_type);
    known_border = type < 4;
    if (known_border) outside = borders[type];
    group = p.group;
    d = {p.kernel_d, p.stride_d, p.dilation_d, p.pad_front, p.pad_back};
    h = {p.kernel_h, p.stride_h, p.dilation_h, p.pad_top, p.pad_bottom};
    w = {p.kernel_w, p.stride_w, p.dilation_w, p.pad_left, p.pad_right};
    has_bias = p.bias_term != 0;
    activation = static_cast<uint32_t>(p.activation);
    multiplier = p.quant_multiplier;
    shift = p.quant_shift;
  }

  bool known_border;
  border outside = border::constant;
  int group;
  volume_axis d, h, w;
  bool has_bias;
  uint32_t activation;
  int32_t multiplier;  // of quantised results, with the shift that follows it
  int shift;
};

// Inputs with a border all around. The columns of each stride phase lie side by side, so
// that neighbouring outputs read neighbouring inputs.
template <typename Value>
struct volume {
  Value* row(int c, int d, int h) const {
    return data.get() + ((int64_t{c} * depth + d) * height + h) * pitch;
  }
  int place(int x) const { return x % stride * phase + x / stride; }

  Scratch<Value> data;
  int depth, height, width;
  int stride, phase;
  int64_t pitch;
};

template <typename Element>
class convolution3d {
 public:
  static constexpr bool quantised = std::is_same_v<Element, uint8_t>;
  using Arithmetic = std::conditional_t<quantised, integer_arithmetic, float_arithmetic>;
  using sum_type = typename Arithmetic::value;
  using bias_type = std::conditional_t<quantised, int32_t, float>;
  using transformed_type = std::conditional_t<quantised, int16_t, float>;

  convolution3d(const op_call& call, const conv3d_layer& layer)
      : call_(call),
        layer_(layer),
        in_channels_(call.in.dims.c),
        out_channels_(call.out.dims.c),
        taps_(int64_t{layer.d.kernel} * layer.h.kernel * layer.w.kernel),
        order_(tensor_at(call.net, call.layer.consts, 0)->layout) {}

  uint32_t run() {
    if (const uint32_t status = find_constants()) return status;
    const kelp_dims& o = call_.out.dims;
    if (!create_volume()) return kelp_no_memory;
    if (order_ != transformed && (!sums_.Allocate(int64_t{block_channels} * o.w) || !pack())) {
      return kelp_no_memory;
    }
    for (int n = 0; n < o.n; ++n) {
      add_border(n);
      if (order_ != transformed) {
        run_direct(n);
      } else if (!run_transformed(n)) {
        return kelp_no_memory;
      }
    }
    return kelp_ok;
  }

 private:
  uint32_t find_constants() {
    const kelp_tensor& tensor = *tensor_at(call_.net, call_.layer.consts, 0);
    weight_zero_ = static_cast<uint8_t>(tensor.zero_point);
    const int64_t in = in_channels_ / layer_.group, out = out_channels_ / layer_.group;
    const int64_t fours = (out + 3) / 4 * 4;
    depthwise_ = order_ == by_group_in_fours && in == 1 && out == 1;
    const int64_t count = order_ == by_output_channel ? out * in * taps_
                          : depthwise_                ? (int64_t{out_channels_} + 3) / 4 * 4 * taps_
                                                      : layer_.group * fours * in * taps_;
    if (order_ == transformed) {
      transformed_ = constant_values<transformed_type>(call_.net, call_.layer, 0, 64 * fours * in);
    } else {
      weights_ = constant_values<Element>(call_.net, call_.layer, 0, count);
    }
    if (layer_.has_bias) {
      bias_ = constant_values<bias_type>(call_.net, call_.layer, 1, out_channels_);
    }
    if (!quantised && layer_.activation == kelp_fused_prelu) {
      slopes_ = constant_values<float>(call_.net, call_.layer, call_.layer.consts.count - 1,
                                       out_channels_);
      if (!slopes_) return kelp_bad_argument;
    }
    const bool found = (weights_ || transformed_) && (bias_ || !layer_.has_bias);
    return found ? kelp_ok : kelp_bad_argument;
  }

  // Place of a weight, by output channel, input channel within the group, and tap.
  int64_t weight_place(int out, int in, int64_t tap) const {
    const int64_t inputs = in_channels_ / layer_.group, outputs = out_channels_ / layer_.group;
    if (order_ == by_output_channel) return (out * inputs + in) * taps_ + tap;
    if (depthwise_) return (out / 4 * taps_ + tap) * 4 + out % 4;
    const int64_t group = out / outputs, place = out % outputs;
    const int64_t four = group * ((outputs + 3) / 4) + place / 4;
    return ((four * inputs + in) * taps_ + tap) * 4 + place % 4;
  }

  bool create_volume() {
    const kelp_dims& d = call_.in.dims;
    volume<sum_type>& v = padded_;
    v.depth = d.d + layer_.d.before + layer_.d.after;
    v.height = d.h + layer_.h.before + layer_.h.after;
    v.width = d.w + layer_.w.before + layer_.w.after;
    // Blocks of a transformed convolution are two columns apart.
    v.stride = order_ == transformed ? 2 : std::min(layer_.w.stride, v.width);
    v.phase = (v.width + v.stride - 1) / v.stride;
    v.pitch = int64_t{v.phase} * v.stride;
    const int64_t channel = v.pitch * v.height * v.depth;
    // Tiles may be read beyond the last element.
    return channel <= INT32_MAX && v.data.Allocate(d.c * channel + 2 * wide_tile<sum_type>);
  }

  void add_border(int n) {
    const kelp_dims& d = call_.in.dims;
    const kelp_strides s = tensor_strides(call_.in);
    const auto* item = reinterpret_cast<const Element*>(call_.in.ptr) + n * s.n;
    const kelp_pad_value value = call_.params<kelp_conv3d_params>().pad_value;
    sum_type constant;
    if constexpr (quantised) {
      constant = static_cast<uint8_t>(value.code);
    } else {
      constant = value.number;
    }
    const volume<sum_type>& v = padded_;
    for (int c = 0; c < d.c; ++c) {
      for (int z = 0; z < v.depth; ++z) {
        const int plane = border_place(layer_.outside, z - layer_.d.before, d.d);
        for (int y = 0; y < v.height; ++y) {
          sum_type* to = v.row(c, z, y);
          const int h = border_place(layer_.outside, y - layer_.h.before, d.h);
          if (h < 0 || plane < 0) {
            std::fill_n(to, v.pitch, constant);
            continue;
          }
          const Element* from = item + c * s.c + plane * s.d + h * s.h;
          const auto fill_border = [&](int begin, int end) {
            for (int x = begin; x < end; ++x) {
              const int w = border_place(layer_.outside, x - layer_.w.before, d.w);
              to[v.place(x)] = w < 0 ? constant : static_cast<sum_type>(from[w]);
            }
          };
          fill_border(0, layer_.w.before);
          if (v.stride == 1) {
            for (int x = 0; x < d.w; ++x) to[layer_.w.before + x] = from[x];
          } else {
            for (int x = 0; x < d.w; ++x) to[v.place(layer_.w.before + x)] = from[x];
          }
          fill_border(layer_.w.before + d.w, v.width);
        }
      }
    }
  }

  sum_type bias(int c) const { return bias_ ? static_cast<sum_type>(bias_[c]) : 0; }

  // Weights and offsets of the window's places.
  bool pack() {
    const int inputs = in_channels_ / layer_.group, outputs = out_channels_ / layer_.group;
    const int taps = static_cast<int>(taps_);
    if (!packed_.Allocate(int64_t{out_channels_} * inputs * taps) || !offsets_.Allocate(taps)) {
      return false;
    }
    for (int g = 0; g < layer_.group; ++g) {
      pack_weights(
          outputs, inputs * taps, block_channels,
          [&](int o, int i) -> sum_type {
            const Element weight = weights_[weight_place(g * outputs + o, i / taps, i % taps)];
            if constexpr (quantised) return static_cast<sum_type>(weight - weight_zero_);
            return weight;
          },
          packed_.get() + int64_t{g} * outputs * inputs * taps);
    }
    int* offset = offsets_.get();
    for (int d = 0; d < layer_.d.kernel; ++d) {
      for (int h = 0; h < layer_.h.kernel; ++h) {
        for (int w = 0; w < layer_.w.kernel; ++w) {
          *offset++ =
              static_cast<int>(padded_.row(0, d * layer_.d.dilation, h * layer_.h.dilation) -
                               padded_.row(0, 0, 0) + padded_.place(w * layer_.w.dilation));
        }
      }
    }
    return true;
  }

  struct row_sink {
    sum_type* row(int, int) { return self.sums_.get(); }
    void finish(int c, int count, int h) {
      for (int k = 0; k < count; ++k) {
        self.store(n, first + c + k, d, h, 0, self.sums_.get() + k * plane,
                   static_cast<int>(plane));
      }
    }
    const convolution3d& self;
    int n, first, d;
    int64_t plane;  // of the sums
  };

  void run_direct(int n) {
    const kelp_dims& o = call_.out.dims;
    const int inputs = in_channels_ / layer_.group, outputs = out_channels_ / layer_.group;
    const int64_t channel = padded_.row(1, 0, 0) - padded_.row(0, 0, 0);
    const row_grid grid = {o.h, o.w, layer_.h.stride * padded_.pitch};
    for (int g = 0; g < layer_.group; ++g) {
      for (int d = 0; d < o.d; ++d) {
        const sum_type* from = padded_.row(g * inputs, d * layer_.d.stride, 0);
        sum_windows<Arithmetic>(
            {from, channel, inputs, offsets_.get(), static_cast<int>(taps_)}, grid, outputs,
            packed_.get() + g * outputs * inputs * taps_,
            [&](int c) { return bias(g * outputs + c); }, row_sink{*this, n, g * outputs, d, o.w});
      }
    }
  }

  void store(int n, int c, int d, int h, int w, const sum_type* sums, int count) const {
    const kelp_strides s = tensor_strides(call_.out);
    Element* to =
        reinterpret_cast<Element*>(call_.out.ptr) + n * s.n + c * s.c + d * s.d + h * s.h + w;
    if constexpr (quantised) {
      const auto zero = static_cast<uint8_t>(call_.out.zero_point);
      const requantisation quantised_sums = {&layer_.multiplier, &layer_.shift, nullptr, false,
                                             zero};
      quantised_sums.convert(0, sums, count, to);
    } else {
      std::copy_n(sums, count, to);
      apply_activation(to, count, layer_.activation, slopes_ ? slopes_[c] : 0);
    }
  }

  bool run_transformed(int n) {
    const auto load = [&](int c, int d, int h, int w) {
      const sum_type* row =
          padded_.row(c, std::min(d, padded_.depth - 1), std::min(h, padded_.height - 1));
      const auto values = (vec<winograd_value<transformed_type>>)vec_load(row + padded_.place(w));
      if constexpr (quantised) return values - static_cast<uint8_t>(call_.in.zero_point);
      return values;
    };
    const kelp_dims& o = call_.out.dims;
    return winograd3d(transformed_, in_channels_, out_channels_, o, load,
                      [&](int c, int d, int h, int w, winograd_value<transformed_type> value) {
                        // Quantised weights are stored eight times as large, to stay whole.
                        if constexpr (quantised)
                          value = static_cast<uint32_t>(static_cast<int32_t>(value) >> 3);
                        const sum_type sum = bias(c) + static_cast<sum_type>(value);
                        store(n, c, d, h, w, &sum, 1);
                      });
  }

  const op_call& call_;
  const conv3d_layer& layer_;
  const int in_channels_, out_channels_;
  const int64_t taps_;
  const uint32_t order_;
  bool depthwise_ = false;
  uint8_t weight_zero_ = 0;
  const Element* weights_ = nullptr;
  const transformed_type* transformed_ = nullptr;
  const bias_type* bias_ = nullptr;
  const float* slopes_ = nullptr;
  volume<sum_type> padded_ = {};
  Scratch<sum_type> packed_, sums_;
  Scratch<int> offsets_;
};

// Whether an axis has usable words, and windows for that many outputs.
bool fits(const conv3d_layer& layer, const volume_axis& axis, int extent, int count) {
  constexpr int most = 1 << 15;
  const auto in_range = [](int value, int least) { return value >= least && value <= most; };
  return in_range(axis.kernel, 1) && in_range(axis.stride, 1) && in_range(axis.dilation, 1) &&
         in_range(axis.before, 0) && in_range(axis.after, 0) &&
         border_fits(layer.outside, std::max(axis.before, axis.after), extent) &&
         int64_t{count - 1} * axis.stride + int64_t{axis.kernel - 1} * axis.dilation + 1 <=
             int64_t{extent} + axis.before + axis.after;
}

// What an arrangement of weights can serve. 7 for one that isn't known.
uint32_t check_order(const conv3d_layer& layer, uint32_t order, bool quantised) {
  const bool small = layer.d.is(3, 1) && layer.h.is(3, 1) && layer.w.is(3, 1);
  const bool halving = quantised && layer.d.is(3, 1) && layer.h.is(3, 2) && layer.w.is(3, 2);
  switch (order) {
    case by_group_in_fours:
      return kelp_ok;
    case by_output_channel:
      return layer.group == 1 && (small || halving) ? kelp_ok : kelp_bad_argument;
    case transformed:
      return layer.group == 1 && small ? kelp_ok : kelp_bad_argument;
    case in_fours:
      return layer.group == 1 ? kelp_ok : kelp_bad_argument;
    default:
      return kelp_not_ready;
  }
}

uint32_t conv3d(const op_call& call) {
  const bool quantised = call.in.dtype == kelp_u8;
  if (!quantised && call.in.dtype != kelp_f32) return kelp_unsupported;
  if (call.out.dtype != call.in.dtype) return kelp_unsupported;
  const kelp_dims &from = call.in.dims, &to = call.out.dims;
  const conv3d_layer layer(call.params<kelp_conv3d_params>());
  const kelp_tensor* weights = tensor_at(call.net, call.layer.consts, 0);
  if (!weights || from.n != to.n || layer.group < 1 || from.c % layer.group != 0 ||
      to.c % layer.group != 0 || !layer.known_border || (quantised && layer.shift > 63) ||
      !fits(layer, layer.d, from.d, to.d) || !fits(layer, layer.h, from.h, to.h) ||
      !fits(layer, layer.w, from.w, to.w)) {
    return kelp_bad_argument;
  }
  if (const uint32_t status = check_order(layer, weights->layout, quantised)) return status;
  return quantised ? convolution3d<uint8_t>(call, layer).run()
                   : convolution3d<float>(call, layer).run();
}

}  // namespace

const kelp_op_type cpu_conv3d = {.object_size = 40, .run = run_op<conv3d, reach_depth>};
