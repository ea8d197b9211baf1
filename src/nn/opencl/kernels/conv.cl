// Convolutions. An item computes 4 columns of BLOCK_H rows in BLOCK_C channels.
//
// Weights have a row for each output channel, the taps of input channel c from element
// c * R on; those of 1 x 1 kernels have a row for each input channel and an element for
// each output channel.

#if defined(BODY_nchw_to_oihw)

// Brings weights that another layer computed into that order.
kernel void ENTRY(SRC src, DST2D dst, int8 shape) {
  const int x = ITEM(0), y = ITEM(1);
  const int width = shape.s0, taps = width * shape.s1, inputs = shape.s2;
  const int last = taps > 1 ? taps : shape.s3 - 4 * x;
  for (int i = 0; i < last && (taps > 1 || i < 4); i += 4) {
    float4 texel = 0;
    float* const values = (float*)&texel;
    for (int j = 0; j < min(4, last - i); ++j) {
      const int tap = i + j;
      values[j] = taps > 1 ? LOAD(src, tap % width, tap / width, y * inputs + x, shape.s45)
                           : LOAD(src, 0, 0, (4 * x + j) * inputs + y, shape.s45);
    }
    const int to = taps > 1 ? x * shape.s6 + i : 4 * x;
#ifdef IMAGE
    write_imagef(dst, (int2)(to >> 2, y), texel);
#else
    for (int j = 0; j < min(4, last - i); ++j) PUT(values[j], dst, y * shape.s7 + to + j);
#endif
  }
}

#elif defined(BODY_depthwise_full_conv)

// The kernel covers the whole source: one product of planes for each channel.
kernel void ENTRY(SRC src, DST dst, SRC weights, VECTOR bias, VECTOR slope, float limit,
                  int16 shape) {
  const int z = ITEM(2), channel = z % shape.s7;
  float4 sum = 0;
  for (int y = 0; y < shape.s1; ++y) {
    for (int x = 0; x < shape.s0; x += 4) {
      const float4 product = LOAD4(src, x >> 2, y, z, shape.s34) *
                             LOAD4(weights, x >> 2, y, channel, shape.sab);
      sum += inside(product, shape.s0 - x);
    }
  }
  const float4 value = sum.x + sum.y + sum.z + sum.w + GET(bias, channel * shape.sc);
  STORE4(activate(value, GET(slope, channel * shape.sd), limit, shape.sf), dst, 0, 0, z,
         shape.s89);
}

#else

#ifdef BODY_conv3d
#define KERNEL_D KERNEL0
#define KERNEL_H KERNEL1
#define KERNEL_W KERNEL2
#define STRIDE_D STRIDE0
#define STRIDE_H STRIDE1
#define STRIDE_W STRIDE2
#define DILATION_D DILATION0
#define DILATION_H DILATION1
#define DILATION_W DILATION2
#else
#define KERNEL_D 1
#define STRIDE_D 1
#define DILATION_D 1
#define KERNEL_H KERNEL0
#define KERNEL_W KERNEL1
#define STRIDE_H STRIDE0
#define STRIDE_W STRIDE1
#define DILATION_H DILATION0
#define DILATION_W DILATION1
#endif

#ifdef BODY_depthwise_conv
#define LEFT PAD0
#define TOP PAD2
#else
#define LEFT 0  // the source is padded already
#define TOP 0
#endif

#ifdef BODY_conv
#define GROUPED 0
#else
#define GROUPED (groups > 1)
#endif

#define FIRST (-LEFT & 3)  // column of the first tap in its texel
#define TEXELS ((FIRST + 3 * STRIDE_W + (KERNEL_W - 1) * DILATION_W) / 4 + 1)
#define TEXEL_STEP (DILATION_W > 4 ? DILATION_W / 4 : 1)  // others hold no tap's column

#ifndef SECOND_ENTRY

// Reads one row of the kernels that lead from an input channel to the item's output
// channels; `tap` is the number of the row's first tap.
void load_taps(float (*taps)[KERNEL_W], SRC2D weights, int channel, int outputs, int input,
               int tap, int2 pitch) {
#if defined(IMAGE) && KERNEL_D * KERNEL_H * KERNEL_W == 1
  const float4 texel = WEIGHT4(weights, input, channel, pitch);
  UNROLL for (int o = 0; o < BLOCK_C; ++o) taps[o][0] = pick(texel, o);
#else
  UNROLL for (int o = 0; o < BLOCK_C; ++o) {
    const int output = min(channel + o, outputs - 1);
#if KERNEL_D * KERNEL_H * KERNEL_W == 1
    taps[o][0] = GET(weights, input * pitch.y + output);
#else
    load_weights(taps[o], KERNEL_W, weights, output, input * pitch.x, tap, pitch);
#endif
  }
#endif
}

