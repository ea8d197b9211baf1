#version 450
#extension GL_GOOGLE_include_directive : require
#include "groupnorm.glsl"
#include "activation.glsl"
layout(constant_id = 3) const int activation = 0;
layout(constant_id = 4) const int affine = 0;  // 4: the constants take part
SOURCE(0, source, ivec2(push.w, push.h))
REALS(1, means, ivec2(1))
REALS(2, variances, ivec2(1))
VECTOR(3, factors)
VECTOR(4, offsets)
RESULT(5, result, ivec2(push.w, push.h))
VECTOR(6, slopes)

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.quads * push.items)))) return;
  const int quad = at.z % push.quads, group = group_of(quad);
  const ivec3 cell = group_cell(group, at.z / push.quads);
  vec4 v = source(at);
#if defined(IS_QUANTISED)
  v = to_real(v, push.scale_in, push.zero_in);
#endif
  v = (v - means(cell)[group % 4]) / sqrt(variances(cell)[group % 4] + push.epsilon);
  if (affine == 4) v = v * factors(quad) + offsets(quad);
  v = activate(v, activation, activation == 3 ? slopes(quad) : vec4(0));
#if defined(IS_QUANTISED)
  v = to_code(v, push.scale_out, push.zero_out);
#endif
  result(at, v);
}
