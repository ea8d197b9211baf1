// A tensor becomes the caller's data in staging memory. Each invocation makes whole words:
// bytes that several wrote would get lost.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int row, plane, w, h, depth, channels;
#if defined(IS_QUANTISED)
  int dtype, layout_code, items;
#else
  int items, dtype, layout_code;
#endif
  int tensor_layout, zero_point;
  float scale;
} push;
#include "tensors.glsl"
#include "staging.glsl"
SOURCE(0, source, ivec2(push.w, push.h))
STAGING(1, result)

float channel(int c, int d, int item, int x, int y) {
  const int groups = (push.channels + 3) / 4;
  return source(ivec3(x, y, (item * groups + c / 4) * push.depth + d))[c % 4];
}

// The element at column x of a row of a plane, as the caller counts them.
float element(int x, int y, int plane, int item) {
  if (push.layout_code == 4) {
    const int i = (plane * push.h + y) * push.w + x, cell = i / push.channels;
    const int rest = cell % (push.h * push.w);
    return channel(i % push.channels, cell / (push.h * push.w), item, rest % push.w, rest / push.w);
  }
  if (!is_picture(push.layout_code)) {
    return channel(plane / push.depth, plane % push.depth, item, x, y);
  }
  if (y < push.h) return channel(0, 0, item, x, y);
  if (push.layout_code == 24) {
    // Two planes whose rows are half as long as the tensor's.
    const int half_w = push.w / 2, i = (y - push.h) * push.w + x, row = i / max(half_w, 1);
    return push.channels > 1 && row < push.h ? channel(1, 0, item, i % max(half_w, 1), row) : 0;
  }
  const bool swaps = push.layout_code != push.tensor_layout;
  return push.channels > 1 ? channel(1, 0, item, swaps ? min(x ^ 1, push.w - 1) : x, y - push.h) : 0;
}

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  const int groups = (push.channels + 3) / 4;
  const ivec3 cells = ivec3(push.w, push.h, groups * push.depth * push.items);
  if (any(greaterThanEqual(at, cells))) return;
  const bool picture = is_picture(push.layout_code);
  const int rows = picture ? push.h * 3 / 2 : push.h;
  const int planes = picture ? 1 : push.channels * push.depth;
  const int item_planes = push.w % 4 == 0 ? (planes + 3) / 4 * 4 : planes;
  const int in_word = per_word(push.dtype);
  // Rounded up there may be more than staging has room for.
  const int words = min(push.row / in_word * rows * item_planes * push.items, result.length());
  for (int i = cell_index(at, cells.xy); i < words; i += cells.x * cells.y * cells.z) {
    const int first = i * in_word, x = first % push.row, y = first / push.row % rows;
    const int plane = first / push.row / rows % item_planes;
    const int item = first / push.row / rows / item_planes;
    uint word = 0;
    for (int k = 0; k < in_word && x + k < push.w && plane < planes; ++k) {
      word |= to_word(element(x + k, y, plane, item), k, push.dtype, push.scale, push.zero_point);
    }
    result[i] = word;
  }
}