#endif

#ifdef BODY_conv3d
kernel void ENTRY(SRC src, DST dst, SRC2D weights, VECTOR bias, VECTOR slope, float limit,
                  int16 shape, int8 shape2) {
  const int4 in = shape.s0123, out = shape.s6789;
  const int2 in_pitch = shape.s45, out_pitch = shape.sab, weight_pitch = shape2.s01;
  const int bias_pitch = shape2.s3, slope_pitch = shape2.s5, groups = shape2.s6;
  const int active = shape2.s7;
#else
kernel void ENTRY(SRC src, DST dst, SRC2D weights, VECTOR bias, VECTOR slope, float limit,
                  int16 shape) {
  const int4 in = (int4)(shape.s01, 1, shape.s2), out = (int4)(shape.s56, 1, shape.s7);
  const int2 in_pitch = shape.s34, out_pitch = shape.s89, weight_pitch = shape.sab;
  const int bias_pitch = shape.sc, slope_pitch = shape.sd, active = shape.sf;
  const int groups = shape.se;
#endif
  const int x = ITEM(0), y = ITEM(1) * BLOCK_H;
  const int depth = ITEM(2) % out.z, block = ITEM(2) / out.z;
  const int batch = block / blocks(out.w, BLOCK_C);
  const int channel = block % blocks(out.w, BLOCK_C) * BLOCK_C;
  const int inputs = GROUPED ? in.w / groups : in.w, outputs = GROUPED ? out.w / groups : out.w;

  const int first = x * STRIDE_W - (LEFT + 3) / 4;  // texel of the source

  float4 sum[BLOCK_C][BLOCK_H];
  UNROLL for (int o = 0; o < BLOCK_C; ++o) {
    const float start = GET(bias, min(channel + o, out.w - 1) * bias_pitch);
    UNROLL for (int b = 0; b < BLOCK_H; ++b) sum[o][b] = start;
  }
  for (int c = 0; c < inputs; ++c) {
    UNROLL for (int k = 0; k < KERNEL_D; ++k) {
      // Rows of other widths begin anywhere in a texel of weights.
      UNROLL_BY(KERNEL_W % 4 ? KERNEL_H : 1) for (int i = 0; i < KERNEL_H; ++i) {
        float taps[BLOCK_C][KERNEL_W];
        load_taps(taps, weights, channel, out.w, c, (k * KERNEL_H + i) * KERNEL_W, weight_pitch);
        UNROLL for (int b = 0; b < BLOCK_H; ++b) {
          const int source_y = (y + b) * STRIDE_H + i * DILATION_H - TOP;
          float4 row[TEXELS];
          UNROLL for (int o = 0; o < BLOCK_C; ++o) {
            if (!o || GROUPED) {
              const int from = min(channel + o, out.w - 1) / outputs * inputs + c;
              load_row(row, TEXELS, TEXEL_STEP, src, first, clamp(source_y, 0, in.y - 1),
                       (batch * in.w + from) * in.z + depth * STRIDE_D + k * DILATION_D, in_pitch);
#ifdef BODY_depthwise_conv
              UNROLL for (int t = 0; t < TEXELS; ++t) {
                const int4 column = 4 * (first + t) + LANES;
                row[t] = select((float4)0, row[t], column >= 0 && column < in.x &&
                                                       source_y >= 0 && source_y < in.y);
              }
#endif
            }
            const float* column = (const float*)row + FIRST;
            UNROLL for (int j = 0; j < KERNEL_W; ++j, column += DILATION_W) {
              sum[o][b] += taps[o][j] * (float4)(column[0], column[STRIDE_W], column[2 * STRIDE_W],
                                                 column[3 * STRIDE_W]);
            }
          }
        }
      }
    }
  }

  for (int o = 0; o < min(BLOCK_C, out.w - channel); ++o) {
    const float factor = GET(slope, (channel + o) * slope_pitch);
    for (int b = 0; b < min(BLOCK_H, out.y - y); ++b) {
      STORE4(activate(sum[o][b], factor, limit, active), dst, x, y + b,
             (batch * out.w + channel + o) * out.z + depth, out_pitch);
    }
  }
}
#endif
