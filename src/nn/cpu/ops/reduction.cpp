// Sums, means and maxima: across the channels, or over each channel's plane.
#include <limits>

#include "nn/cpu/lanes.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"

namespace {

enum method : int32_t { mean = 0, sum = 1, maximum = 5 };

uint32_t reduce_channels(const op_call& call) {
  const int32_t method = call.params<kelp_reduction_params>().method;
  const tensor_view<float> in(call.in), out(call.out);
  const kelp_dims &from = in.dims, &to = out.dims;
  if ((method != mean && method != sum && method != maximum) || to.n != from.n || to.c != 1 ||
      to.h != from.h || to.w != from.w) {
    return kelp_bad_argument;
  }
  const float share = 1.0f / static_cast<float>(from.c);
  for (int n = 0; n < to.n; ++n) {
    for (int h = 0; h < to.h; ++h) {
      float* result = out.row(n, 0, h);
      std::fill_n(result, to.w, method == maximum ? std::numeric_limits<float>::lowest() : 0.0f);
      for (int c = 0; c < from.c; ++c) {
        const float* x = in.row(n, c, h);
        for (int i = 0; i < to.w; ++i) {
          result[i] = method == maximum ? std::max(result[i], x[i]) : result[i] + x[i];
        }
      }
      for (int i = 0; method == mean && i < to.w; ++i) result[i] *= share;
    }
  }
  return kelp_ok;
}

float sum_plane(const float* x, int64_t count) {
  f32x4 lanes = {};
  int64_t i = 0;
  for (; i + 8 <= count; i += 8) lanes = (lanes + load4(x + i + 4)) + load4(x + i);
  float total = sum_in_turn(lanes);
  for (; i < count; ++i) total += x[i];
  return total;
}

uint32_t reduce_planes(const op_call& call) {
  const int32_t method = call.params<kelp_reduction_params>().method;
  if (method != mean && method != sum) return kelp_bad_argument;
  const tensor_view<float> in(call.in), out(call.out);
  const int64_t count = int64_t{in.dims.h} * in.dims.w;
  const float factor = method == mean ? 1.0f / static_cast<float>(count) : 1.0f;
  for (int n = 0; n < in.dims.n; ++n) {
    for (int c = 0; c < in.dims.c; ++c) {
      out.plane(n, c)[0] = sum_plane(in.plane(n, c), count) * factor;
    }
  }
  return kelp_ok;
}

uint32_t reduce_quantised_planes(const op_call& call) {
  if (call.params<kelp_reduction_params>().method != mean) return kelp_bad_argument;
  const tensor_view<uint8_t> in(call.in), out(call.out);
  const int64_t count = int64_t{in.dims.h} * in.dims.w;
  for (int n = 0; n < in.dims.n; ++n) {
    for (int c = 0; c < in.dims.c; ++c) {
      int64_t total = 0;
      for (int h = 0; h < in.dims.h; ++h) {
        for (int x = 0; x < in.dims.w; ++x) total += in.row(n, c, h)[x];
      }
      out.plane(n, c)[0] = static_cast<uint8_t>((count + 2 * total) / (2 * count));
    }
  }
  return kelp_ok;
}

uint32_t reduction(const op_call& call) {
  const auto flags_are = [&](int channels, int rows, int columns) {
    const auto& axes = call.params<kelp_reduction_params>().reduce_axes;
    return axes[0] == 0 && axes[1] == channels && axes[2] == rows && axes[3] == columns &&
           axes[4] == 0;
  };
  if (call.in.dtype != kelp_f32 && call.in.dtype != kelp_u8) return kelp_unsupported;
  if (call.in.dtype != call.out.dtype) return kelp_unsupported;
  const bool quantised = call.in.dtype == kelp_u8;
  if (flags_are(1, 0, 0) && !quantised) return reduce_channels(call);
  if (!flags_are(0, 1, 1) || call.in.dims.c != call.out.dims.c ||
      call.in.dims.n != call.out.dims.n) {
    return kelp_bad_argument;
  }
  return quantised ? reduce_quantised_planes(call) : reduce_planes(call);
}

}  // namespace

const kelp_op_type cpu_reduction = {.object_size = 36, .run = run_op<reduction>};
