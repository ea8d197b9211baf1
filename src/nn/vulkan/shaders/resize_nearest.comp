#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, cells;
  int out_w, out_h, out_quads, out_cells;
  int mode;
  float ratio_w, ratio_h;
  int planes;
} push;
#include "tensors.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, push.planes)))) return;
  const vec2 place = vec2(at.xy) * vec2(push.ratio_w, push.ratio_h);
  const ivec2 from = ivec2(push.mode == 0 ? place : place + 0.5);
  result(at, source(ivec3(min(from, ivec2(push.w, push.h) - 1), at.z)));
}
