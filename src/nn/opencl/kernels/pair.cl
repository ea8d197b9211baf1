// Two or three tensors element by element.

#if defined(BODY_eltwise)

// What an operand gives for the output's texel: an axis of extent 1 is repeated, and
// fewer channels are, each as often as it takes.
float4 operand(SRC src, int4 size, int width, int2 pitch, int x, int y, int4 at, int channels) {
  const int n = size.x == 1 ? 0 : at.x, c = at.y * size.y / channels, d = size.z == 1 ? 0 : at.z;
  const float4 texel =
      LOAD4(src, width == 1 ? 0 : x, size.w == 1 ? 0 : y, (n * size.y + c) * size.z + d, pitch);
  return width == 1 ? texel.xxxx : texel;
}

kernel void ENTRY(SRC src1, SRC src2, DST dst, VECTOR slope, float limit, int16 shape,
                  int8 shape2) {
  const int x = get_global_id(0), y = get_global_id(1), z = get_global_id(2);
  const int channels = shape.se, depth = shape.sf, operation = shape2.s5;
  const int4 at = (int4)(z / depth / channels, z / depth % channels, z % depth, 0);
  const float4 a = operand(src1, shape.s0123, shape.s4, shape.s56, x, y, at, channels);
  const float4 b = operand(src2, shape.s789a, shape.sb, shape.scd, x, y, at, channels);
  const float4 value = operation == 1   ? a + b
                       : operation == 2 ? fmax(a, b)
                       : operation == 6 ? a / b
                                        : a * b;
  STORE4(activate(value, GET(slope, at.y * shape2.s3), limit, shape2.s4), dst, x, y, z,
         shape2.s01);
}

#endif
