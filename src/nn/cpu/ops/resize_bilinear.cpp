// Resamples every plane to the output's size.
#include <cmath>

#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"
#include "nn/cpu/vec.h"
#include "platform/memory.h"

namespace {

// Two neighbours of a place in the source, and how far it is from the first.
struct neighbours {
  int first, second;
  float fraction;
};

neighbours locate(int i, int in, int out, bool align_corners, bool half_pixel) {
  const int ends = align_corners && out > 1 ? 1 : 0;
  const float scale = static_cast<float>(in - ends) / static_cast<float>(out - ends);
  const float place = half_pixel ? std::fma(static_cast<float>(i) + 0.5f, scale, -0.5f)
                                 : static_cast<float>(i) * scale;
  const int floor = static_cast<int>(place) - (place < 0);
  return {std::clamp(floor, 0, in - 1), std::clamp(floor + 1, 0, in - 1),
          place - static_cast<float>(floor)};
}

template <typename Element>
Element blend(Element a, Element b, Element c, Element d, float fx, float fy) {
  if constexpr (std::is_same_v<Element, uint8_t>) {
    const auto qx = static_cast<int>(fx * 1024), qy = static_cast<int>(fy * 1024);
    const int top = 1024 * a + qx * (b - a), bottom = 1024 * c + qx * (d - c);
    return clamp_u8((1024 * int64_t{top} + int64_t{qy} * (bottom - top) + (1 << 19)) >> 20);
  } else {
    const float top = __builtin_fmaf(fx, b - a, a);
    return __builtin_fmaf(fy, __builtin_fmaf(fx, d - c, c - top), top);
  }
}

template <typename Element>
void blend_row(const Element* upper, const Element* lower, const neighbours* columns,
               float fraction, Element* to, int count) {
  for (int x = 0; x < count; ++x) {
    const neighbours& at = columns[x];
    to[x] = blend(upper[at.first], upper[at.second], lower[at.first], lower[at.second], at.fraction,
                  fraction);
  }
}

// Halves round at every step.
void blend_row(const f16* upper, const f16* lower, const neighbours* columns, float fraction,
               f16* to, int count) {
  const vec_f32 fy = vec_all<float>(f16(fraction));
  const auto difference = [](vec_f32 x, vec_f32 y) { return vec_round_f16(x - y); };
  for (int x = 0; x < count; x += vec_lanes) {
    const int width = std::min(vec_lanes, count - x);
    uint16_t corners[4][vec_lanes] = {};
    vec_f32 fx = {};
    for (int k = 0; k < width; ++k) {
      const neighbours& at = columns[x + k];
      corners[0][k] = upper[at.first].bits;
      corners[1][k] = upper[at.second].bits;
      corners[2][k] = lower[at.first].bits;
      corners[3][k] = lower[at.second].bits;
      fx[k] = at.fraction;
    }
    fx = vec_round_f16(fx);
    const vec_f32 a = vec_load_f16(corners[0]), b = vec_load_f16(corners[1]);
    const vec_f32 c = vec_load_f16(corners[2]), d = vec_load_f16(corners[3]);
    const vec_f32 top = vec_fma_f16(fx, difference(b, a), a);
    const vec_f32 down = vec_fma_f16(fx, difference(d, c), difference(c, top));
    const vec_f32 result = vec_fma_f16(fy, down, top);
    for (int k = 0; k < width; ++k) to[x + k] = result[k];
  }
}

template <typename Element>
void resize(const tensor_view<Element>& in, const tensor_view<Element>& out,
            const neighbours* columns, const neighbours* rows) {
  for (int n = 0; n < out.dims.n; ++n) {
    for (int c = 0; c < out.dims.c; ++c) {
      for (int y = 0; y < out.dims.h; ++y) {
        const Element* upper = in.row(n, c, rows[y].first);
        const Element* lower = in.row(n, c, rows[y].second);
        blend_row(upper, lower, columns, rows[y].fraction, out.row(n, c, y), out.dims.w);
      }
    }
  }
}

uint32_t resize_bilinear(const op_call& call) {
  const kelp_dims &from = call.in.dims, &to = call.out.dims;
  if (call.in.dtype != call.out.dtype) return kelp_unsupported;
  const bool floats = call.in.dtype == kelp_f32 || call.in.dtype == kelp_f16;
  if (from.n != to.n || from.c != to.c || (floats && (to.w < 2 || to.h < 2))) {
    return kelp_bad_argument;
  }
  const Scratch<neighbours> columns(to.w), rows(to.h);
  if (!columns || !rows) return kelp_no_memory;
  const auto& p = call.params<kelp_resize_bilinear_params>();
  const bool align_corners = p.align_corners != 0, half_pixel = p.half_pixel != 0;
  for (int x = 0; x < to.w; ++x) columns[x] = locate(x, from.w, to.w, align_corners, half_pixel);
  for (int y = 0; y < to.h; ++y) rows[y] = locate(y, from.h, to.h, align_corners, half_pixel);
  return for_element_type(call.in.dtype, [&](auto element) -> uint32_t {
    using Element = decltype(element);
    resize(tensor_view<Element>(call.in), tensor_view<Element>(call.out), columns.get(),
           rows.get());
    return kelp_ok;
  });
}

}  // namespace

const kelp_op_type cpu_resizeBilinear = {.object_size = 40, .run = run_op<resize_bilinear>};
