// Fourier transforms of rows and columns, L = r^k values by a group of L / r items.
//
// The spectrum of an image of `lines` rows has a plane for each row and a row for each
// frequency up to L / 2, with two columns: real and imaginary part. Between two passes
// it lies in planes of the image's height, both parts of a frequency side by side.

// Where a frequency of the row `line` is stored.
int complex_at(int frequency, int line, int lines, int image, int width, int2 pitch) {
  return width == 2 ? OFFSET(0, frequency, image * lines + line, pitch)
                    : OFFSET(2 * frequency, line, image, pitch);
}

float2 multiply(float2 a, float2 b) {
  return (float2)(a.x * b.x - a.y * b.y, a.x * b.y + a.y * b.x);
}

// e to the power of 2 pi i times the part of a turn, in the pass's direction.
float2 turn(float part) {
#if defined(BODY_ifft_rows) || defined(BODY_ifft_cols)
  return (float2)(cospi(2 * part), sinpi(2 * part));
#else
  return (float2)(cospi(2 * part), -sinpi(2 * part));
#endif
}

// Transforms the group's values in place.
void transform(local float2* values, int item, int items, int radix, int stages) {
  for (int done = 1; stages > 0; --stages, done *= radix) {
    float2 in[8];
    for (int i = 0; i < radix; ++i) {
      const float part = (float)(item % done * i) / (done * radix);
      in[i] = multiply(values[item + i * items], turn(part));
    }
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int i = 0; i < radix; ++i) {
      float2 sum = 0;
      for (int j = 0; j < radix; ++j) sum += multiply(in[j], turn((float)(i * j % radix) / radix));
      values[item / done * done * radix + item % done + i * done] = sum;
    }
    barrier(CLK_LOCAL_MEM_FENCE);
  }
}

kernel void ENTRY(VECTOR src, global ELEMENT* dst, local float2* values, int16 shape,
                  float scale) {
  const int image = ITEM(2), items = shape.sb, length = items * shape.sc;
#if defined(BODY_fft_rows) || defined(BODY_ifft_rows)
  const int item = get_local_id(0), line = ITEM(1), lines = get_global_size(1);
#else
  const int item = get_local_id(1), frequency = ITEM(0) / 2;
  if (ITEM(0) % 2) return;  // a frequency takes two columns
#endif

  for (int i = item; i < length; i += items) {
#if defined(BODY_fft_rows)
    values[i] = (float2)(GET(src, OFFSET(i, line, image, shape.s34)), 0);
#elif defined(BODY_ifft_rows)
    const int from = complex_at(min(i, length - i), line, lines, image, shape.s0, shape.s34);
    const float sign = i > length / 2 ? -1 : 1;  // real values have a symmetric spectrum
    values[i] = (float2)(GET(src, from), sign * GET(src, from + 1));
#else
    const int from = complex_at(frequency, i, length, image, shape.s0, shape.s34);
    values[i] = (float2)(GET(src, from), GET(src, from + 1));
#endif
  }
  barrier(CLK_LOCAL_MEM_FENCE);
  transform(values, item, items, shape.sc, shape.se);

  for (int i = item; i < length; i += items) {
#if defined(BODY_ifft_rows)
    PUT(values[i].x * scale, dst, OFFSET(i, line, image, shape.s89));
#else
#if defined(BODY_fft_rows)
    if (i > length / 2) continue;
    const int to = complex_at(i, line, lines, image, shape.s5, shape.s89);
#else
    const int to = complex_at(frequency, i, length, image, shape.s5, shape.s89);
#endif
    PUT(values[i].x * scale, dst, to);
    PUT(values[i].y * scale, dst, to + 1);
#endif
  }
}
