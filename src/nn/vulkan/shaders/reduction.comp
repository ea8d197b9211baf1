// Sums up every axis that the result doesn't have.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads;
#if defined(IS_QUANTISED)
  int zero_in, zero_out;
  float scale_in, scale_out;
#endif
  int from[5], to[5];  // N, C, D, H, W
} push;
#include "tensors.glsl"
layout(constant_id = 3) const int method = 0;  // 0 mean, 1 sum, 5 maximum, 6 minimum, 7 product
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.to[4], push.to[3]))

int steps(int axis) { return push.from[axis] / push.to[axis]; }

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  const int quads = (push.to[1] + 3) / 4, depth = push.to[2];
  if (any(greaterThanEqual(at, ivec3(push.to[4], push.to[3], push.to[0] * quads * depth)))) return;
  vec4 v = vec4(0);
  for (int lane = 0; lane < 4; ++lane) {
    const int first_c = at.z / depth % quads * 4 + lane;
    if (first_c >= push.to[1]) break;
    float sum = method == 5 ? -3.4e38 : method == 6 ? 3.4e38 : method == 7 ? 1 : 0;
    const int count = steps(0) * steps(1) * steps(2) * steps(3) * steps(4);
    for (int i = 0; i < count; ++i) {
      const int x = at.x + i % steps(4), y = at.y + i / steps(4) % steps(3);
      const int rest = i / steps(4) / steps(3);
      const int c = first_c + rest % steps(1), d = at.z % depth + rest / steps(1) % steps(2);
      const int n = at.z / depth / quads + rest / steps(1) / steps(2);
      const int plane = (n * ((push.from[1] + 3) / 4) + c / 4) * push.from[2] + d;
      float value = source(ivec3(x, y, plane))[c % 4];
#if defined(IS_QUANTISED)
      value = to_real(vec4(value), push.scale_in, push.zero_in).x;
#endif
      sum = method == 5 ? max(sum, value) : method == 6 ? min(sum, value)
            : method == 7 ? sum * value : sum + value;
    }
    v[lane] = method == 0 ? sum / float(count) : sum;
  }
#if defined(IS_QUANTISED)
  v = to_code(v, push.scale_out, push.zero_out);
#endif
  result(at, v);
}
