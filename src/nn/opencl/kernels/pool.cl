// Pooling: the mean or the maximum over windows, or over whole planes and rows.

#if defined(BODY_global_pooling_ave) || defined(BODY_global_pooling_max)

// A group goes over all planes of a channel.
kernel void ENTRY(SRC src, DST dst, float factor, int8 shape, local float* parts) {
  const int texels = blocks(shape.s0, 4), channel = ITEM(1);
#ifdef BODY_global_pooling_max
  float4 all = -FLT_MAX;
#else
  float4 all = 0;
#endif
  for (int i = get_local_id(0); i < shape.s2 * shape.s1 * texels; i += get_local_size(0)) {
    const int x = i % texels, row = i / texels;
    const float4 texel = LOAD4(src, x, row % shape.s1, channel * shape.s2 + row / shape.s1,
                               shape.s45);
#ifdef BODY_global_pooling_max
    all = select(all, fmax(all, texel), 4 * x + LANES < shape.s0);
#else
    all += inside(texel, shape.s0 - 4 * x);
#endif
  }
#ifdef BODY_global_pooling_max
  const float result = combine(parts, max4(all), 1);
#else
  const float result = combine(parts, sum4(all), 0) * factor;
#endif
  if (get_local_id(0) == 0) STORE4((float4)result, dst, 0, 0, channel, shape.s67);
}

#elif defined(BODY_global_pooling_ave_axis_w)

// A group goes over a row. The mask of the last texel's columns follows from the width.
kernel void ENTRY(SRC src, DST dst, float factor, int8 shape, int4 mask, local float* parts) {
  const int y = ITEM(1), z = ITEM(2);
  float4 all = 0;
  for (int x = get_local_id(0); 4 * x < shape.s0; x += get_local_size(0)) {
    all += inside(LOAD4(src, x, y, z, shape.s45), shape.s0 - 4 * x);
  }
  const float result = combine(parts, sum4(all), 0) * factor;
  if (get_local_id(0) == 0) STORE4((float4)result, dst, 0, y, z, shape.s67);
}

#elif defined(BODY_global_pooling_max_axis_w)

kernel void ENTRY(SRC src, DST dst, int16 shape) {
  const int y = ITEM(1), z = ITEM(2);
  float4 all = -FLT_MAX;
  for (int x = 0; 4 * x < shape.s0; ++x) {
    all = select(all, fmax(all, LOAD4(src, x, y, z, shape.s23)), 4 * x + LANES < shape.s0);
  }
  STORE4((float4)max4(all), dst, 0, y, z, shape.s45);
}

#else

#define TEXELS ((3 * STRIDE1 + KERNEL1 - 1) / 4 + 1)

// The source is padded already. A mean counts the cells of the padding that the layer
// asks for (shape words 6 to 9: left, right, top, bottom), as 0, and not those that only
// complete the last windows (words 10 to 13 have all).
kernel void ENTRY(SRC src, DST dst, int16 shape) {
  const int x = ITEM(0), top = ITEM(1) * BLOCK_H, z = ITEM(2);
  for (int y = top; y < min(top + BLOCK_H, shape.s5 / shape.s4); ++y) {
    float4 value = 0;
#ifdef BODY_pooling_max
    value = -FLT_MAX;
#endif
    for (int i = 0; i < KERNEL0; ++i) {
      const int row = min(y * STRIDE0 + i, shape.s3 / shape.s2 - 1);
      float4 texels[TEXELS];
      load_row(texels, TEXELS, 1, src, x * STRIDE1, row, z, shape.s23);
#ifdef BODY_pooling_ave
      const int counts = row >= shape.sc && row < shape.sc + shape.s1;
#endif
      UNROLL for (int j = 0; j < KERNEL1; ++j) {
        const float* column = (const float*)texels + j;
        const float4 cell = (float4)(column[0], column[STRIDE1], column[2 * STRIDE1],
                                     column[3 * STRIDE1]);
#if defined(BODY_pooling_max)
        value = fmax(value, cell);
#elif defined(BODY_pooling_ave)
        const int4 at = (4 * x + LANES) * STRIDE1 + j - shape.sa;
        value += select((float4)0, cell, counts && at >= 0 && at < shape.s0);
#else
        value = cell;
#endif
      }
    }
#ifdef BODY_pooling_ave
    const int4 left = (4 * x + LANES) * STRIDE1 - shape.sa;
    const int up = y * STRIDE0 - shape.sc;
    const int4 columns = min(left + KERNEL1, shape.s0 + shape.s7) - max(left, -shape.s6);
    const int rows = min(up + KERNEL0, shape.s1 + shape.s9) - max(up, -shape.s8);
    value /= convert_float4(columns * rows);
#endif
    STORE4(value, dst, x, y, z, shape.s45);
  }
}

#endif
