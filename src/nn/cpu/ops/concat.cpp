// Puts its inputs one behind the other along an axis.
#include "nn/core/shape.h"
#include "nn/cpu/activation.h"
#include "nn/cpu/operators.h"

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
            const int64_t scaled = int64_t{from[x] - q.from_zero} * q.multiplier;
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
uint32_t run_typed(const shape_rule_context& s, kelp_net* net, const kelp_layer& layer,
                   const kelp_tensor& out) {
  constexpr bool quantised = std::is_same_v<Element, uint8_t>;
  const int axis = s.w(8).v, shift = s.w(19).v;
  const tensor_view<Element> to(out);
  const auto extent = [&](const kelp_dims& d) { return axis == 1 ? d.c : axis == 2 ? d.h : d.w; };
  if (quantised && (layer.inputs.count > max_quantised_inputs || shift < 0 || shift > 63)) {
    return kelp_bad_argument;
  }
  int offset = 0;
  for (uint32_t i = 0; i < layer.inputs.count; ++i) {
    const kelp_tensor* in = bound_input(net, layer, i);
    if (!in) return kelp_not_ready;
    if (in->dtype != out.dtype) return kelp_unsupported;
    const requantisation q = {s.w(9 + static_cast<int>(i)).v, shift, in->zero_point,
                              out.zero_point};
    place(tensor_view<Element>(*in), to, axis, offset, quantised ? q : requantisation{});
    offset += extent(in->dims);
  }
  if (offset < extent(out.dims)) {
    // The rest of the output is a constant's.
    if (quantised || layer.consts.count == 0) return kelp_unsupported;
    kelp_tensor constant = *tensor_at(net, layer.consts, 0);
    std::copy_n(out.align, 4, constant.align);
    const auto* data =
        constant_values<Element>(net, layer, 0, tensor_strides(constant).n * constant.dims.n);
    if (!data || offset + extent(constant.dims) != extent(out.dims)) return kelp_bad_argument;
    constant.ptr = reinterpret_cast<uint64_t>(data);
    place(tensor_view<Element>(constant), to, axis, offset, {});
  }
  if constexpr (!quantised) {
    return activate_output<Element>(net, layer, out, static_cast<uint32_t>(s.w(20).v));
  }
  return kelp_ok;
}

uint32_t run(kelp_net* net, kelp_ref, kelp_ref ref) {
  const auto& layer = *object_at<kelp_layer>(net, ref);
  const shape_rule_context s(net, ref);
  const kelp_tensor* out = bound_output(net, layer);
  if (!out) return kelp_not_ready;
  if (s.w(8) < 1 || s.w(8) > 3) return kelp_unsupported;
  return for_element_type(
      out->dtype, [&](auto element) { return run_typed<decltype(element)>(s, net, layer, *out); });
}

}  // namespace

const kelp_op_type cpu_concat = {.object_size = 36, .run = run};
