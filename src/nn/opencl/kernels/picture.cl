// Camera pictures, and what object detectors need.

#if defined(BODY_nv21_to_rgb) || defined(BODY_rgb_to_nv21)

// Pairs of chroma values lie in the second plane, or behind the luma rows of the only one:
// `rows` and `luma_rows` tell which.
int chroma_plane(int rows, int luma_rows) { return rows == luma_rows ? 1 : 0; }

#ifdef BODY_nv21_to_rgb

// Two rows share their chroma.
kernel void ENTRY(SRC src, DST dst, int8 shape) {
  const int x = ITEM(0), y = ITEM(1) * 2, plane = chroma_plane(shape.s0, shape.s3);
  const float4 pairs =
      LOAD4(src, x, plane ? y / 2 : min(shape.s3 + y / 2, shape.s0 - 1), plane, shape.s12) - 128;
  const float4 u = shape.s7 ? pairs.yyww : pairs.xxzz, v = shape.s7 ? pairs.xxzz : pairs.yyww;
  for (int row = y; row < min(y + 2, shape.s3); ++row) {
    const float4 luma = LOAD4(src, x, row, 0, shape.s12);
    const float4 red = luma + 1.402f * v, blue = luma + 1.772f * u;
    STORE4(shape.s6 ? red : blue, dst, x, row, 0, shape.s45);
    STORE4(luma - (0.34414f * u + 0.71414f * v), dst, x, row, 1, shape.s45);
    STORE4(shape.s6 ? blue : red, dst, x, row, 2, shape.s45);
  }
}

#else

float4 to_byte(float4 value) { return clamp(trunc(value), 0.0f, 255.0f); }

// The right pixel of a pair in the lower row gives the chroma.
kernel void ENTRY(SRC src, DST dst, int8 shape) {
  const int x = ITEM(0), y = ITEM(1) * 2, plane = chroma_plane(shape.s3, shape.s0);
  for (int row = y; row < min(y + 2, shape.s0); ++row) {
    const float4 first = LOAD4(src, x, row, 0, shape.s12), green = LOAD4(src, x, row, 1, shape.s12);
    const float4 third = LOAD4(src, x, row, 2, shape.s12);
    const float4 red = shape.s6 ? first : third, blue = shape.s6 ? third : first;
    STORE4(to_byte(0.299f * red + 0.587f * green + 0.114f * blue), dst, x, row, 0, shape.s45);
    if (row == y) continue;
    const float4 u = to_byte(128 - 0.1687f * red - 0.3313f * green + 0.5f * blue);
    const float4 v = to_byte(128 + 0.5f * red - 0.4187f * green - 0.0813f * blue);
    const float4 pairs = shape.s7 ? (float4)(v.y, u.y, v.w, u.w) : (float4)(u.y, v.y, u.w, v.w);
    STORE4(pairs, dst, x, plane ? y / 2 : shape.s0 + y / 2, plane, shape.s45);
  }
}

#endif

#elif defined(BODY_cost_volume)

// How well the first source fits the second one shifted by as many columns as the output
// channel's number: the mean of their products.
kernel void ENTRY(SRC src1, SRC src2, DST dst, int16 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int batch = z / shape.s7, shift = z % shape.s7;
  float4 sum = 0;
  for (int c = 0; c < shape.s6; ++c) {
    const float4 texel = load_columns(src2, 4 * x - shift, y, batch * shape.s6 + c, shape.s23);
    sum += select((float4)0, LOAD4(src1, x, y, batch * shape.s6 + c, shape.s01) * texel,
                  4 * x + LANES >= shift);
  }
  STORE4(sum / shape.s6, dst, x, y, z, shape.s45);
}

#else  // priorbox

void store_value(float value, DST dst, int row, int plane, int2 pitch) {
  STORE4((float4)value, dst, 0, row, plane, pitch);
}

// Writes a box of the given size around a cell's centre, and its variances behind.
int store_box(DST dst, int row, float2 center, float2 size, int16 shape, float8 settings) {
  const float2 image = convert_float2(shape.sab);
  const float2 low = (center - size / 2) / image, high = (center + size / 2) / image;
  const float sides[4] = {low.x, low.y, high.x, high.y};
  const float variances[4] = {settings.s3, settings.s4, settings.s5, settings.s6};
  for (int i = 0; i < 4; ++i) {
    store_value(shape.sd ? clamp(sides[i], 0.0f, 1.0f) : sides[i], dst, row + i, 0, shape.s67);
    store_value(variances[i], dst, row + i, 1, shape.s67);
  }
  return row + 4;
}

// Boxes of every minimum size, with the maximum sizes and the ratios, for each cell of a
// feature map.
kernel void ENTRY(VECTOR smallest, VECTOR largest, VECTOR ratios, DST dst, int16 shape,
                  float8 settings) {
  const int x = ITEM(0), y = ITEM(1);
  const float2 center = ((float2)(x, y) + settings.s2) * settings.s01;
  int row = 4 * shape.se * (y * shape.s8 + x);
  for (int i = 0; i < shape.s0; ++i) {
    const float size = GET(smallest, i);
    row = store_box(dst, row, center, size, shape, settings);
    if (shape.s1 > 0) {
      row = store_box(dst, row, center, sqrt(GET(largest, i) * size), shape, settings);
    }
    for (int j = 0; j < shape.s2; ++j) {
      const float ratio = GET(ratios, j), root = sqrt(ratio);
      if (fabs(ratio - 1) < 1e-6f) continue;
      row = store_box(dst, row, center, (float2)(size * root, size / root), shape, settings);
    }
  }
}

#endif
