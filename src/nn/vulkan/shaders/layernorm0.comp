// Mean and variance of each row.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, cells;
  int sum_w, sum_h, sum_quads, sum_cells;
  float epsilon;
  int items;
} push;
#include "tensors.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
REAL_RESULT(1, means, ivec2(1, push.h))
REAL_RESULT(2, variances, ivec2(1, push.h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (at.x > 0 || at.y >= push.h || at.z >= push.quads * push.items) return;
  vec4 sum = vec4(0), squares = vec4(0);
  for (int x = 0; x < push.w; ++x) sum += source(ivec3(x, at.yz));
  const vec4 mean = sum / float(push.w);
  for (int x = 0; x < push.w; ++x) {
    const vec4 d = source(ivec3(x, at.yz)) - mean;
    squares += d * d;
  }
  means(at, mean);
  variances(at, squares / float(push.w));
}
