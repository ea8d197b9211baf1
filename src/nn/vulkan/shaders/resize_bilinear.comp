#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, depth, channels, cells;
  int out_w, out_h, out_depth, out_channels, out_cells;
  float ratio_w, ratio_h, ratio_d;
#if defined(IS_QUANTISED)
  int zero_in, zero_out;
  float scale_in, scale_out;
#endif
  int items;
} push;
#include "tensors.glsl"
layout(constant_id = 3) const int half_pixel = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  const int planes = (push.channels + 3) / 4 * push.items;
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, planes * push.out_depth)))) return;
  const vec3 ratio = vec3(push.ratio_w, push.ratio_h, push.ratio_d);
  const vec3 place = vec3(at.xy, at.z % push.out_depth);
  const vec3 from = half_pixel != 0 ? (place + 0.5) * ratio - 0.5 : place * ratio;
  const ivec3 last = ivec3(push.w, push.h, push.depth) - 1;
  const ivec3 a = clamp(ivec3(floor(from)), ivec3(0), last);
  const ivec3 b = clamp(ivec3(floor(from)) + 1, ivec3(0), last);
  const vec3 f = from - floor(from);
  const int first = at.z / push.out_depth * push.depth;
  vec4 v = vec4(0);
  for (int i = 0; i < (push.depth > 1 ? 2 : 1); ++i) {
    const int z = first + (i == 0 ? a.z : b.z);
    const vec4 top = mix(source(ivec3(a.xy, z)), source(ivec3(b.x, a.y, z)), f.x);
    const vec4 bottom = mix(source(ivec3(a.x, b.y, z)), source(ivec3(b.xy, z)), f.x);
    v += mix(top, bottom, f.y) * (push.depth > 1 ? (i == 0 ? 1 - f.z : f.z) : 1);
  }
#if defined(IS_QUANTISED)
  v = to_code(to_real(v, push.scale_in, push.zero_in), push.scale_out, push.zero_out);
#endif
  result(at, v);
}
