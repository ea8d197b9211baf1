// Sums up the columns of a plane, or the one row that is left then.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int rank, w, h, quads, cells;
  int out_rank, out_w, out_h, out_quads, out_cells;
#if defined(IS_QUANTISED)
  int zero_in, zero_out;
  float scale_in, scale_out;
#endif
  int channels, items;
} push;
#include "tensors.glsl"
layout(constant_id = 3) const int is_mean = 0;
layout(constant_id = 4) const int goes_down = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, push.out_quads * push.items)))) return;
  const bool down = goes_down != 0;
  const int count = down ? push.h : push.w;
  vec4 v = is_mean != 0 ? vec4(0) : vec4(-3.4e38);
  for (int i = 0; i < count; ++i) {
    const vec4 value = source(down ? ivec3(at.x, i, at.z) : ivec3(i, 0, at.z));
    v = is_mean != 0 ? v + value : max(v, value);
  }
  if (is_mean != 0) v /= float(count);
#if defined(IS_QUANTISED)
  // The row between keeps the input's scale.
  v = down ? floor(v + 0.5)
           : to_code(to_real(v, push.scale_in, push.zero_in), push.scale_out, push.zero_out);
#endif
  result(at, keep_channels(v, at.z % push.out_quads, push.channels));
}
