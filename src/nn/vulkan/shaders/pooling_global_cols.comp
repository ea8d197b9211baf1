// Sums up the row that is left of a plane.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "pooling_global.glsl"
REALS(0, row, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, push.out_quads * push.items)))) return;
  vec4 v = nothing();
  for (int x = 0; x < push.w; ++x) v = taken_in(v, row(ivec3(x, 0, at.z)));
  v = whole(v, push.w);
#if defined(IS_QUANTISED)
  v = to_code(to_real(v, push.scale_in, push.zero_in), push.scale_out, push.zero_out);
#endif
  result(at, keep_channels(v, at.z % push.out_quads, push.channels));
}
