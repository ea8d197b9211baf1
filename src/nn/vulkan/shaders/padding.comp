// Copies a tensor into a larger one and fills the border.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int rank, w, h, quads, cells;
  int out_rank, out_w, out_h, out_quads, out_cells;
  int items, left, top;
  int channels;
} push;
#include "tensors.glsl"
#include "borders.glsl"
layout(constant_id = 3) const int pad_type = 0;
layout(constant_id = 4) const float value = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, push.quads * push.items)))) return;
  const ivec2 from = border_cell(at.xy - ivec2(push.left, push.top), ivec2(push.w, push.h), pad_type);
  const vec4 v = from.x < 0 ? vec4(value) : source(ivec3(from, at.z));
  result(at, keep_channels(v, at.z % push.quads, push.channels));
}
