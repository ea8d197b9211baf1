#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, planes, depth, channels, has_one_slope;
  int zero_in, zero_out;
  float scale_in, scale_out;
} push;
#include "tensors.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
VECTOR(1, slopes)
RESULT(2, result, ivec2(push.w, push.h))
vec4 compute(vec4 v, int quad) {
  const vec4 slope = push.has_one_slope != 0 ? slopes(0).xxxx : slopes(quad);
  return mix(v * slope, v, greaterThan(v, vec4(0)));
}
#include "channelwise.glsl"
