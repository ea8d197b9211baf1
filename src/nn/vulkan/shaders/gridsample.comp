// Reads the input where a grid says, from -1 to 1 with x first.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads;
  int out_w, out_h, out_quads;
  int planes, channels;
  int zero_in, zero_out;
  float scale_in, scale_out;
} push;
#include "tensors.glsl"
layout(constant_id = 3) const int outside = 0;  // 0 zeros, 1 border, 2 reflection
layout(constant_id = 4) const int aligns_corners = 0;
layout(constant_id = 5) const int nearest = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))
STAGING(2, grid)

float reflected(float x, int extent) {
  const float low = aligns_corners != 0 ? 0.0 : -0.5;
  const float span = aligns_corners != 0 ? float(extent - 1) : float(extent);
  if (span <= 0) return 0;
  const float around = mod(abs(x - low), 2 * span);
  return low + (around > span ? 2 * span - around : around);
}

vec4 cell(ivec2 at, int plane) {
  const ivec2 extent = ivec2(push.w, push.h);
  if (outside == 0 && (any(lessThan(at, ivec2(0))) || any(greaterThanEqual(at, extent)))) {
#if defined(IS_QUANTISED)
    return vec4(push.zero_in);
#else
    return vec4(0);
#endif
  }
  return source(ivec3(clamp(at, ivec2(0), extent - 1), plane));
}

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, push.planes)))) return;
  const int i = 2 * (at.y * push.out_w + at.x);
  const vec2 place = vec2(uintBitsToFloat(grid[i]), uintBitsToFloat(grid[i + 1]));
  const vec2 extent = vec2(push.w, push.h);
  vec2 from = aligns_corners != 0 ? (place + 1) / 2 * (extent - 1) : ((place + 1) * extent - 1) / 2;
  if (outside == 1) from = clamp(from, vec2(0), extent - 1);
  if (outside == 2) from = vec2(reflected(from.x, push.w), reflected(from.y, push.h));
  from = clamp(from, vec2(-2), extent + 1);  // far away is as good as beside
  const ivec2 a = ivec2(floor(from));
  const vec2 f = from - floor(from);
  vec4 v = nearest != 0 ? cell(ivec2(roundEven(from)), at.z)
                        : mix(mix(cell(a, at.z), cell(a + ivec2(1, 0), at.z), f.x),
                              mix(cell(a + ivec2(0, 1), at.z), cell(a + 1, at.z), f.x), f.y);
#if defined(IS_QUANTISED)
  v = to_code(to_real(v, push.scale_in, push.zero_in), push.scale_out, push.zero_out);
#endif
  result(at, keep_channels(v, at.z % push.quads, push.channels));
}
