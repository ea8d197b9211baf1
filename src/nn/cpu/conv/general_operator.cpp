// The convolution operator for every window, stride, dilation and group.
#include <iterator>

#include "nn/cpu/activation.h"
#include "nn/cpu/conv/half_orders.h"
#include "nn/cpu/conv/layer.h"
#include "nn/cpu/environment.h"
#include "nn/cpu/operators.h"
#include "platform/memory.h"

namespace {

// The common windows of 8-bit data. They see the input's zero point around it; for all
// others the layer says what lies there.
constexpr window_shape depthwise_windows[] = {
    {2, 2, 1, 1}, {3, 3, 1, 1}, {3, 3, 1, 2}, {3, 3, 1, 4}, {3, 3, 2, 1},
    {5, 5, 1, 1}, {5, 5, 2, 1}, {7, 6, 1, 1}, {7, 7, 1, 1}, {7, 7, 2, 1}};
constexpr window_shape dense_windows[] = {
    {1, 1, 1, 1},  {1, 1, 2, 1}, {1, 3, 1, 1}, {1, 5, 1, 1}, {1, 7, 1, 1}, {2, 2, 1, 1},
    {2, 2, 2, 1},  {3, 1, 1, 1}, {3, 3, 1, 1}, {3, 3, 1, 2}, {3, 3, 1, 4}, {3, 3, 1, 8},
    {3, 3, 1, 16}, {3, 3, 2, 1}, {4, 4, 4, 1}, {5, 1, 1, 1}, {5, 5, 1, 1}, {5, 5, 2, 1},
    {7, 1, 1, 1},  {7, 7, 1, 1}, {7, 7, 2, 1}, {7, 7, 3, 1}, {9, 9, 1, 1}};

// The memory that the network planned for an operator, when it is large enough.
uint64_t planned_scratch(const kelp_net& net, const convolution_op& op, uint64_t need) {
  // Added in 64 bits so that a large offset cannot wrap round to a small end.
  const uint64_t end = uint64_t{op.scratch_offset} + op.scratch_bytes;
  // Offsets start at 8, so the end may lie 8 behind work_size. With a work size of 4096, offset 8
  // and 4096 bytes end at 4104, which still holds and serves a need of up to 4080. The limits of
  // INT32_MAX are there because run passes the size on as an int32_t. A result of 0 means that
  // there is no usable area.
  const bool holds = op.scratch_offset >= 8 && end <= uint64_t{net.work_size} + 8 &&
                     op.scratch_bytes <= INT32_MAX && need <= INT32_MAX &&
                     need + 16 <= op.scratch_bytes;
  return holds ? net.work_base + op.scratch_offset : 0;
}

// Runs one layer on one call. The constructor sets what follows from the shapes, run fills in the
// pointers and the border, and convolve_item then works on copies of args_. The call and the layer
// are held by reference and have to outlive the object.
template <typename Element>
class general_convolution {
 public:
  // The layer's groups divide its channels.
  general_convolution(const op_call& call, const convolution_layer& layer)
      : call_(call),
        p_(layer),
        args_(make_conv_args<Element>(call, layer)),
        common_(args_.depthwise ? layer.window().is_in(depthwise_windows)
                                : layer.window().is_in(dense_windows)) {
    // Null here means that the taps are summed in turn; find_half_order returns it for the plain
    // windows.
    if (std::is_same_v<Element, f16>) {
      args_.halves = find_half_order(layer.window(), args_.depthwise);
    }
  }

