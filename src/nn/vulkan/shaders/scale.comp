// Codes are scaled as they are: their factors and offsets were made for that.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
#if defined(IS_QUANTISED)
  int w, h, quads;
  int zero_in, zero_out;
  float scale_in, scale_out;
#else
  int w, h, quads, cells;
  int out_w, out_h, out_quads, out_cells;
#endif
  int planes, depth, channels;
  float unit;
} push;
#include "tensors.glsl"
#include "activation.glsl"
layout(constant_id = 3) const int activation = 0;
layout(constant_id = 4) const int has_offset = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.w, push.h))
VECTOR(2, factors)
VECTOR(3, offsets)
VECTOR(4, slopes)

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.planes)))) return;
  const int quad = at.z / push.depth % push.quads;
  vec4 v = source(at) * factors(quad) * push.unit;
  if (has_offset != 0) v += offsets(quad);
#if defined(IS_QUANTISED)
  v = floor(v + 0.5);
#else
  v = activate(v, activation, activation == 3 ? slopes(quad) : vec4(0));
#endif
  result(at, keep_channels(v, quad, push.channels));
}
