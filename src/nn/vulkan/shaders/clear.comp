// Zeros in a rectangle of an image, so that what an earlier tensor left there isn't read.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words { int x, y, w, h, planes, reserved; } push;
#include "tensors.glsl"
RESULT(1, result, ivec2(0))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.planes)))) return;
  result(at + ivec3(push.x, push.y, 0), vec4(0));
}