  uint32_t run() {
    // The order matters: find_bias needs to know from find_weights whether the weights came as an
    // input, and find_quantisation reads the weight tensor that find_weights has already found.
    if (!windows_fit(p_, call_.in.dims, call_.out.dims, quantised && !common_) || !find_weights() ||
        !find_bias()) {
      return kelp_bad_argument;
    }
    if constexpr (quantised) {
      if (!find_quantisation() || !find_border()) return kelp_bad_argument;
    }
    const auto& op = *object_at<convolution_op>(call_.net, call_.op);
    // Taken after find_border, which may still change the kind of border and the width of the sums
    // in args_.
    const uint64_t need = conv_scratch_bytes(args_);
    uint64_t area = planned_scratch(*call_.net, op, need);
    int32_t avail = area ? static_cast<int32_t>(op.scratch_bytes) : 0;
    void* scratch = kelp_scratch_alloc(need, &avail, &area);
    if (!scratch) return kelp_no_memory;
    uint32_t status = kelp_ok;
    // Each item is activated right after its sums. A failed activation ends the loop but not the
    // function, so the scratch memory is still given back.
    for (int n = 0; n < call_.out.dims.n && status == kelp_ok; ++n) {
      convolve_item(n, scratch);
      if constexpr (!quantised) {
        status = activate_output<Element>(call_.net, call_.layer, batch_item(call_.out, n),
                                          p_.activation);
      }
    }
    kelp_scratch_free(scratch, area);
    return status;
  }

 private:
  static constexpr bool quantised = std::is_same_v<Element, uint8_t>;

  // Weights of floats may come as a second input.
  bool find_weights() {
    const int64_t count = weight_count(p_, call_.in.dims, call_.out.dims);
    const uint32_t inputs = call_.layer.inputs.count;
    // Kept in a member because find_bias derives the place of the bias from it. 8-bit layers take
    // their weights from the constants even with two inputs.
    weights_come_in_ = !quantised && inputs == 2;
    if (!quantised && inputs > 2) return false;
    if (!weights_come_in_) {
      args_.weights = constant_weights(call_, count, &dense_);
    } else {
      const kelp_tensor* tensor = bound_input(call_.net, call_.layer, 1);
      if (!tensor || tensor->dtype != call_.in.dtype) return false;
      args_.weights =
          gather_weights(*tensor, reinterpret_cast<const Element*>(tensor->ptr), count, &dense_);
    }
    return args_.weights;
  }

  // A layer without bias counts as a success and leaves args_.bias as it was; false means that a
  // bias is called for but missing.
  bool find_bias() {
    // A flag other than 1 has a meaning only for the rarer windows of 8-bit data.
    if (p_.bias_term != 1 && (p_.bias_term == 0 || !quantised || common_)) return true;
    // Weights that come as an input leave the bias as the only constant.
    const uint32_t place = weights_come_in_ && call_.layer.consts.count == 1 ? 0 : 1;
    args_.bias =
        constant_values<conv_bias<Element>>(call_.net, call_.layer, place, call_.out.dims.c);
    return args_.bias;
  }

  // Finds how sums become bytes.
  bool find_quantisation() {
    requantisation& q = args_.quantised;
    q.per_channel = p_.per_channel;
    q.out_zero = static_cast<uint8_t>(call_.out.zero_point);
    // One entry per output channel, counted over all groups, because convolve_item moves along
    // these tables by channel.
    if (p_.per_channel) {
      const auto& op = *object_at<convolution_op>(call_.net, call_.op);
      const int count = call_.out.dims.c;
      const auto values = [&](kelp_ref ref) -> const int32_t* {
        if (!ref) return nullptr;
        return constant_values<int32_t>(call_.net, *object_at<kelp_tensor>(call_.net, ref), count);
      };
      q.multipliers = values(op.multiplier_tensor);
      q.shifts = values(op.shift_tensor);
      q.weight_zeros = constant_values<int32_t>(call_.net, call_.layer, 4, count);
    } else {
      // The pointers lead to members of this object and of the layer, not to locals: convolve
      // reads them long after this function has returned.
      weight_zero_ = tensor_at(call_.net, call_.layer.consts, 0)->zero_point;
      q.multipliers = &p_.multiplier;
      q.shifts = &p_.shift;
      q.weight_zeros = &weight_zero_;
    }
    // Null pointers are ruled out before the shifts are read. A setting for the whole layer has
    // one shift to test, others one per channel.
    return q.multipliers && q.shifts && q.weight_zeros &&
           std::all_of(q.shifts, q.shifts + (p_.per_channel ? call_.out.dims.c : 1),
                       [](int32_t shift) { return shift >= 0 && shift <= 63; });
  }

