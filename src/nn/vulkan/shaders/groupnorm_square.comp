#version 450
#extension GL_GOOGLE_include_directive : require
#include "groupnorm.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
REALS(1, means, ivec2(1))
REAL_RESULT(2, squares, ivec2(push.w, push.h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.quads * push.items)))) return;
  const int group = group_of(at.z % push.quads);
  vec4 v = source(at);
#if defined(IS_QUANTISED)
  v = to_real(v, push.scale_in, push.zero_in);
#endif
  v -= means(group_cell(group, at.z / push.quads))[group % 4];
  squares(at, v * v);
}
