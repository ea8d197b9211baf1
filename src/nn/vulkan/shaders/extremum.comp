// The place of the largest or smallest value along the channels or the columns, the first
// of equal ones.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int axis, w, h, quads, out_w, out_h, out_quads;
  int channels, out_channels, items;
  int zero_in, zero_out;
  float scale_in, scale_out;
} push;
#include "tensors.glsl"
layout(constant_id = 3) const int is_minimum = 0;
#if defined(TYPE_i32)
REALS(0, source, ivec2(push.w, push.h))
#else
SOURCE(0, source, ivec2(push.w, push.h))
#endif
RESULT(1, result, ivec2(push.out_w, push.out_h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, push.out_quads * push.items)))) return;
  const int first = at.z / push.out_quads * push.quads, quad = at.z % push.out_quads;
  const int count = push.axis == 1 ? push.channels : push.w;
  vec4 places = vec4(0);
  for (int lane = 0; lane < 4 && 4 * quad + lane < push.out_channels; ++lane) {
    float best = 0;
    for (int i = 0; i < count; ++i) {
      const int c = push.axis == 1 ? i : 4 * quad + lane;
      const int x = push.axis == 1 ? at.x : i;
      const float value = source(ivec3(x, at.y, first + c / 4))[c % 4];
      if (i == 0 || (is_minimum != 0 ? value < best : value > best)) {
        best = value;
        places[lane] = float(i);
      }
    }
  }
#if defined(IS_QUANTISED)
  places = to_code(places, push.scale_out, push.zero_out);
#endif
  result(at, keep_channels(places, quad, push.out_channels));
}
