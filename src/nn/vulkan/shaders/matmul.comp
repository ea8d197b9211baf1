// Products of the matrices that each channel holds. Operands of one item or channel serve all.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, inner;
  int items, channels, a_channels, a_items, b_channels, b_items;
  int zero_a, zero_out;
  float scale_a, scale_out;
  int zero_b;
  float scale_b;
} push;
#include "tensors.glsl"
#include "activation.glsl"
layout(constant_id = 3) const int activation = 0;
SOURCE(0, first, ivec2(push.inner, push.h))
SOURCE(1, second, ivec2(push.w, push.inner))
RESULT(2, result, ivec2(push.w, push.h))
VECTOR(3, slopes)

int first_plane(int own_channels, int own_items, int quad, int item) {
  return (own_items == 1 ? 0 : item) * ((own_channels + 3) / 4) + (own_channels == 1 ? 0 : quad);
}
vec4 spread(vec4 v, int own_channels) { return own_channels == 1 ? v.xxxx : v; }

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.quads * push.items)))) return;
  const int quad = at.z % push.quads, item = at.z / push.quads;
  const int a_plane = first_plane(push.a_channels, push.a_items, quad, item);
  const int b_plane = first_plane(push.b_channels, push.b_items, quad, item);
  vec4 sum = vec4(0);
  for (int i = 0; i < push.inner; ++i) {
    vec4 a = spread(first(ivec3(i, at.y, a_plane)), push.a_channels);
    vec4 b = spread(second(ivec3(at.x, i, b_plane)), push.b_channels);
#if defined(IS_QUANTISED)
    a = to_real(a, push.scale_a, push.zero_a);
    b = to_real(b, push.scale_b, push.zero_b);
#endif
    sum += a * b;
  }
  sum = activate(sum, activation, activation == 3 ? slopes(quad) : vec4(0));
#if defined(IS_QUANTISED)
  sum = to_code(sum, push.scale_out, push.zero_out);
#endif
  result(at, keep_channels(sum, quad, push.channels));
}
