// Copies a volume into a larger one and fills the border.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int rank, w, h, depth, quads, cells;
  int out_rank, out_w, out_h, out_depth, out_quads, out_cells;
  int items, left, top, front, channels;
} push;
#include "tensors.glsl"
#include "borders.glsl"
layout(constant_id = 3) const int pad_type = 0;
layout(constant_id = 4) const int value = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  const ivec3 cells = ivec3(push.out_w, push.out_h, push.items * push.quads * push.out_depth);
  if (any(greaterThanEqual(at, cells))) return;
  // Volumes count the kinds of borders in an order of their own.
  const int kind = pad_type == 1 ? 3 : pad_type == 0 ? 0 : pad_type - 1;
  const int plane = at.z / push.out_depth;
  const int d = border_index(at.z % push.out_depth - push.front, push.depth, kind);
  const ivec2 from = border_cell(at.xy - ivec2(push.left, push.top), ivec2(push.w, push.h), kind);
  if (d >= 0 && from.x >= 0) {
    result(at, source(ivec3(from, plane * push.depth + d)));
    return;
  }
#if defined(IS_QUANTISED)
  const vec4 v = vec4(value & int(CODE_MAX));
#else
  const vec4 v = vec4(intBitsToFloat(value));
#endif
  result(at, keep_channels(v, plane % push.quads, push.channels));
}
