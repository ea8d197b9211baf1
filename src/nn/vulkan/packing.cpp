#include "nn/vulkan/packing.h"

#include <bit>

namespace {

// Every NaN gives the same one.
float from_half(uint16_t half) {
  const float value = kelp_f16_to_f32(half);
  return value == value ? value : std::bit_cast<float>(0x7FFFFFFFu);
}

// Visits every value: visit(x, y, k).
template <typename Visit>
void for_each_value(const kelp_plane_copy& c, Visit&& visit) {
  for (uint32_t k = 0; k < c.k; ++k) {
    for (uint32_t y = 0; y < c.h; ++y) {
      for (uint32_t x = 0; x < c.w; ++x) visit(x, y, k);
    }
  }
}

uint32_t plane_index(uint32_t row, uint32_t plane, uint32_t x, uint32_t y, uint32_t k) {
  return k * plane + y * row + x;
}
uint32_t quad_index(uint32_t row, uint32_t plane, uint32_t x, uint32_t y, uint32_t k) {
  return k / 4 * plane + y * row + 4 * x + k % 4;
}

// The kernel g as G g G', 16 values in rows of four.
void transform(const float g[9], float u[16]) {
  float rows[4][3];
  for (int c = 0; c < 3; ++c) {
    const float outer = g[c] + g[6 + c];
    rows[0][c] = g[c];
    rows[1][c] = 0.5f * (outer + g[3 + c]);
    rows[2][c] = 0.5f * (outer - g[3 + c]);
    rows[3][c] = g[6 + c];
  }
  for (int r = 0; r < 4; ++r) {
    const float outer = rows[r][0] + rows[r][2];
    u[4 * r] = rows[r][0];
    u[4 * r + 1] = 0.5f * (outer + rows[r][1]);
    u[4 * r + 2] = 0.5f * (outer - rows[r][1]);
    u[4 * r + 3] = rows[r][2];
  }
}

template <typename Place, typename T>
void transform_all(T* out, const float* source, int32_t inputs, int32_t outputs, Place&& place) {
  for (int32_t o = 0; o < outputs; ++o) {
    for (int32_t i = 0; i < inputs; ++i, source += 9) {
      float u[16];
      transform(source, u);
      for (int p = 0; p < 16; ++p) {
        if (const int64_t at = place(o, i, p); at >= 0) kelp_store(out + at, u[p]);
      }
    }
  }
}

template <typename T>
void winograd_planes(T* out, const float* source, int32_t inputs, int32_t outputs) {
  const int64_t row = (inputs + 3) / 4 * 4;
  transform_all(out, source, inputs, outputs, [&](int32_t o, int32_t i, int p) -> int64_t {
    return (int64_t{p} * outputs + o) * row + i;
  });
}

template <typename T>
void winograd_blocks(T* out, const float* source, int32_t inputs, int32_t outputs) {
  const int64_t row = (inputs + 3) / 4;
  transform_all(out, source, inputs, outputs, [&](int32_t o, int32_t i, int p) -> int64_t {
    if (o / 4 == outputs / 4 || i / 4 == inputs / 4) return -1;  // not a whole block
    return ((o / 4 * row + i / 4) * 16 + p) * 16 + i % 4 * 4 + o % 4;
  });
}

}  // namespace

void kelp_pack_weights_s_o4i4_f16(uint16_t* out, const float* source, kelp_weight_extents e) {
  kelp_pack_weights_s_o4i4(out, source, e);
}

void kelp_pack_weights_o4i4_s(float* out, const float* source, kelp_weight_extents e) {
  const int32_t inputs = (e.inputs + 3) / 4;
  kelp_place_weights(out, source, e, [&](int32_t o, int32_t i, int32_t s) {
    return ((o / 4 * inputs + i / 4) * e.cells + s) * 16 + i % 4 * 4 + o % 4;
  });
}

void kelp_pack_weights_o4i4_s_f16(uint16_t* out, const float* source, kelp_weight_extents e) {
  const int32_t inputs = (e.inputs + 3) / 4;
  kelp_place_weights(out, source, e, [&](int32_t o, int32_t i, int32_t s) {
    return ((o / 4 * inputs + i / 4) * e.cells + s) * 16 + o % 4 * 4 + i % 4;
  });
}

void kelp_pack_weights_o4_f16(uint16_t* out, const float* source, kelp_weight_extents e) {
  kelp_pack_weights_o4(out, source, e);
}

void kelp_f32_to_f16_array(uint16_t* out, const float* source, int32_t count) {
  for (int32_t i = 0; i < count; ++i) out[i] = kelp_f32_to_f16(source[i]);
}

void kelp_f16_to_f32_array(float* out, const uint16_t* source, int32_t count) {
  for (int32_t i = 0; i < count; ++i) out[i] = from_half(source[i]);
}

void kelp_pack_channels4(uint32_t* out, const uint32_t* source, const kelp_plane_copy& c) {
  for_each_value(c, [&](uint32_t x, uint32_t y, uint32_t k) {
    out[quad_index(c.out_row, c.out_plane, x, y, k)] =
        source[plane_index(c.source_row, c.source_plane, x, y, k)];
  });
}

void kelp_pack_channels4_f16(uint16_t* out, const float* source, const kelp_plane_copy& c) {
  for_each_value(c, [&](uint32_t x, uint32_t y, uint32_t k) {
    out[quad_index(c.out_row, c.out_plane, x, y, k)] =
        kelp_f32_to_f16(source[plane_index(c.source_row, c.source_plane, x, y, k)]);
  });
}

void kelp_unpack_channels4(uint32_t* out, const uint32_t* source, const kelp_plane_copy& c) {
  for_each_value(c, [&](uint32_t x, uint32_t y, uint32_t k) {
    out[plane_index(c.out_row, c.out_plane, x, y, k)] =
        source[quad_index(c.source_row, c.source_plane, x, y, k)];
  });
}

void kelp_unpack_channels4_f16(float* out, const uint16_t* source, const kelp_plane_copy& c) {
  for_each_value(c, [&](uint32_t x, uint32_t y, uint32_t k) {
    out[plane_index(c.out_row, c.out_plane, x, y, k)] =
        from_half(source[quad_index(c.source_row, c.source_plane, x, y, k)]);
  });
}

void kelp_copy_strided_3d(uint32_t* out, const uint32_t* source, const kelp_plane_copy& c) {
  for_each_value(c, [&](uint32_t x, uint32_t y, uint32_t k) {
    out[plane_index(c.out_row, c.out_plane, x, y, k)] =
        source[plane_index(c.source_row, c.source_plane, x, y, k)];
  });
}

void kelp_winograd23_weights(float* out, const float* source, int32_t inputs, int32_t outputs) {
  winograd_planes(out, source, inputs, outputs);
}

void kelp_winograd23_weights_f16(uint16_t* out, const float* source, int32_t inputs,
                                 int32_t outputs) {
  winograd_planes(out, source, inputs, outputs);
}

void kelp_winograd23_weights_blocked(float* out, const float* source, int32_t inputs,
                                     int32_t outputs) {
  winograd_blocks(out, source, inputs, outputs);
}

void kelp_winograd23_weights_blocked_f16(uint16_t* out, const float* source, int32_t inputs,
                                         int32_t outputs) {
  winograd_blocks(out, source, inputs, outputs);
}
