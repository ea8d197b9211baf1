#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, planes, depth, channels;
  int zero_in, zero_out;
  float scale_in, scale_out;
} push;
#include "tensors.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
VECTOR(1, lower)
VECTOR(2, upper)
RESULT(3, result, ivec2(push.w, push.h))
vec4 compute(vec4 v, int quad) { return max(min(v, upper(quad)), lower(quad)); }
#include "channelwise.glsl"
