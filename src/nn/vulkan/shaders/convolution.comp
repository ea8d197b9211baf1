// Dense convolution: an invocation makes one quad of channels in neighbouring columns.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int rank, w, h, groups, cells;
  int out_rank, out_w, out_h, out_groups, out_cells;
  int items;
  int window[6], left, top;
} push;
#include "tensors.glsl"
#include "activation.glsl"
#include "window.glsl"
layout(constant_id = 10) const int activation = 0;
layout(constant_id = 12) const int columns = 4;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))
WEIGHTS(2, weights, ivec2(4 * push.groups, push.out_groups))
VECTOR(3, bias)
VECTOR(4, slopes)

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID) * ivec3(columns, 1, 1);
  const int planes = push.out_groups * push.items;
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, planes)))) return;
  const int quad = at.z % push.out_groups, first = at.z / push.out_groups * push.groups;
  vec4 sums[8];
  for (int i = 0; i < columns; ++i) sums[i] = has_bias != 0 ? bias(quad) : vec4(0);
  for (int ky = 0; ky < kernel_h; ++ky) {
    const int y = at.y * stride_h + ky * dilation_h - pads.y;
    if (y < 0 || y >= push.h) continue;
    for (int kx = 0; kx < kernel_w; ++kx) {
      const int cell = ky * kernel_w + kx, left = at.x * stride_w + kx * dilation_w - pads.x;
      for (int q = 0; q < push.groups; ++q) {
        const mat4 factors =
            mat4(weights(ivec3(4 * q, quad, cell)), weights(ivec3(4 * q + 1, quad, cell)),
                 weights(ivec3(4 * q + 2, quad, cell)), weights(ivec3(4 * q + 3, quad, cell)));
        for (int i = 0; i < columns; ++i) {
          const int x = left + i * stride_w;
          if (x >= 0 && x < push.w) sums[i] += factors * source(ivec3(x, y, first + q));
        }
      }
    }
  }
  const vec4 slope = activation == 3 ? slopes(quad) : vec4(0);
  for (int i = 0; i < columns && at.x + i < push.out_w; ++i) {
    result(at + ivec3(i, 0, 0), activate(sums[i], activation, slope));
  }
}
