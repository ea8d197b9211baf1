#include "nn/cpu/support.h"

#include <cmath>
#include <cstdlib>

void* kelp_aligned_alloc(uint64_t bytes) {
  if (bytes > INT64_MAX) return nullptr;
  return std::aligned_alloc(16, (std::max<uint64_t>(bytes, 1) + 15) & ~uint64_t{15});
}

void kelp_aligned_free(void* block) { std::free(block); }

void* kelp_scratch_alloc(uint64_t bytes, int32_t* avail, uint64_t* area) {
  if (*avail == 0 && *area == 0) return kelp_aligned_alloc(bytes);
  if (*area == 0 || *avail < 0 || bytes > INT32_MAX || bytes + 16 > static_cast<uint64_t>(*avail)) {
    return nullptr;
  }
  *avail -= static_cast<int32_t>(bytes) + 16;
  return reinterpret_cast<void*>((*area + 15) & ~uint64_t{15});
}

void kelp_scratch_free(void* block, uint64_t from_area) {
  if (from_area == 0) kelp_aligned_free(block);
}

void kelp_resize_coord_table(int32_t length, int32_t count, kelp_resize_coord* table, int frac_bits,
                             float scale) {
  for (int32_t i = 0; i < count; ++i) {
    const float x = std::fma(static_cast<float>(i) + 0.5f, scale, -0.5f);
    const int32_t floor = static_cast<int32_t>(x) - (x < 0);
    const float fraction = x - static_cast<float>(floor);
    table[i] = {std::max(floor, 0), std::min(floor + 1, length - 1),
                static_cast<int32_t>(fraction * static_cast<float>(1 << frac_bits))};
  }
}

kelp_strides tensor_strides(const kelp_tensor& tensor) {
  const kelp_dims& d = tensor.dims;
  const int64_t c = d.c, h = d.h, w = d.w;
  if (tensor.layout == kelp_planar5) {
    const int64_t row = round_up(w, tensor.pack), slice = h * row, channel = d.d * slice;
    return {c * channel, channel, slice, row, 1};
  }
  if (tensor.layout == kelp_interleaved) return {h * w * c, 1, 0, w * c, c};
  const bool padded_planes = element_bytes(tensor.dtype) == 4;
  const int64_t row = padded_planes ? w : round_up(w, tensor.align[3]);
  const int64_t plane = padded_planes ? round_up(h * w, tensor.align[1]) : h * row;
  return {c * d.d * plane, d.d * plane, plane, row, 1};
}

kelp_strides user_strides(const kelp_binding& user) {
  const kelp_dims& d = user.dims;
  const uint32_t* a = user.align;
  switch (user.layout) {
    case kelp_interleaved: {
      const int64_t pixel = round_up(d.c, a[0]), row = round_up(d.w * pixel, a[1]);
      return {round_up(d.h * row, a[2]), 1, 0, row, pixel};
    }
    case kelp_planar5: {
      const int64_t row = round_up(d.w, a[0]), slice = round_up(d.h * row, a[1]);
      const int64_t channel = round_up(d.d * slice, a[2]);
      return {round_up(d.c * channel, a[3]), channel, slice, row, 1};
    }
    case kelp_interleaved5: {
      const int64_t pixel = round_up(d.c, a[0]), row = round_up(d.w * pixel, a[1]);
      const int64_t slice = round_up(d.h * row, a[2]);
      return {round_up(d.d * slice, a[3]), 1, slice, row, pixel};
    }
    default: {
      const int64_t row = round_up(d.w, a[0]), plane = round_up(d.h * row, a[1]);
      return {round_up(d.c * plane, a[2]), plane, 0, row, 1};
    }
  }
}
