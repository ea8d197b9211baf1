// Sums up the columns of a plane.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "pooling_global.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
REAL_RESULT(1, row, ivec2(push.out_w, push.out_h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.out_w, 1, push.out_quads * push.items)))) return;
  vec4 v = nothing();
  for (int y = 0; y < push.h; ++y) v = taken_in(v, source(ivec3(at.x, y, at.z)));
  row(at, whole(v, push.h));
}
