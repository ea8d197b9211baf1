// Padding, and cutting pads off again. Planes stay as they are.

// Source index for position i of an axis; outside the source when the value goes there.
int from(int i, int size) {
#if defined(BODY_padding_reflect) || defined(BODY_padding3d_reflect)
  return i < 0 ? -i : i >= size ? 2 * size - 2 - i : i;
#elif defined(BODY_padding_replicate)
  return clamp(i, 0, size - 1);
#else
  return i;
#endif
}

#if defined(BODY_padding3d_constant) || defined(BODY_padding3d_reflect)
kernel void ENTRY(SRC src, DST dst, float value, int16 shape) {
  const int4 size = (int4)(shape.s012, 0), pads = (int4)(shape.s8ac, 0);
  const int2 in_pitch = shape.s34, out_pitch = shape.s67;
  const int depth = shape.s5;
#else
kernel void ENTRY(SRC src, DST dst, float value, int8 shape) {
  const int4 size = (int4)(shape.s01, 1, 0), pads = (int4)(shape.s67, 0, 0);
  const int2 in_pitch = shape.s23, out_pitch = shape.s45;
  const int depth = 1;
#endif
#ifdef BODY_padding_remove
  const int4 start = pads;
#else
  const int4 start = -pads;
#endif
  const int column = 4 * ITEM(0) + start.x;
  const int y = from(ITEM(1) + start.y, size.y);
  const int z = from(ITEM(2) % depth + start.z, size.z);
  float4 texel = value;
  if (y >= 0 && y < size.y && z >= 0 && z < size.z) {
    const int plane = ITEM(2) / depth * size.z + z;
    if (column >= 0 && column + 3 < size.x) {
      texel = load_columns(src, column, y, plane, in_pitch);
    } else {
      float* const values = (float*)&texel;
      for (int i = 0; i < 4; ++i) {
        const int x = from(column + i, size.x);
        if (x >= 0 && x < size.x) values[i] = LOAD(src, x, y, plane, in_pitch);
      }
    }
  }
  STORE4(texel, dst, ITEM(0), ITEM(1), ITEM(2), out_pitch);
}
