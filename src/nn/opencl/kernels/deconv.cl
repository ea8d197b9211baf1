// Deconvolutions: every source element adds its kernel to the output. An item gathers
// what 4 source columns lead to, in BLOCK_H rows of BLOCK_C channels.
//
// Weights have a row for each output channel, the taps of input channel c from element
// c * R on.

#ifdef PAD0  // rows and columns cut off at the top and left
#define CUT PAD0
#else
#define CUT 0
#endif

kernel void ENTRY(SRC src, DST dst, SRC2D weights, VECTOR bias, VECTOR slope, float limit,
                  int16 shape) {
  const int2 in = shape.s01, out = shape.s56;
  const int outputs = shape.s7, x = ITEM(0), top = ITEM(1) * BLOCK_H;
  const int batch = ITEM(2) / blocks(outputs, BLOCK_C);
  const int channel = ITEM(2) % blocks(outputs, BLOCK_C) * BLOCK_C;
#ifdef BODY_deconv
  const int inputs = shape.s2, first = 0;
#else
  const int inputs = shape.s2 / shape.se, first = channel / (outputs / shape.se) * inputs;
#endif

  // Columns a stride apart share their taps: sum[..][p] holds columns p, p + stride, ...
  float4 sum[BLOCK_C][BLOCK_H][STRIDE1];
  UNROLL for (int o = 0; o < BLOCK_C; ++o) {
    const float start = GET(bias, min(channel + o, outputs - 1) * shape.sc);
    UNROLL for (int b = 0; b < BLOCK_H; ++b) {
      UNROLL for (int p = 0; p < STRIDE1; ++p) sum[o][b][p] = start;
    }
  }
  for (int c = 0; c < inputs; ++c) {
    UNROLL for (int b = 0; b < BLOCK_H; ++b) {
      const int phase = BLOCK_H % STRIDE0 ? (top + b + CUT) % STRIDE0 : (b + CUT) % STRIDE0;
      for (int i = phase; i < KERNEL0; i += STRIDE0) {
        const int y = (top + b + CUT - i) / STRIDE0;
        if (top + b + CUT < i || y >= in.y) continue;
        // One texel before and one behind the item's own.
        float4 row[3];
        UNROLL for (int t = KERNEL1 > STRIDE1 ? 0 : 1; t < 2 + CUT; ++t) {
          const int4 column = 4 * (x + t - 1) + LANES;
          const float4 texel = LOAD4(src, clamp(x + t - 1, 0, (shape.s3 >> 2) - 1), y,
                                     batch * shape.s2 + first + c, shape.s34);
          row[t] = select((float4)0, texel, column >= 0 && column < in.x);
        }
        UNROLL for (int o = 0; o < BLOCK_C; ++o) {
          float taps[KERNEL1];
          load_weights(taps, KERNEL1, weights, min(channel + o, outputs - 1),
                       KERNEL1 > 1 ? c * shape.sa : 0, KERNEL1 > 1 ? i * KERNEL1 : c, shape.sab);
          UNROLL for (int p = 0; p < STRIDE1; ++p) {
            UNROLL for (int j = (p + CUT) % STRIDE1; j < KERNEL1; j += STRIDE1) {
              const float* column = (const float*)row + 4 + (p + CUT - j) / STRIDE1;
              sum[o][b][p] += taps[j] * vload4(0, column);
            }
          }
        }
      }
    }
  }

  for (int o = 0; o < min(BLOCK_C, outputs - channel); ++o) {
    const float factor = GET(slope, (channel + o) * shape.sd);
    for (int b = 0; b < min(BLOCK_H, out.y - top); ++b) {
      UNROLL for (int t = 0; t < STRIDE1; ++t) {
        if (4 * (x * STRIDE1 + t) >= out.x) break;
        float texel[4];
        UNROLL for (int i = 0; i < 4; ++i) {
          texel[i] = ((const float*)&sum[o][b][(4 * t + i) % STRIDE1])[(4 * t + i) / STRIDE1];
        }
        STORE4(activate(vload4(0, texel), factor, limit, shape.sf), dst, x * STRIDE1 + t, top + b,
               batch * outputs + channel + o, shape.s89);
      }
    }
  }
}
