// Convolution of volumes, dense or grouped; an invocation makes one quad of channels.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int rank, w, h, depth, quads, cells;
  int out_rank, out_w, out_h, out_depth, out_quads, out_cells;
  int items;
  int kernel_w, kernel_h, kernel_d, dilation_w, dilation_h, dilation_d;
  int stride_w, stride_h, stride_d, left, top, front;
  int has_bias, activation;
} push;
#include "tensors.glsl"
#include "activation.glsl"
layout(constant_id = 3) const int zero_in = 0;
layout(constant_id = 4) const int zero_weight = 0;
layout(constant_id = 5) const int zero_out = 0;
layout(constant_id = 6) const float scale_sum = 1;
layout(constant_id = 7) const float scale_out = 1;
layout(constant_id = 8) const int channels = 1;
layout(constant_id = 9) const int out_channels = 1;
layout(constant_id = 10) const int groups = 1;
layout(constant_id = 11) const int has_border = 0;  // the input came with its border
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))
// The bias holds what the input's zero point adds.
int zero_source = push.has_bias != 0 ? 0 : zero_in;
#include "products.glsl"
VECTOR(4, slopes)

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  const ivec3 cells = ivec3(push.out_w, push.out_h, push.items * push.out_quads * push.out_depth);
  if (any(greaterThanEqual(at, cells))) return;
  const int quad = at.z / push.out_depth % push.out_quads;
  const int item = at.z / push.out_depth / push.out_quads;
  const ivec3 pads = has_border != 0 ? ivec3(0) : ivec3(push.left, push.top, push.front);
  const ivec3 strides = ivec3(push.stride_w, push.stride_h, push.stride_d);
  const ivec3 first = ivec3(at.xy, at.z % push.out_depth) * strides - pads;
  SUM sum = push.has_bias != 0 ? bias(quad) : SUM(0);
  int cell = 0;
  for (int kd = 0; kd < push.kernel_d; ++kd) {
    for (int kh = 0; kh < push.kernel_h; ++kh) {
      for (int kw = 0; kw < push.kernel_w; ++kw, ++cell) {
        const ivec3 from =
            first + ivec3(kw * push.dilation_w, kh * push.dilation_h, kd * push.dilation_d);
        if (any(lessThan(from, ivec3(0))) ||
            any(greaterThanEqual(from, ivec3(push.w, push.h, push.depth)))) {
          continue;
        }
        sum += products(from.xy, item * push.quads * push.depth + from.z, push.depth, quad,
                        cell);
      }
    }
  }
  vec4 v = vec4(sum);
#if defined(IS_QUANTISED)
  v *= scale_sum;
#endif
  v = activate(v, push.activation, push.activation == 3 ? slopes(quad) : vec4(0));
#if defined(IS_QUANTISED)
  v = to_code(v, scale_out, zero_out);
#endif
  result(at, v);
}
