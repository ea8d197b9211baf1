// Functions of single values.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, groups, planes;
  float most;
} push;
#include "tensors.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.w, push.h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.planes)))) return;
  result(at, clamp(source(at), 0.0, push.most));
}
