// Orders in which shaders read what the host has in plain planes: channels in blocks of
// four. Strides and indexes count elements.
#pragma once

#include <cstdint>

#include "nn/core/half.h"

// Weights of `outputs` x `inputs` channels with `cells` values each, output channels
// outermost.
struct kelp_weight_extents {
  int32_t inputs, outputs, cells;
};

// Stores a value in the element type of the result.
template <typename T>
void kelp_store(T* out, T value) {
  *out = value;
}
inline void kelp_store(uint16_t* out, float value) { *out = kelp_f32_to_f16(value); }

// Visits every weight in the source's order: place(o, i, s) is where it goes.
template <typename To, typename From, typename Place>
void kelp_place_weights(To* out, const From* source, const kelp_weight_extents& e, Place&& place) {
  for (int32_t o = 0; o < e.outputs; ++o) {
    for (int32_t i = 0; i < e.inputs; ++i) {
      for (int32_t s = 0; s < e.cells; ++s) kelp_store(out + place(o, i, s), *source++);
    }
  }
}

// Blocks of 4 x 4 channels, output channels innermost, cells outermost. Places of channels
// that don't exist are left alone.
template <typename To, typename From>
void kelp_pack_weights_s_o4i4(To* out, const From* source, kelp_weight_extents e) {
  const int32_t inputs = (e.inputs + 3) / 4, outputs = (e.outputs + 3) / 4;
  kelp_place_weights(out, source, e, [&](int32_t o, int32_t i, int32_t s) {
    return ((s * outputs + o / 4) * inputs + i / 4) * 16 + i % 4 * 4 + o % 4;
  });
}

// Blocks of four output channels, for kernels that read one input channel at a time:
// those of grouped convolutions. `inputs` are those of one group.
template <typename To, typename From>
void kelp_pack_weights_o4(To* out, const From* source, kelp_weight_extents e) {
  const int32_t quads = (e.outputs + 3) / 4;
  kelp_place_weights(out, source, e, [&](int32_t o, int32_t i, int32_t s) {
    return 4 * e.inputs * (o / 4 + quads * s) + 4 * i + o % 4;
  });
}

// Nothing where count is below 1.
void kelp_f32_to_f16_array(uint16_t* out, const float* source, int32_t count);

// k planes of w x h values to planes of quads, and back.
struct kelp_plane_copy {
  uint32_t w, h, k;
  uint32_t out_row, out_plane, source_row, source_plane;
};
void kelp_pack_channels4(uint32_t* out, const uint32_t* source, const kelp_plane_copy& c);
void kelp_unpack_channels4(uint32_t* out, const uint32_t* source, const kelp_plane_copy& c);

// ---- For tools and tests that prepare or inspect what shaders read. No network calls any of it.

void kelp_pack_weights_s_o4i4_f16(uint16_t* out, const float* source, kelp_weight_extents e);
void kelp_pack_weights_o4_f16(uint16_t* out, const float* source, kelp_weight_extents e);

// Blocks of 4 x 4 channels with the cells inside, innermost the output channels.
void kelp_pack_weights_o4i4_s(float* out, const float* source, kelp_weight_extents e);
// Here the input channels are innermost.
void kelp_pack_weights_o4i4_s_f16(uint16_t* out, const float* source, kelp_weight_extents e);

void kelp_f16_to_f32_array(float* out, const uint16_t* source, int32_t count);
void kelp_pack_channels4_f16(uint16_t* out, const float* source, const kelp_plane_copy& c);
void kelp_unpack_channels4_f16(float* out, const uint16_t* source, const kelp_plane_copy& c);
void kelp_copy_strided_3d(uint32_t* out, const uint32_t* source, const kelp_plane_copy& c);

// Weights of 3 x 3 kernels for computing 2 x 2 results at once: 16 values each. Plain:
// a plane for each value, of outputs x inputs, input channels rounded up to quads.
// Blocked: 16 values in each whole block of 4 x 4 channels.
void kelp_winograd23_weights(float* out, const float* source, int32_t inputs, int32_t outputs);
void kelp_winograd23_weights_f16(uint16_t* out, const float* source, int32_t inputs,
                                 int32_t outputs);
void kelp_winograd23_weights_blocked(float* out, const float* source, int32_t inputs,
                                     int32_t outputs);
void kelp_winograd23_weights_blocked_f16(uint16_t* out, const float* source, int32_t inputs,
                                         int32_t outputs);
