// Puts its inputs one behind the other along an axis.
#include "nn/cpu/activation.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"

namespace {

constexpr uint32_t max_quantised_inputs = 8;  // as many multipliers does a layer hold

struct requantisation {
  int32_t multiplier, shift, from_zero, to_zero;
};

// Copies a tensor to where it begins in the output.
template <typename Element>
void place(const tensor_view<Element>& in, const tensor_view<Element>& out, int axis, int offset,
           const requantisation& q) {
  const int channel = axis == 1 ? offset : 0, line = axis == 2 ? offset : 0;
  const int column = axis == 3 ? offset : 0;
  const kelp_dims& d = in.dims;
  for (int n = 0; n < out.dims.n; ++n) {
    for (int c = 0; c < (axis == 1 ? d.c : out.dims.c); ++c) {
      for (int h = 0; h < (axis == 2 ? d.h : out.dims.h); ++h) {
        const Element* from = in.row(n, c, h);
        Element* to = out.row(n, c + channel, h + line) + column;
        const int count = axis == 3 ? d.w : out.dims.w;
        if constexpr (std::is_same_v<Element, uint8_t>) {
          for (int x = 0; x < count; ++x) {
            const int64_t scaled = (int64_t{from[x]} - q.from_zero) * q.multiplier;
            to[x] = clamp_u8(round_shift(scaled, q.shift) + q.to_zero);
          }
        } else {
          std::copy_n(from, count, to);
        }
      }
    }
  }
}

template <typename Element>
uint32_t join(const op_call& call) {
  constexpr bool quantised = std::is_same_v<Element, uint8_t>;
  const kelp_layer& layer = call.layer;
  const auto& p = call.params<kelp_concat_params>();
  const int axis = p.axis, shift = p.quant_shift;
  const tensor_view<Element> to(call.out);
  const kelp_dims& whole = to.dims;
  const auto extent = [&](const kelp_dims& d) { return axis == 1 ? d.c : axis == 2 ? d.h : d.w; };
  const auto is_piece = [&](const kelp_dims& d) {
    return (axis == 1 || d.c == whole.c) && (axis == 2 || d.h == whole.h) &&
           (axis == 3 || d.w == whole.w);
  };
  if (quantised && (layer.inputs.count > max_quantised_inputs || shift < 0 || shift > 63)) {
    return kelp_bad_argument;
  }
  int offset = 0;
  for (uint32_t i = 0; i < layer.inputs.count; ++i) {
    const kelp_tensor* in = bound_input(call.net, layer, i);
    if (!in) return kelp_bad_argument;
    if (in->dtype != call.out.dtype) return kelp_unsupported;
    // Shape inference saw to it that none is smaller. Bytes and rows may be larger.
    if (!quantised && axis != 3 && !is_piece(in->dims)) return kelp_bad_argument;
    const requantisation q = {quantised ? p.quant_multiplier[i] : 0, shift, in->zero_point,
                              call.out.zero_point};
    place(tensor_view<Element>(*in), to, axis, offset, quantised ? q : requantisation{});
    offset += extent(in->dims);
  }
  if (offset < extent(whole)) {
    // The rest of the output is a constant's.
    if (quantised || layer.consts.count == 0) return kelp_unsupported;
    const kelp_dims& d = tensor_at(call.net, layer.consts, 0)->dims;
    if (!is_piece(d) || d.n < whole.n || offset + extent(d) != extent(whole)) {
      return kelp_bad_argument;
    }
    kelp_tensor constant = call.out;  // arranged like the output
    constant.dims = {whole.n, d.c, d.h, d.w, 1};
    const auto* data =
        constant_values<Element>(call.net, layer, 0, tensor_strides(constant).n * whole.n);
    if (!data) return kelp_bad_argument;
    constant.ptr = reinterpret_cast<uint64_t>(data);
    place(tensor_view<Element>(constant), to, axis, offset, {});
  }
  if constexpr (!quantised) {
    return activate_output<Element>(call.net, layer, call.out, static_cast<uint32_t>(p.activation));
  }
  return kelp_ok;
}

uint32_t concat(const op_call& call) {
  const int axis = call.params<kelp_concat_params>().axis;
  if (axis < 1 || axis > 3) return kelp_unsupported;
  return for_element_type(call.out.dtype,
                          [&](auto element) { return join<decltype(element)>(call); });
}

}  // namespace

const kelp_op_type cpu_concat = {.object_size = 36, .run = run_op<concat>};
