// Copies a tensor into a larger one and fills the border.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
#if defined(IS_QUANTISED)
  int w, h, quads, cells;
  int out_w, out_h, out_quads, out_cells;
  int items, left, top, type, value;
#else
  int rank, w, h, quads, cells;
  int out_rank, out_w, out_h, out_quads, out_cells;
  int items, left, top;
  int channels;
#endif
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
  const ivec2 inside = at.xy - ivec2(push.left, push.top), extent = ivec2(push.w, push.h);
#if defined(IS_QUANTISED)
  // The planes of the other items are this invocation's, too.
  const ivec2 from = border_cell(inside, extent, push.type);
  for (int z = at.z; at.z < push.quads && z < push.quads * push.items; z += push.quads) {
    result(ivec3(at.xy, z), from.x < 0 ? vec4(push.value) : source(ivec3(from, z)));
  }
#else
  const ivec2 from = border_cell(inside, extent, pad_type);
  const vec4 v = from.x < 0 ? vec4(value) : source(ivec3(from, at.z));
  result(at, keep_channels(v, at.z % push.quads, push.channels));
#endif
}
