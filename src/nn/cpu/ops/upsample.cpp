// Enlarges every plane by a whole factor, repeating its elements.
#include <cstring>

#include "nn/core/shape.h"
#include "nn/cpu/elements.h"
#include "nn/cpu/operators.h"

namespace {

template <typename Element>
void upsample(const tensor_view<Element>& in, const tensor_view<Element>& out, int factor,
              float scale) {
  for (int n = 0; n < out.dims.n; ++n) {
    for (int c = 0; c < out.dims.c; ++c) {
      for (int y = 0; y < in.dims.h; ++y) {
        const Element* from = in.row(n, c, y);
        Element* first = out.row(n, c, y * factor);
        for (int x = 0; x < in.dims.w; ++x) {
          Element value = from[x];
          if constexpr (is_float_element<Element>) value = value * scale;
          for (int i = 0; i < factor; ++i) first[x * factor + i] = value;
        }
        for (int i = 1; i < factor; ++i) {
          std::memcpy(static_cast<void*>(out.row(n, c, y * factor + i)), first,
                      out.dims.w * sizeof(Element));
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
  const int factor = s.w(9).v;
  if (in->dtype != out->dtype) return kelp_unsupported;
  if (factor < 1 || in->dims.n != out->dims.n || in->dims.c != out->dims.c ||
      int64_t{in->dims.h} * factor != out->dims.h || int64_t{in->dims.w} * factor != out->dims.w) {
    return kelp_bad_argument;
  }
  return for_element_type(in->dtype, [&](auto element) -> uint32_t {
    using Element = decltype(element);
    upsample(tensor_view<Element>(*in), tensor_view<Element>(*out), factor, s.f(8));
    return kelp_ok;
  });
}

}  // namespace

const kelp_op_type cpu_upsample = {.object_size = 4, .run = run};
