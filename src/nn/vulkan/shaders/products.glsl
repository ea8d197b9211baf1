// Kernels, dense or grouped, and what they make of an input cell. The shader tells channels,
// out_channels and groups before, and for codes the zero points: zero_source, zero_weight.
#if defined(IS_QUANTISED)
CODE_WEIGHTS(2, weights, ivec2(push.quads, push.out_quads))
GROUPED_CODE_WEIGHTS(weights, ivec2(channels / groups, push.out_quads))
CODE_VECTOR(3, bias)
#define SUM ivec4
SUM input_quad(ivec3 at) { return SUM(source(at)) - zero_source; }
#else
WEIGHTS(2, weights, ivec2(groups >= 2 ? channels / groups : 4 * push.quads, push.out_quads))
VECTOR(3, bias)
#define SUM vec4
SUM input_quad(ivec3 at) { return source(at); }
#endif

// What one input cell adds to a quad of results, through one kernel cell. The cell's quads
// lie in every `step`-th plane from `first` on.
SUM products(ivec2 from, int first, int step, int quad, int cell) {
  SUM sum = SUM(0);
  if (groups >= 2) {
    const int inputs = channels / groups, outputs = out_channels / groups;
    for (int i = 0; i < inputs; ++i) {
      SUM v = SUM(0);
      for (int lane = 0; lane < 4 && 4 * quad + lane < out_channels; ++lane) {
        const int c = (4 * quad + lane) / outputs * inputs + i;
        v[lane] = input_quad(ivec3(from, first + c / 4 * step))[c % 4];
      }
#if defined(IS_QUANTISED)
      sum += distances(weights_grouped(ivec3(i, quad, cell)), zero_weight) * v;
#else
      sum += weights(ivec3(i, quad, cell)) * v;
#endif
    }
    return sum;
  }
  for (int q = 0; q < push.quads; ++q) {
    const SUM v = input_quad(ivec3(from, first + q * step));
#if defined(IS_QUANTISED)
    const uvec4 codes = weights(ivec3(q, quad, cell));
    for (int lane = 0; lane < 4; ++lane) {
      sum[lane] += dot4(distances(codes[lane], zero_weight), v);
    }
#else
    for (int lane = 0; lane < 4; ++lane) sum += weights(ivec3(4 * q + lane, quad, cell)) * v[lane];
#endif
  }
  return sum;
}
