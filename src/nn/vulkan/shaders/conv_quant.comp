// Convolution of codes, dense or grouped, with exact sums. The bias holds what the input's
// zero point adds; without bias it is subtracted here.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words {
  int w, h, quads, cells;
  int out_w, out_h, out_quads, out_cells;
  int items;
  int kernel_w, kernel_h, dilation_w, dilation_h, stride_w, stride_h, left, top;
  int has_bias, activation;
  int zero_in, zero_weight, zero_bias, zero_out;
  float scale_in, scale_weight, scale_bias, scale_out;
  int channels, out_channels, groups;
} push;
#include "tensors.glsl"
#include "activation.glsl"
layout(constant_id = 4) const int kernel_w = 1;
layout(constant_id = 5) const int kernel_h = 1;
layout(constant_id = 6) const int columns = 1;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))
CODE_WEIGHTS(2, weights, ivec2(push.quads, push.out_quads))
GROUPED_CODE_WEIGHTS(weights, ivec2(push.channels / push.groups, push.out_quads))
CODE_VECTOR(3, bias)
VECTOR(4, slopes)

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID) * ivec3(columns, 1, 1);
  if (any(greaterThanEqual(at, ivec3(push.out_w, push.out_h, push.out_quads)))) return;
  const int zero = push.has_bias != 0 ? 0 : push.zero_in;
  const bool is_grouped = push.groups >= 2;
  const int inputs = push.channels / max(push.groups, 1);
  const int outputs = push.out_channels / max(push.groups, 1);
  for (int item = 0; item < push.items; ++item) {
    ivec4 sums[6];
    for (int i = 0; i < columns; ++i) sums[i] = push.has_bias != 0 ? bias(at.z) : ivec4(0);
    for (int ky = 0; ky < kernel_h; ++ky) {
      const int y = at.y * push.stride_h + ky * push.dilation_h;
      for (int kx = 0; kx < kernel_w; ++kx) {
        const int cell = ky * kernel_w + kx, left = at.x * push.stride_w + kx * push.dilation_w;
        for (int q = 0; q < (is_grouped ? inputs : push.quads); ++q) {
          if (is_grouped) {
            const ivec4 factors =
                distances(weights_grouped(ivec3(q, at.z, cell)), push.zero_weight);
            for (int lane = 0; lane < 4 && 4 * at.z + lane < push.out_channels; ++lane) {
              const int c = (4 * at.z + lane) / outputs * inputs + q;
              for (int i = 0; i < columns; ++i) {
                const vec4 v =
                    source(ivec3(min(left + i * push.stride_w, push.w - 1), y,
                                 item * push.quads + c / 4));
                sums[i][lane] += factors[lane] * (int(v[c % 4]) - zero);
              }
            }
            continue;
          }
          const uvec4 codes = weights(ivec3(q, at.z, cell));
          // Inputs that don't exist have weights at their zero point.
          const ivec4 a = distances(codes.x, push.zero_weight);
          const ivec4 b = distances(codes.y, push.zero_weight);
          const ivec4 c = distances(codes.z, push.zero_weight);
          const ivec4 d = distances(codes.w, push.zero_weight);
          for (int i = 0; i < columns; ++i) {
            const int x = min(left + i * push.stride_w, push.w - 1);
            const ivec4 v = ivec4(source(ivec3(x, y, item * push.quads + q))) - zero;
            sums[i] += ivec4(dot4(a, v), dot4(b, v), dot4(c, v), dot4(d, v));
          }
        }
      }
    }
    const float scale = push.scale_in * push.scale_weight;
    const vec4 slope = push.activation == 3 ? slopes(at.z) : vec4(0);
    for (int i = 0; i < columns && at.x + i < push.out_w; ++i) {
      const vec4 real = activate(vec4(sums[i]) * scale, push.activation, slope);
      result(ivec3(at.x + i, at.y, item * push.out_quads + at.z),
             to_code(real, push.scale_out, push.zero_out));
    }
  }
}
