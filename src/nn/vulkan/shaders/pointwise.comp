// Functions of single values. Operators push different words, so two spec ints say where
// the extents stand and where the common rest begins.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words { int word[32]; } push;
layout(constant_id = 3) const int function = 0;
layout(constant_id = 4) const int extent_at = 0;
layout(constant_id = 5) const int rest_at = 0;
#include "tensors.glsl"
const int function_clamp = 7, function_sigmoid = 8, function_tanh = 9, function_hardswish = 10,
          function_elu = 11;

#define EXTENT ivec2(push.word[extent_at], push.word[extent_at + 1])
SOURCE(0, source, EXTENT)
RESULT(1, result, EXTENT)

vec4 compute(vec4 x, float argument) {
  switch (function) {
    case 0: return exp(x);
    case 1: return log(x);
    case 2: return -x;
    case 3: return sqrt(x);
    case 4: return abs(x);
    case 5: return power(x, argument);
    case 6: return 1.0 / x;
    case function_clamp: return clamp(x, 0.0, argument);
    case function_sigmoid: return 1.0 / (1.0 + exp(-x));
    case function_tanh: return tanh(clamp(x, -15.0, 15.0));  // further out drivers overflow
    case function_hardswish: return x * clamp(x + 3.0, 0.0, 6.0) / 6.0;
    default: return mix(argument * (exp(min(x, 0.0)) - 1.0), x, greaterThanEqual(x, vec4(0)));
  }
}

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  const int planes = push.word[rest_at], depth = push.word[rest_at + 1];
  const int channels = push.word[rest_at + 2];
  if (any(greaterThanEqual(at, ivec3(EXTENT, planes)))) return;
  vec4 v = source(at);
#if defined(IS_QUANTISED)
  v = to_real(v, intBitsToFloat(push.word[rest_at + 6]), push.word[rest_at + 4]);
#endif
  v = compute(v, intBitsToFloat(push.word[rest_at + 3]));
#if defined(IS_QUANTISED)
  v = to_code(v, intBitsToFloat(push.word[rest_at + 7]), push.word[rest_at + 5]);
#endif
  result(at, keep_channels(v, at.z / depth % ((channels + 3) / 4), channels));
}
