// A work group sums up four groups, one after the other.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "groupnorm.glsl"
#include "statistics.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
REAL_RESULT(1, sums, ivec2(1))

void main() {
  const int in_item = (push.groups + 3) / 4, z = int(gl_WorkGroupID.z);
  const ivec2 first = ivec2(gl_LocalInvocationID.xy), step = ivec2(gl_WorkGroupSize.xy);
  const int each = push.quads / push.groups;
  vec4 result = vec4(0);
  for (int lane = 0; lane < 4; ++lane) {
    const int group = z % in_item * 4 + lane;
    const int from = z / in_item * push.quads + group * each;
    vec4 sum = vec4(0);
    for (int q = 0; group < push.groups && z < in_item * push.items && q < each; ++q) {
      for (int y = first.y; y < push.h; y += step.y) {
        for (int x = first.x; x < push.w; x += step.x) {
          vec4 v = source(ivec3(x, y, from + q));
#if defined(IS_QUANTISED)
          v = to_real(v, push.scale_in, push.zero_in);
#endif
          sum += v;
        }
      }
    }
    result[lane] = dot(sum_of_all(sum), vec4(push.share));
  }
  if (gl_LocalInvocationIndex == 0 && z < in_item * push.items) sums(ivec3(0, 0, z), result);
}
