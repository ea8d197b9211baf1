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
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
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

#elif defined(BODY_max_select)

// Marks the channels that hold the largest value of their position. One image only: its
// channels are the launch's planes.
kernel void ENTRY(SRC src, DST dst, int4 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  float4 largest = -FLT_MAX;
  for (int c = 0; c < get_global_size(2); ++c) {
    largest = fmax(largest, LOAD4(src, x, y, c, shape.s01));
  }
  const float4 value = LOAD4(src, x, y, z, shape.s01);
  STORE4(select((float4)0, (float4)1, value == largest), dst, x, y, z, shape.s23);
}

#elif defined(BODY_where)

// A texel of a whole operand, or one element for all.
float4 operand(SRC src, int single, int x, int y, int z, int2 pitch) {
  return single ? LOAD4(src, 0, 0, 0, pitch).xxxx : LOAD4(src, x, y, z, pitch);
}

kernel void ENTRY(SRC condition, SRC a, SRC b, DST dst, int16 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const float4 choice = operand(condition, shape.s8, x, y, z, shape.s01);
  const float4 value = select(operand(b, shape.sa, x, y, z, shape.s45),
                              operand(a, shape.s9, x, y, z, shape.s23), choice != 0);
  STORE4(value, dst, x, y, z, shape.s67);
}

#elif defined(BODY_equal_select)

// Keeps what both comparands hold alike.
kernel void ENTRY(SRC a, SRC b, SRC src, DST dst, int8 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int4 same = LOAD4(a, x, y, z, shape.s01) == LOAD4(b, x, y, z, shape.s23);
  STORE4(select((float4)0, LOAD4(src, x, y, z, shape.s45), same), dst, x, y, z, shape.s67);
}

#elif defined(BODY_compare)

kernel void ENTRY(SRC src, DST dst, SRC other, int8 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2), single = shape.s6;
  const float4 a = LOAD4(src, x, y, z, shape.s01);
  const float4 b = single ? LOAD4(other, 0, 0, 0, shape.s45).xxxx
                          : LOAD4(other, x, y, z, shape.s45);
  int4 holds;
  switch (shape.s7) {
    case 0: holds = a == b; break;
    case 1: holds = a != b; break;
    case 2: holds = a < b; break;
    case 3: holds = a <= b; break;
    case 4: holds = a > b; break;
    default: holds = a >= b;
  }
  STORE4(select((float4)0, (float4)1, holds), dst, x, y, z, shape.s23);
}

#endif
