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
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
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

#elif defined(BODY_upsample_2x2) || defined(BODY_upsample3d_2x2x2)

// Repeats each texel's columns, in two rows and of volumes in two planes.
#ifdef BODY_upsample3d_2x2x2
kernel void ENTRY(SRC src, DST dst, int16 shape) {
  const int2 in_pitch = shape.s45, out_pitch = shape.sab;
  const int width = shape.s6, height = shape.s7, depth = blocks(shape.s8, 2);
  const int plane = ITEM(2) / depth * shape.s8 + ITEM(2) % depth * 2;
  const int planes = min(2, shape.s8 - ITEM(2) % depth * 2);
  const float scale = 1;
#else
kernel void ENTRY(SRC src, DST dst, float scale, int8 shape) {
  const int2 in_pitch = shape.s01, out_pitch = shape.s45;
  const int width = shape.s2, height = shape.s3, plane = ITEM(2), planes = 1;
#endif
  const int x = ITEM(0), y = ITEM(1);
  const float4 texel = scale * LOAD4(src, x, y, ITEM(2), in_pitch);
  for (int k = 0; k < planes; ++k) {
    for (int row = 2 * y; row < min(2 * y + 2, height); ++row) {
      STORE4(texel.xxyy, dst, 2 * x, row, plane + k, out_pitch);
      if (8 * x + 4 < width) STORE4(texel.zzww, dst, 2 * x + 1, row, plane + k, out_pitch);
    }
  }
}

#elif defined(BODY_resize_nearest)

kernel void ENTRY(SRC src, DST dst, int8 shape, float2 scale) {
  const int x = ITEM(0), top = ITEM(1) * BLOCK_H, z = ITEM(2);
  const float rounding = shape.s5 ? 0.5f : 0;  // with aligned corners to the nearest one
  for (int y = top; y < min(top + BLOCK_H, shape.s3 / shape.s2); ++y) {
    const int row = min((int)(scale.y * y + rounding), shape.s1 / shape.s0 - 1);
    float values[4];
    for (int i = 0; i < 4; ++i) {
      const int column = min((int)(scale.x * (4 * x + i) + rounding), shape.s0 - 1);
      values[i] = LOAD(src, column, row, z, shape.s01);
    }
    STORE4(vload4(0, values), dst, x, y, z, shape.s23);
  }
}

#else

// Where a coordinate from -1 to 1 leads on an axis, brought back inside as `border` says:
// 0 stays outside, 1 the edge, 2 mirrored.
float position(float coordinate, int size, int aligned, int border) {
  const float low = aligned ? 0 : -0.5f, span = aligned ? size - 1 : size;
  float at = (coordinate + 1) / 2 * span + low;
  if (border == 2) {
    const float way = fabs(at - low), rest = fmod(way, fmax(span, 1.0f));
    at = low + ((int)(way / fmax(span, 1.0f)) % 2 ? span - rest : rest);
  }
  return border ? fmin(fmax(at, 0.0f), size - 1.0f) : fmin(fmax(at, -2.0f), size + 1.0f);
}

kernel void ENTRY(SRC src, DST dst, SRC grid, int16 shape) {
  const int3 size = shape.s012;
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int depth = shape.s7, image = z / depth, batch = image / shape.s8;
#ifdef BODY_grid_sample_5d
  const int row_plane = (batch * depth + z % depth) * shape.s6 + y;
#else
  const int row_plane = batch * shape.s6 + y;
#endif
  float values[4];
  for (int i = 0; i < 4; ++i) {
    // Columns beyond the width have no row in the grid.
    const float4 point =
        LOAD4(grid, 0, min(4 * x + i, shape.sc / shape.sb - 1), row_plane, shape.sbc);
    float3 at = (float3)(position(point.x, size.x, shape.sd, shape.sf),
                         position(point.y, size.y, shape.sd, shape.sf), 0);
#ifdef BODY_grid_sample_5d
    at.z = position(point.z, size.z, shape.sd, shape.sf);
#endif
    if (shape.se) at = rint(at);
    const float3 first = floor(at), share = at - first;
    values[i] = 0;
    for (int corner = 0; corner < 8; ++corner) {
      const int3 step = (int3)(corner & 1, corner >> 1 & 1, corner >> 2);
      const int3 from = convert_int3(first) + step;
      const float3 part = select(1 - share, share, step != 0);
      const float weight = part.x * part.y * part.z;
      if (weight == 0 || any(from < 0) || any(from >= size)) continue;
      values[i] += weight * LOAD(src, from.x, from.y, image * size.z + from.z, shape.s45);
    }
  }
  STORE4(vload4(0, values), dst, x, y, z, shape.s9a);
}

#endif
