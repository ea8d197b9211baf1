// Combines two tensors element by element; extents of 1 and fewer channels are repeated.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int rank;
  int a_w, a_h, a_planes, a_cells;
  int b_w, b_h, b_planes, b_cells;
  int w, h, planes, cells;
  int reserved[2];
#if defined(IS_QUANTISED)
  int zero_a, zero_b, zero_out;
  float scale_a, scale_b, scale_out;
#endif
  int a_channels, b_channels, channels, a_items, b_items, depth;
} push;
#include "tensors.glsl"
#include "activation.glsl"
layout(constant_id = 3) const int operation = 1;
layout(constant_id = 4) const int activation = 0;
SOURCE(0, first, ivec2(push.a_w, push.a_h))
SOURCE(1, second, ivec2(push.b_w, push.b_h))
RESULT(2, result, ivec2(push.w, push.h))
VECTOR(3, slopes)

// The quad that an operand gives to a place of the result.
#define OPERAND(name, extent, own_channels, own_items)                                       \
  vec4 name##_at(ivec2 at, int quad, int d, int item) {                                      \
    const ivec2 from = ivec2(extent.x == 1 ? 0 : at.x, extent.y == 1 ? 0 : at.y);            \
    const int base = (own_items == 1 ? 0 : item) * ((own_channels + 3) / 4);                 \
    if (own_channels == push.channels) return name(ivec3(from, (base + quad) * push.depth + d)); \
    const int repeats = push.channels / own_channels;                                        \
    vec4 v = vec4(0);                                                                        \
    for (int lane = 0; lane < 4 && 4 * quad + lane < push.channels; ++lane) {                \
      const int c = (4 * quad + lane) / repeats;                                             \
      v[lane] = name(ivec3(from, (base + c / 4) * push.depth + d))[c % 4];                   \
    }                                                                                        \
    return v;                                                                                \
  }
OPERAND(first, ivec2(push.a_w, push.a_h), push.a_channels, push.a_items)
OPERAND(second, ivec2(push.b_w, push.b_h), push.b_channels, push.b_items)

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.planes * push.depth)))) return;
  const int groups = (push.channels + 3) / 4;
  const int d = at.z % push.depth, quad = at.z / push.depth % groups;
  const int item = at.z / push.depth / groups;
  vec4 a = first_at(at.xy, quad, d, item), b = second_at(at.xy, quad, d, item);
#if defined(IS_QUANTISED)
  a = to_real(a, push.scale_a, push.zero_a);
  b = to_real(b, push.scale_b, push.zero_b);
#endif
  vec4 v = operation == 1 ? a + b : operation == 2 ? max(a, b) : operation == 6 ? a / b : a * b;
  v = activate(v, activation, activation == 3 ? slopes(quad) : vec4(0));
#if defined(IS_QUANTISED)
  v = to_code(v, push.scale_out, push.zero_out);
#endif
  result(at, keep_channels(v, quad, push.channels));
}