  bool find_border() {
    args_.constant = static_cast<uint8_t>(call_.in.zero_point);
    // Common windows keep the kind of border from make_conv_args and see the zero point just set.
    if (common_) return true;
    // The product of two bytes is at most 65025, and half the range of an int32_t holds 16512 of
    // them. A 3x3 window with dilation 3 thus keeps narrow sums up to 1834 input channels (16506
    // taps) and gets wide ones from 1835 (16515).
    constexpr int64_t largest_product = 255 * 255;
    args_.wide_sums =
        int64_t{args_.in_channels} * p_.kernel_h * p_.kernel_w > INT32_MAX / 2 / largest_product;
    constexpr border borders[] = {border::constant, border::reflect, border::symmetric,
                                  border::replicate};
    // As an unsigned number a negative type becomes a huge one, so a single comparison covers both
    // ends.
    const auto type = static_cast<uint32_t>(p_.pad_type);
    if (type >= std::size(borders)) return false;
    args_.outside = borders[type];
    args_.constant = static_cast<uint8_t>(p_.pad_value.code);
    return border_fits(args_.outside, std::max(p_.pad_top, p_.pad_bottom), args_.in_h) &&
           border_fits(args_.outside, std::max(p_.pad_left, p_.pad_right), args_.in_w);
  }

  // Leaves args_ untouched: each group moves the pointers of its own copy, so the offsets never
  // add up.
  void convolve_item(int n, void* scratch) const {
    const kelp_strides in = tensor_strides(call_.in), out = tensor_strides(call_.out);
    const int groups = args_.depthwise ? 1 : p_.group;
    // The number of weights for one output channel. With 16 input channels to a group and a 3x3
    // window it is 144; with 8 output channels to a group, group 3 starts at channel 24 and at
    // weight 24 * 144 = 3456.
    const int64_t window = int64_t{p_.kernel_h} * p_.kernel_w * args_.in_channels;
    for (int g = 0; g < groups; ++g) {
      conv_args<Element> a = args_;
      const int64_t channel = int64_t{g} * a.out_channels;
      a.input += n * in.n + g * a.in_channels * in.c;
      a.output += n * out.n + channel * out.c;
      a.weights += channel * window;
      if (a.bias) a.bias += channel;
      // Per-layer settings are single values, so moving their pointers would leave them.
      if (quantised && p_.per_channel) {
        a.quantised.multipliers += channel;
        a.quantised.shifts += channel;
        a.quantised.weight_zeros += channel;
      }
      convolve(a, scratch);
    }
  }

  const op_call& call_;
  const convolution_layer& p_;
  // Must stay declared before common_, whose initialiser reads args_.depthwise: members are
  // initialised in the order of their declaration.
  conv_args<Element> args_;
  const bool common_;
  bool weights_come_in_ = false;
  // Owns the values whenever the weights had to be copied, so it has to live as long as
  // args_.weights is in use.
  Scratch<Element> dense_;
  int32_t weight_zero_ = 0;
};

uint32_t convolution(const op_call& call) {
  if (call.in.dtype != call.out.dtype) return kelp_unsupported;
  return for_element_type(call.in.dtype, [&](auto element) -> uint32_t {
    // Lives in the lambda until run has returned, which the reference inside general_convolution
    // needs.
    const convolution_layer p(call.params<kelp_conv_params>());
    const kelp_dims &in = call.in.dims, &out = call.out.dims;
    // The group is tested first because the remainders divide by it. The constructor counts on
    // groups that divide both channel counts.
    if (p.group < 1 || in.c % p.group != 0 || out.c % p.group != 0 || in.n != out.n ||
        (p.is_padded() && p.has_negative_pad())) {
      return kelp_bad_argument;
    }
    return general_convolution<decltype(element)>(call, p).run();
  });
}

uint32_t create(kelp_net* net, kelp_ref op, kelp_ref, kelp_ref env) {
  auto* self = object_at<convolution_op>(net, op);
  // Zero stands for no planned area and stays zero, which planned_scratch then rejects because it
  // is below 8.
  if (self->scratch_offset) {
    self->scratch_offset += object_at<kelp_cpu_env>(net, env)->work_offset;
  }
  return kelp_ok;
}

}  // namespace

const kelp_op_type cpu_convolution = {
    .object_size = sizeof(convolution_op),
    .create = create,
    .run = run_op<convolution, reach_plain, kelp_not_ready>,
};
