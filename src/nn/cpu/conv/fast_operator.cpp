// The convolution operator for the common windows, on weights that models store packed
// for it.
#include "nn/cpu/activation.h"
#include "nn/cpu/conv/half_orders.h"
#include "nn/cpu/conv/layer.h"
#include "nn/cpu/conv/packed_weights.h"
#include "nn/cpu/conv/transformed.h"
#include "nn/cpu/operators.h"
#include "platform/memory.h"

namespace {

// Networks for this operator plan a tensor as scratch memory that all its layers
// share. This implementation has no use for it, but the operator only takes layers
// that would fit: whoever builds networks relies on the answer.
uint64_t shared_scratch_bytes(kelp_net* net) {
  // A result of 0 makes fast_layer::fits refuse every layer, because each of its limits is at
  // least 1024 bytes.
  if (!(net->flags & kelp_accepts_options) || net->scratch_tensor == 0) return 0;
  const auto& t = *object_at<kelp_tensor>(net, net->scratch_tensor);
  if (static_cast<int32_t>(t.ref_count) <= 0 || !t.ptr) return 0;
  const kelp_dims& d = t.dims;
  const auto extent = [](int value, uint32_t unit) {
    return static_cast<uint32_t>(round_up(value, unit));
  };
  // Each extent is rounded up to its own unit before the product is taken: a width of 30 with a
  // unit of 8 counts as 32. The units are stored with the batch first and the channels second,
  // hence the crossed indices.
  return extent(d.c, t.align[1]) * extent(d.n, t.align[0]) * extent(d.h, t.align[2]) *
         extent(d.w, t.align[3]) * extent(d.d, t.pack) * element_bytes(t.dtype);
}

// Holds a reference to the layer, so it must not outlive it. The sizes are 64-bit and unsigned,
// which lets the limits in fits be computed without int overflow.
struct fast_layer {
  const convolution_layer& p;
  uint64_t in, out, width;  // channels, and the padded input's width
  uint64_t scratch;
  weight_order order;
  bool depthwise, quantised;

  bool window_is(int kernel, int stride) const {
    return p.kernel_h == kernel && p.kernel_w == kernel && p.stride_h == stride &&
           p.stride_w == stride && p.dilation_h == 1 && p.dilation_w == 1;
  }
  // Both have to hold: weights stored in the wanted order and enough shared scratch memory.
  bool has(weight_order wanted, uint64_t need) const { return order == wanted && scratch >= need; }

