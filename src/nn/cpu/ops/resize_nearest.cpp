// Resamples every plane to the output's size by picking the nearest element.
#include <cmath>

#include "nn/cpu/operators.h"
#include "nn/cpu/ops/movement.h"
#include "platform/memory.h"

namespace {

constexpr int align_corners = 1;

void find_places(int in, int out, int mode, int32_t* places) {
  const int ends = mode == align_corners ? 1 : 0;
  const float scale = static_cast<float>(in - ends) / static_cast<float>(out - ends);
  for (int i = 0; i < out; ++i) {
    const float place = static_cast<float>(i) * scale;
    // Whole groups of four round in single precision, the rest exactly.
    const bool grouped = i < (out & ~3);
    const float rounded = mode == 0 ? place : grouped ? place + 0.5f : std::round(place);
    places[i] = std::clamp(i32::from(rounded).v, 0, in - 1);
  }
}

uint32_t resize(const op_call& call) {
  const kelp_dims &from = call.in.dims, &to = call.out.dims;
  if (call.in.dtype != call.out.dtype) return kelp_unsupported;
  const bool floats = call.in.dtype == kelp_f32 || call.in.dtype == kelp_f16;
  if (!floats && call.in.dtype != kelp_u8) return kelp_unsupported;
  if (from.n != to.n || from.c != to.c || (floats && (to.w < 2 || to.h < 2))) {
    return kelp_bad_argument;
  }
  const Scratch<int32_t> columns(to.w), rows(to.h);
  if (!columns || !rows) return kelp_no_memory;
  const int32_t mode = call.params<kelp_resize_nearest_params>().mode;
  find_places(from.w, to.w, mode, columns.get());
  find_places(from.h, to.h, mode, rows.get());
  return for_element_size(call.in.dtype, [&](auto element) -> uint32_t {
    using Element = decltype(element);
    const tensor_view<Element> in(call.in), out(call.out);
    for_each_row(to, [&](int n, int c, int h) {
      const Element* source = in.row(n, c, rows[h]);
      Element* target = out.row(n, c, h);
      for (int x = 0; x < to.w; ++x) target[x] = source[columns[x]];
    });
    return kelp_ok;
  });
}

}  // namespace

const kelp_op_type cpu_resize_nearest_neighbor = {.object_size = 36, .run = run_op<resize>};
