// Changing the size of planes.

#if defined(BODY_resize_bilinear) || defined(BODY_resize_bilinear_3d)

// The two source indexes around position i of an axis, and the second one's share.
int2 around(int i, float scale, int half_pixel, int size, float* share) {
  const float at = half_pixel ? fma(i + 0.5f, scale, -0.5f) : i * scale;
  const int first = (int)floor(at);
  *share = at - first;
  return clamp((int2)(first, first + 1), 0, size - 1);
}

#ifdef BODY_resize_bilinear_3d
kernel void ENTRY(SRC src, DST dst, int16 shape, float4 scale) {
  const int in_depth = shape.s7, out_depth = shape.s8;
#else
kernel void ENTRY(SRC src, DST dst, int8 shape, float2 scale) {
  const int in_depth = 1, out_depth = 1;
#endif
  const int x = get_global_id(0), y = get_global_id(1), z = get_global_id(2);
  float down, right, back = 0;
  int2 planes = 0;
#ifdef BODY_resize_bilinear_3d
  planes = around(z % out_depth, scale.z, shape.s6, in_depth, &back);
#endif
  const int2 rows = around(y, scale.y, shape.s6, shape.s1, &down);
  float values[4];
  for (int i = 0; i < 4; ++i) {
    const int2 columns = around(4 * x + i, scale.x, shape.s6, shape.s0, &right);
    float plane[2];
    for (int k = 0; k < (in_depth > 1 ? 2 : 1); ++k) {
      const int from = z / out_depth * in_depth + (k ? planes.y : planes.x);
      const float a = LOAD(src, columns.x, rows.x, from, shape.s23);
      const float b = LOAD(src, columns.y, rows.x, from, shape.s23);
      const float c = LOAD(src, columns.x, rows.y, from, shape.s23);
      const float d = LOAD(src, columns.y, rows.y, from, shape.s23);
      plane[k] = mix(mix(a, b, right), mix(c, d, right), down);
    }
    values[i] = in_depth > 1 ? mix(plane[0], plane[1], back) : plane[0];
  }
  STORE4(vload4(0, values), dst, x, y, z, shape.s45);
}

#endif
