// The convolution operator for every window, stride, dilation and group.
#include <iterator>

#include "nn/cpu/activation.h"
#include "nn/cpu/conv/layer.h"
#include "nn/cpu/environment.h"
#include "nn/cpu/operators.h"
#include "platform/memory.h"

namespace {

// Windows of 8-bit data that see the input's zero point around it. For all others the
// layer says what lies there.
struct window_shape {
  // Eight bits are enough for the sizes in the tables below; has_plain_border refuses larger ones
  // before it narrows them to this type.
  int8_t kernel_h, kernel_w, stride, dilation;
  bool operator==(const window_shape&) const = default;
};
constexpr window_shape depthwise_shapes[] = {{2, 2, 1, 1}, {3, 3, 1, 1}, {3, 3, 1, 2}, {3, 3, 1, 4},
                                             {3, 3, 2, 1}, {5, 5, 1, 1}, {5, 5, 2, 1}, {7, 6, 1, 1},
                                             {7, 7, 1, 1}, {7, 7, 2, 1}};
constexpr window_shape dense_shapes[] = {
    {1, 1, 1, 1},  {1, 1, 2, 1}, {1, 3, 1, 1}, {1, 5, 1, 1}, {1, 7, 1, 1}, {2, 2, 1, 1},
    {2, 2, 2, 1},  {3, 1, 1, 1}, {3, 3, 1, 1}, {3, 3, 1, 2}, {3, 3, 1, 4}, {3, 3, 1, 8},
    {3, 3, 1, 16}, {3, 3, 2, 1}, {4, 4, 4, 1}, {5, 1, 1, 1}, {5, 5, 1, 1}, {5, 5, 2, 1},
    {7, 1, 1, 1},  {7, 7, 1, 1}, {7, 7, 2, 1}, {7, 7, 3, 1}, {9, 9, 1, 1}};

// Compares a layer with the table for its kind. A 3x3 window with stride 2 and dilation 1 is in
// both tables; with stride 2 down and 1 across it is in neither, because an entry has one stride
// for both axes, and likewise one dilation.
bool has_plain_border(const convolution_layer& p, bool depthwise) {
  // The size test has to come before the casts: a kernel of 257 would narrow to 1 and could match
  // a 1x1 entry.
  if (p.stride_h != p.stride_w || p.dilation_h != p.dilation_w ||
      std::max({p.kernel_h, p.kernel_w, p.stride_h, p.dilation_h}) > INT8_MAX) {
    return false;
  }
  const window_shape shape = {static_cast<int8_t>(p.kernel_h), static_cast<int8_t>(p.kernel_w),
                              static_cast<int8_t>(p.stride_h), static_cast<int8_t>(p.dilation_h)};
  return depthwise ? std::find(std::begin(depthwise_shapes), std::end(depthwise_shapes), shape) !=
                         std::end(depthwise_shapes)
                   : std::find(std::begin(dense_shapes), std::end(dense_shapes), shape) !=
                         std::end(dense_shapes);
}

// The group test comes first because the remainders after it divide by the group. Both channel
// counts must split evenly: 32 input and 64 output channels pass with 4 groups and fail with 5.
uint32_t check(const convolution_layer& p, const kelp_dims& in, const kelp_dims& out) {
  const bool sound = p.group >= 1 && in.c % p.group == 0 && out.c % p.group == 0 && in.n == out.n &&
                     !(p.is_padded() && p.has_negative_pad()) && windows_fit(p, in, out);
  return sound ? kelp_ok : kelp_bad_argument;
}

// Weights that an input brings may have padded planes or rows: their values one behind
// the other.
template <typename Element>
const Element* gather_weights(const op_call& call, int64_t count, Scratch<Element>* dense) {
  // Null stands for a missing input, a type other than that of the data, a wrong number of values
  // or failed memory. Otherwise the result points into `dense`, which the caller has to keep until
  // the last use of the weights.
  const kelp_tensor* tensor = bound_input(call.net, call.layer, 1);
  if (!tensor || tensor->dtype != call.in.dtype) return nullptr;
  const tensor_view<Element> weights(*tensor);
  const kelp_dims& d = weights.dims;
  if (int64_t{d.n} * d.c * d.h * d.w != count || !dense->Allocate(nullptr, count)) return nullptr;
  Element* to = dense->get();
  // copy_n returns the end of what it wrote, so the next row starts right there and padding
  // between rows is left behind.
  for_each_row(d, [&](int n, int c, int h) { to = std::copy_n(weights.row(n, c, h), d.w, to); });
  return dense->get();
}

// Finds how 8-bit sums become bytes; false when something is missing.
bool find_quantisation(const op_call& call, const convolution_op& op, const convolution_layer& p,
                       requantisation* q, int32_t* single) {
  // With one setting for the whole layer the pointers lead into `single`, which the caller keeps
  // until the last sum is done; with one per channel they lead to constants of the network.
  q->per_channel = p.per_channel;
  q->out_zero = static_cast<uint8_t>(call.out.zero_point);
  const auto are_shifts = [](const int32_t* shifts, int count) {
    return std::all_of(shifts, shifts + count, [](int32_t s) { return s >= 0 && s <= 63; });
  };
  if (!p.per_channel) {
    // Constant 0 is read without a test here: convolve_tensor has already taken the weights from
    // it.
    single[0] = p.multiplier;
    single[1] = p.shift;
    single[2] = tensor_at(call.net, call.layer.consts, 0)->zero_point;
    q->multipliers = single;
    q->shifts = single + 1;
    q->weight_zeros = single + 2;
    return are_shifts(q->shifts, 1);
  }
  // The tables cover the output channels of all groups, because convolve_tensor moves along them
  // by channel.
  const int count = call.out.dims.c;
  const auto values = [&](kelp_ref ref) -> const int32_t* {
    return ref ? constant_values<int32_t>(call.net, *object_at<kelp_tensor>(call.net, ref), count)
               : nullptr;
  };
  q->multipliers = values(op.multiplier_tensor);
  q->shifts = values(op.shift_tensor);
  q->weight_zeros = constant_values<int32_t>(call.net, call.layer, 4, count);
  // The null tests have to come before are_shifts, which reads the table.
  return q->multipliers && q->shifts && q->weight_zeros && are_shifts(q->shifts, count);
}

template <typename Element>
uint32_t convolve_tensor(const op_call& call, const convolution_layer& p) {
  constexpr bool quantised = std::is_same_v<Element, uint8_t>;
  const auto& op = *object_at<convolution_op>(call.net, call.op);
  const kelp_dims &from = call.in.dims, &to = call.out.dims;
  const bool depthwise = p.is_depthwise(from, to);
  const int64_t taps = int64_t{p.kernel_h} * p.kernel_w;
  // For 32 input and 64 output channels, 4 groups and a 3x3 window this is 64 * 8 * 9 = 4608.
  const int64_t count = to.c * (from.c / p.group) * taps;
  const bool weights_come_in = !quantised && call.layer.inputs.count == 2;
  if (!quantised && call.layer.inputs.count > 2) return kelp_bad_argument;

  conv_args<Element> a = make_conv_args<Element>(call, p);
  Scratch<Element> dense;
  a.weights = weights_come_in ? gather_weights(call, count, &dense)
                              : constant_values<Element>(call.net, call.layer, 0, count);
  if (!a.weights) return kelp_bad_argument;
  const conv_bias<Element>* bias = nullptr;
  if (p.bias_term != 0) {
    // Weights that come as an input leave the bias as the only constant.
    const uint32_t place = weights_come_in && call.layer.consts.count == 1 ? 0 : 1;
    bias = constant_values<conv_bias<Element>>(call.net, call.layer, place, to.c);
    if (!bias) return kelp_bad_argument;
  }
  // Has to outlive the calls of convolve, as a.quantised may point here.
  int32_t single[3];
  if constexpr (quantised) {
    if (!find_quantisation(call, op, p, &a.quantised, single)) return kelp_bad_argument;
    a.constant = static_cast<uint8_t>(call.in.zero_point);
    // Windows outside the tables replace the input's zero point with the layer's own value and
    // kind of border.
    if (!has_plain_border(p, depthwise)) {
      constexpr border borders[] = {border::constant, border::reflect, border::symmetric,
                                    border::replicate};
      if (p.border_type >= std::size(borders)) return kelp_bad_argument;
      a.outside = borders[p.border_type];
      a.constant = static_cast<uint8_t>(call.s.w(10).v);
      // The larger pad of an axis decides: with 1 row above and 2 below, 2 are tested against the
      // height.
      if (!border_fits(a.outside, std::max(p.pad_top, p.pad_bottom), from.h) ||
          !border_fits(a.outside, std::max(p.pad_left, p.pad_right), from.w)) {
        return kelp_bad_argument;
      }
    }
  }

  const uint64_t need = conv_scratch_bytes(a);
  int32_t avail = static_cast<int32_t>(op.scratch_bytes);
  uint64_t area = op.scratch_offset ? call.net->work_base + op.scratch_offset : 0;
  // The planned area serves only when 16 bytes more than the need fit: 4096 planned bytes cover a
  // need of up to 4080. Otherwise both values are cleared, so that the allocation is offered no
  // area.
  if (!area || need + 16 > op.scratch_bytes) avail = 0, area = 0;
  void* scratch = kelp_scratch_alloc(need, &avail, &area);
  if (!scratch) return kelp_no_memory;
  const kelp_strides in = tensor_strides(call.in), out = tensor_strides(call.out);
  // Each call starts again from this copy; without it the offsets of one group would add to those
  // of the next.
  const conv_args<Element> first = a;
  const int calls = depthwise ? 1 : p.group;
  for (int n = 0; n < to.n; ++n) {
    for (int g = 0; g < calls; ++g) {
      a = first;
      // With 16 input and 16 output channels in 2 groups and a 3x3 window, group 1 starts at
      // output channel 8 and at weight 8 * 8 * 9 = 576.
      const int channel = g * a.out_channels;
      a.input += n * in.n + g * a.in_channels * in.c;
      a.output += n * out.n + channel * out.c;
      a.weights += channel * (from.c / p.group) * taps;
      a.bias = bias ? bias + channel : nullptr;
      // A setting for the whole layer has a single entry, so its pointers must stay where they
      // are.
      if (quantised && p.per_channel) {
        a.quantised.multipliers += channel;
        a.quantised.shifts += channel;
        a.quantised.weight_zeros += channel;
      }
      convolve(a, scratch);
    }
  }
  kelp_scratch_free(scratch, area);
  if constexpr (!quantised) {
    return activate_output<Element>(call.net, call.layer, call.out, p.activation);
  }
  return kelp_ok;
}

uint32_t convolution(const op_call& call) {
  if (call.in.dtype != call.out.dtype) return kelp_unsupported;
  const convolution_layer p(call.s);
  // Counts on kelp_ok being 0: any other status ends the call here.
  if (const uint32_t status = check(p, call.in.dims, call.out.dims)) return status;
  return for_element_type(
      call.in.dtype, [&](auto element) { return convolve_tensor<decltype(element)>(call, p); });
}

uint32_t create(kelp_net* net, kelp_ref op, kelp_ref, kelp_ref env) {
  auto* self = object_at<convolution_op>(net, op);
  // An offset of 0 means that no area was planned and has to stay 0, since convolve_tensor tests
  // for it. The sum is stored in the operator, so a second run would add the offset twice.
  if (self->scratch_offset) {
    self->scratch_offset += object_at<kelp_cpu_env>(net, env)->work_offset;
  }
  return kelp_ok;
}

}  // namespace

const kelp_op_type cpu_convolution = {
    .object_size = sizeof(convolution_op),
    .create = create,
    .run = run_op<convolution, kelp_not_ready>,
};
