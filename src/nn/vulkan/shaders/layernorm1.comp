#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, cells;
  int out_w, out_h, out_quads, out_cells;
  float epsilon;
  int items, channels;
} push;
#include "tensors.glsl"
#include "activation.glsl"
layout(constant_id = 3) const int over_channels = 0;
layout(constant_id = 4) const int affine = 0;  // 4: the constants take part
layout(constant_id = 5) const int activation = 0;
layout(constant_id = 6) const int by_column = 0;  // the constants go by column
SOURCE(0, source, ivec2(push.w, push.h))
REALS(1, means, ivec2(1, push.h))
REALS(2, variances, ivec2(1, push.h))
RESULT(3, result, ivec2(push.w, push.h))
VECTOR(4, factors)
VECTOR(5, offsets)
VECTOR(6, slopes)

// Mean and variance of the channels at one place.
vec2 channel_statistics(ivec2 at, int first) {
  float sum = 0, squares = 0;
  for (int c = 0; c < push.channels; ++c) sum += source(ivec3(at, first + c / 4))[c % 4];
  const float mean = sum / float(push.channels);
  for (int c = 0; c < push.channels; ++c) {
    const float d = source(ivec3(at, first + c / 4))[c % 4] - mean;
    squares += d * d;
  }
  return vec2(mean, squares / float(push.channels));
}

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.quads * push.items)))) return;
  const int quad = at.z % push.quads;
  vec4 mean, variance;
  if (over_channels != 0) {
    const vec2 s = channel_statistics(at.xy, at.z - quad);
    mean = s.xxxx;
    variance = s.yyyy;
  } else {
    mean = means(ivec3(0, at.yz));
    variance = variances(ivec3(0, at.yz));
  }
  vec4 v = (source(at) - mean) / sqrt(variance + push.epsilon);
  if (affine == 4) {
    v = by_column != 0 ? v * factors(at.x / 4)[at.x % 4] + offsets(at.x / 4)[at.x % 4]
                       : v * factors(quad) + offsets(quad);
  }
  v = activate(v, activation, activation == 3 ? slopes(quad) : vec4(0));
  result(at, keep_channels(v, quad, push.channels));
}
