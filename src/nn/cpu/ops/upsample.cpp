// Enlarges every plane by a whole factor, repeating its elements.
#include <cstring>

#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"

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

uint32_t enlarge(const op_call& call) {
  const kelp_dims &in = call.in.dims, &out = call.out.dims;
  const auto& p = call.params<kelp_upsample_params>();
  const float scale = p.scale;
  const int32_t factor = p.factor;
  if (call.in.dtype != call.out.dtype) return kelp_unsupported;
  if (factor < 1 || in.n != out.n || in.c != out.c || int64_t{in.h} * factor != out.h ||
      int64_t{in.w} * factor != out.w) {
    return kelp_bad_argument;
  }
  return for_element_type(call.in.dtype, [&](auto element) -> uint32_t {
    using Element = decltype(element);
    upsample(tensor_view<Element>(call.in), tensor_view<Element>(call.out), factor, scale);
    return kelp_ok;
  });
}

}  // namespace

const kelp_op_type cpu_upsample = {.object_size = 4, .run = run_op<enlarge>};
