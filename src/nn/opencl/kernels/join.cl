// Joining tensors and taking them apart.

#if defined(BODY_concat_common) || defined(BODY_concat_axis_w)

// The first launch writes both sources, the others the second one behind what is there.
kernel void ENTRY(SRC src1, SRC src2, DST dst, VECTOR slope, float limit, int16 shape,
                  int8 offset) {
  const int first_launch = offset.s7 == 0, depth = offset.s5, channels = offset.s6;
  int x = get_global_id(0), y = get_global_id(1), d = get_global_id(2) % depth;
  int c = get_global_id(2) / depth % channels, n = get_global_id(2) / depth / channels;
  float4 old = 0, value;
#ifdef BODY_concat_axis_w
  if (!first_launch) x += offset.s0 >> 2;
  const int z1 = (n * shape.s3 + c) * shape.s2 + d, z2 = (n * shape.s8 + c) * shape.s7 + d;
  const int border = offset.s0 - 4 * x;  // the second source's first column in this texel
  if (border > 0) old = LOAD4(src1, x, y, z1, shape.s56);
  if (border < 4) value = load_columns(src2, -border, y, z2, shape.s9a);
#else
  if (first_launch && y < shape.s1 && d < shape.s2 && c < shape.s3 && n < shape.s4) {
    value = LOAD4(src1, x, y, (n * shape.s3 + c) * shape.s2 + d, shape.s56);
  } else {
    const int back = first_launch;
    value = LOAD4(src2, x, y - back * offset.s1,
                  ((n - back * offset.s4) * shape.s8 + c - back * offset.s3) * shape.s7 + d -
                      back * offset.s2,
                  shape.s9a);
    y += (1 - back) * offset.s1;
    d += (1 - back) * offset.s2;
    c += (1 - back) * offset.s3;
    n += (1 - back) * offset.s4;
  }
#endif
  const float factor = GET(slope, c);
#ifdef BODY_concat_axis_w
  // What an earlier launch wrote has been activated.
  if (first_launch) old = activate(old, factor, limit, shape.sf);
  value = select(activate(value, factor, limit, shape.sf), old, LANES < border);
#else
  value = activate(value, factor, limit, shape.sf);
#endif
  STORE4(value, dst, x, y, (n * shape.sc + c) * shape.sb + d, shape.sde);
}

#endif