  // Whether the operator takes it.
  bool fits() const {
    const uint64_t in4 = (in + 3) & ~3u, out4 = (out + 3) & ~3u;
    if (depthwise) {
      // Goes by the padded width, rounded up to 8 for bytes and to 4 for floats. A width of 30
      // counts as 32 in both cases and asks for 7 * 32 + 1024 = 1248 or 28 * 32 + 1024 = 1920
      // bytes. The order of the weights plays no part for depthwise layers.
      const uint64_t need = quantised ? 7 * ((width + 7) & ~7u) : 28 * ((width + 3) & ~3u);
      return (window_is(3, 1) || window_is(3, 2)) && scratch >= need + 1024;
    }
    if (p.group != 1) return false;
    if (window_is(1, 1)) return has(weight_order::packed_1x1, 513 * 1024);
    if (window_is(3, 2)) {
      // For 64 input channels this is 156 * 64 + 1024 = 11008 bytes for 8-bit data and 672 * 64 +
      // 1024 = 44032 for floats.
      return has(weight_order::packed_3x3_s2, (quantised ? 156 : 672) * in + 1024);
    }
    // Two orders are possible here, with very different limits. Floats with 64 input and 128
    // output channels need 288 * 64 + 1024 = 19456 bytes when packed, but 1536 * 192 + 1024 =
    // 295936 when transformed.
    return window_is(3, 1) &&
           (has(weight_order::packed_3x3, (quantised ? 54 : 288) * in + 1024) ||
            has(weight_order::transformed_3x3,
                quantised ? 768 * in4 + 1536 * out4 + 1280 : 1536 * (in4 + out4) + 1024));
  }
};

// Weights in a packed order: how many values are stored.
template <typename Element>
int64_t packed_count(const conv_args<Element>& a, int taps) {
  // Asks the reader for the place of each output channel's last value and keeps the greatest,
  // since the last channel need not end last. This relies on no value of a channel lying behind
  // that one.
  const weight_reader place(a.order, sizeof(Element) == 2, a.out_channels, a.in_channels, taps);
  int64_t last = 0;
  for (int c = 0; c < a.out_channels; ++c) {
    last = std::max(last, place(c, a.in_channels * taps - 1));
  }
  return last + 1;
}

// Any flag but 0 brings a bias where depthwise layers go row by row; elsewhere only 1.
bool adds_bias(const convolution_layer& p, bool depthwise, bool quantised) {
  // With a flag of 2, a depthwise layer of floats adds its bias at stride 1 but not at stride 2;
  // one of 8-bit data adds it at both.
  return depthwise && (quantised || p.stride_h == 1) ? p.bias_term != 0 : p.bias_term == 1;
}

// The largest result of ReLU: dense sums of floats stay finite.
template <typename Element>
float relu_ceiling(bool depthwise) {
  return std::is_same_v<Element, float> && !depthwise ? std::numeric_limits<float>::max()
                                                      : std::numeric_limits<float>::infinity();
}

template <typename Element>
uint32_t convolve_packed(const op_call& call, const convolution_layer& p, weight_order order) {
  constexpr bool quantised = std::is_same_v<Element, uint8_t>;
  conv_args<Element> a = make_conv_args<Element>(call, p);
  // Depthwise weights are read as plain whatever layout their tensor names; fits did not test it
  // for them either.
  a.order = a.depthwise ? weight_order::plain : order;
  if (std::is_same_v<Element, f16> && a.order == weight_order::packed_3x3) {
    a.halves = &packed_half_order;
  }
  const bool transformed = a.order == weight_order::transformed_3x3;
  const int taps = p.kernel_h * p.kernel_w;
  const kelp_tensor& weights = *tensor_at(call.net, call.layer.consts, 0);
  // One of two sources gets filled: `stored` for transformed weights, a.weights for the rest. The
  // test behind the branches covers both.
  const transformed_weight<Element>* stored = nullptr;
  if (transformed) {
    stored = packed_values<transformed_weight<Element>>(
        call.net, weights, transformed_weight_count<Element>(a.in_channels, a.out_channels));
  } else {
    // A depthwise layer has one window per output channel: 32 channels of 3x3 make 288 values.
    const int64_t count = a.depthwise ? int64_t{a.out_channels} * taps : packed_count(a, taps);
    a.weights = constant_values<Element>(call.net, weights, count);
  }
  if (!stored && !a.weights) return kelp_bad_argument;
  if (adds_bias(p, a.depthwise, quantised)) {
    a.bias = constant_values<conv_bias<Element>>(call.net, call.layer, 1, a.out_channels);
    if (!a.bias) return kelp_bad_argument;
  }
  // a.quantised keeps the address of this local, which therefore has to live until the last call
  // of convolve.
  const int32_t zero = static_cast<uint8_t>(weights.zero_point);
  if constexpr (quantised) {
    if (p.shift > 63) return kelp_bad_argument;
    // Unlike the zero point of the input, this value comes from the layer, and it counts for all
    // windows taken here.
    a.constant = static_cast<uint8_t>(p.pad_value.code);
    a.quantised = {&p.multiplier, &p.shift, &zero, false,
                   static_cast<uint8_t>(call.out.zero_point)};
  }

  // The transformed path is given no scratch memory. One byte is still allocated for it, so that
  // the test below means a failed allocation in either case.
  const Scratch<uint8_t> scratch(transformed ? 1 : conv_scratch_bytes(a));
  if (!scratch) return kelp_no_memory;
  const conv_args<Element> first = a;
  for (int n = 0; n < call.out.dims.n; ++n) {
    // Offsets are taken from the untouched copy, so they do not add up from item to item.
    a.input = first.input + n * tensor_strides(call.in).n;
    a.output = first.output + n * tensor_strides(call.out).n;
    if (!transformed) {
      convolve(a, scratch.get());
    } else if (!convolve_transformed(a, stored)) {
      return kelp_no_memory;
    }
  }
  if constexpr (!quantised) {
    if (static_cast<int32_t>(p.activation) < 0) return kelp_ok;  // means no activation
    return activate_output<Element>(call.net, call.layer, call.out, p.activation,
                                    relu_ceiling<Element>(a.depthwise));
  }
  return kelp_ok;
}

uint32_t convolution_fast(const op_call& call) {
  const kelp_dims &from = call.in.dims, &to = call.out.dims;
  const auto& stored = call.params<kelp_conv_params>();
  const convolution_layer p(stored);
  const kelp_tensor* weights = tensor_at(call.net, call.layer.consts, 0);
  const bool quantised = call.in.dtype == kelp_u8;
  // These answers say that the operator does not take the layer; layers that it takes but whose
  // sizes disagree get kelp_bad_argument further down. Floats must be padded with 0, while 8-bit
  // data may bring any pad value, which convolve_packed passes on.
  if (!weights || call.in.dtype != call.out.dtype || stored.out_channel_blocks != 1 ||
      p.pad_type != 0 ||
      (!quantised &&
       (p.pad_value.number != 0 || stored.fused_activation > int{kelp_fused_prelu}))) {
    return kelp_unsupported;
  }
  const fast_layer layer = {p,
                            static_cast<uint64_t>(from.c),
                            static_cast<uint64_t>(to.c),
                            static_cast<uint64_t>(int64_t{from.w} + p.pad_left + p.pad_right),
                            shared_scratch_bytes(call.net),
                            static_cast<weight_order>(weights->layout),
                            p.is_depthwise(from, to),
                            quantised};
  if (!layer.fits()) return kelp_unsupported;
  if (to.n != from.n) return kelp_ok;
  if (p.has_negative_pad() || !windows_fit(p, from, to)) return kelp_bad_argument;
  return for_element_type(call.in.dtype, [&](auto element) {
    return convolve_packed<decltype(element)>(call, p, layer.order);
  });
}

}  // namespace

// Has no create step: scratch memory is allocated in each run, so there is no planned offset to
// move.
const kelp_op_type cpu_convolution_fast = {
    .object_size = sizeof(convolution_op),
    .run = run_op<convolution_fast, reach_plain, kelp_not_ready>,
};
