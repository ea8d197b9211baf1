// Mean and variance of each channel; a work group for each quad.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, cells;
  int out_w, out_h, out_quads, out_cells;
  int items;
  float share, epsilon;
#if defined(IS_QUANTISED)
  int zero_in;
  float scale_in;
#endif
} push;
#include "tensors.glsl"
#include "statistics.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
REAL_RESULT(1, means, ivec2(1))
REAL_RESULT(2, variances, ivec2(1))

vec4 value(int x, int y, int z) {
#if defined(IS_QUANTISED)
  return to_real(source(ivec3(x, y, z)), push.scale_in, push.zero_in);
#else
  return source(ivec3(x, y, z));
#endif
}

void main() {
  const int plane = int(gl_WorkGroupID.z);
  const ivec2 first = ivec2(gl_LocalInvocationID.xy), step = ivec2(gl_WorkGroupSize.xy);
  const bool exists = plane < push.quads * push.items;
  vec4 sum = vec4(0), squares = vec4(0);
  for (int y = first.y; exists && y < push.h; y += step.y) {
    for (int x = first.x; x < push.w; x += step.x) sum += value(x, y, plane);
  }
  const vec4 mean = sum_of_all(sum) * push.share;
  for (int y = first.y; exists && y < push.h; y += step.y) {
    for (int x = first.x; x < push.w; x += step.x) {
      const vec4 d = value(x, y, plane) - mean;
      squares += d * d;
    }
  }
  const vec4 variance = sum_of_all(squares) * push.share;
  if (!exists || gl_LocalInvocationIndex != 0) return;
  means(ivec3(0, 0, plane), mean);
  variances(ivec3(0, 0, plane), variance);
}
