// Every value of an item takes part in each result.
layout(push_constant) uniform push_words {
  int rank, w, h, quads, cells;
  int out_rank, out_w, out_h, out_quads, out_cells;
  int items;
#if defined(IS_QUANTISED)
  int zero_in, zero_weight, zero_bias, zero_out;
  float scale_in, scale_weight, scale_bias, scale_out;
#endif
} push;
#include "tensors.glsl"
#include "activation.glsl"
layout(constant_id = 9) const int has_bias = 0;
layout(constant_id = 10) const int activation = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.out_w, push.out_h))
#if defined(IS_QUANTISED)
CODE_WEIGHTS(2, weights, ivec2(push.quads, push.out_quads))
CODE_VECTOR(3, bias)
#elif defined(FLAT_WEIGHTS) && defined(IMAGES)
layout(binding = 2) uniform sampler2D weights_t;
vec4 weights(ivec3 at) { return texelFetch(weights_t, at.xy, 0); }
VECTOR(3, bias)
#else
WEIGHTS(2, weights, ivec2(4 * push.quads, push.out_quads))
VECTOR(3, bias)
#endif
VECTOR(4, slopes)

void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (at.x > 0 || at.y > 0 || at.z >= push.out_quads * push.items) return;
  const int quad = at.z % push.out_quads, first = at.z / push.out_quads * push.quads;
#if defined(IS_QUANTISED)
  const int zero = has_bias != 0 ? 0 : push.zero_in;
  ivec4 sum = has_bias != 0 ? bias(quad) : ivec4(0);
#else
  vec4 sum = has_bias != 0 ? bias(quad) : vec4(0);
#endif
  for (int cell = 0; cell < push.cells; ++cell) {
    for (int q = 0; q < push.quads; ++q) {
      const vec4 v = source(ivec3(cell % push.w, cell / push.w, first + q));
#if defined(IS_QUANTISED)
      const uvec4 codes = weights(ivec3(q, quad, cell));
      for (int lane = 0; lane < 4; ++lane) {
        sum[lane] += dot4(distances(codes[lane], push.zero_weight), ivec4(v) - zero);
      }
#else
      for (int lane = 0; lane < 4; ++lane) {
        sum += weights(ivec3(4 * q + lane, quad, cell)) * v[lane];
      }
#endif
    }
  }
  const vec4 slope = activation == 3 ? slopes(quad) : vec4(0);
#if defined(IS_QUANTISED)
  const vec4 real = activate(vec4(sum) * push.scale_in * push.scale_weight, activation, slope);
  result(at, to_code(real, push.scale_out, push.zero_out));
#else
  result(at, activate(sum, activation, slope));
#endif
}
