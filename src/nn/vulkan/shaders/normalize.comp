// Channels by means and scales that come as words: (x - mean) * scale, or x * scale + mean.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, items;
  float means[4], scales[4];
  int channels, depth;
  int zero_in, zero_out;
  float scale_in, scale_out;
} push;
#include "tensors.glsl"
layout(constant_id = 3) const int undoes = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.w, push.h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.items * push.depth)))) return;
  const vec4 means = vec4(push.means[0], push.means[1], push.means[2], push.means[3]);
  const vec4 scales = vec4(push.scales[0], push.scales[1], push.scales[2], push.scales[3]);
  vec4 v = source(at);
#if defined(IS_QUANTISED)
  v = to_real(v, push.scale_in, push.zero_in);
#endif
  v = undoes != 0 ? v * scales + means : (v - means) * scales;
#if defined(IS_QUANTISED)
  v = to_code(v, push.scale_out, push.zero_out);
#endif
  result(at, keep_channels(v, 0, push.channels));
}
