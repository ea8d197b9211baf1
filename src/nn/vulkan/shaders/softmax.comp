// Shares of 1 along an axis. Each invocation sums the axis up again: there are few of them.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int rank, w, h, channels, cells;
  int out_rank, out_w, out_h, quads, out_cells;
#if defined(IS_QUANTISED)
  int zero_in, zero_out;
  float scale_in, scale_out;
#endif
  int items;
} push;
#include "tensors.glsl"
layout(constant_id = 3) const int axis = 1;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.w, push.h))

vec4 value(ivec3 at) {
#if defined(IS_QUANTISED)
  return to_real(source(at), push.scale_in, push.zero_in);
#else
  return source(at);
#endif
}

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.quads * push.items)))) return;
  const int first = at.z / push.quads * push.quads;
  const int count = axis == 1 ? push.quads : axis == 2 ? push.h : push.w;
  vec4 top = vec4(-3.4e38), sum = vec4(0);
  for (int pass = 0; pass < 2; ++pass) {
    for (int i = 0; i < count; ++i) {
      const ivec3 from = axis == 1 ? ivec3(at.xy, first + i)
                         : axis == 2 ? ivec3(at.x, i, at.z) : ivec3(i, at.yz);
      const vec4 v = value(from);
      // Along the channels lanes are summed together, those that exist.
      const bvec4 exists = axis == 1 ? lessThan(ivec4(0, 1, 2, 3) + 4 * i, ivec4(push.channels))
                                     : bvec4(true);
      if (pass == 0) top = max(top, mix(vec4(-3.4e38), v, exists));
      else sum += mix(vec4(0), exp(v - top), exists);
    }
    if (axis != 1) continue;
    if (pass == 0) top = vec4(max(max(top.x, top.y), max(top.z, top.w)));
    else sum = vec4(sum.x + sum.y + sum.z + sum.w);
  }
  vec4 v = exp(value(at) - top) / sum;
#if defined(IS_QUANTISED)
  v = to_code(v, push.scale_out, push.zero_out);
#endif
  result(at, keep_channels(v, at.z % push.quads, push.channels));
}
