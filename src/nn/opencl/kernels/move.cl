// Moving elements without arithmetic on them.

// An element whose indexes may lie beyond the rows where the target's column does.
float element(SRC src, int x, int y, int z, int2 pitch) {
  return LOAD(src, clamp(x, 0, pitch.x - 1), clamp(y, 0, pitch.y / pitch.x - 1), z, pitch);
}

#if defined(BODY_gather)

// Replaces one coordinate by what the index tensor holds: at the output's own position,
// or, of a list, at that coordinate. An index outside the axis gives 0.
//   shape words 12 to 15: store a list's result as (W, C, H); indexes are floats; axis
//   (N, C, H, W); the indexes are a list
//   extent  the source's along the axis
kernel void ENTRY(VECTOR src, VECTOR indexes, global ELEMENT* dst, int16 shape, int extent) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int to = OFFSET(x, y, z, shape.sab), axis = shape.se, list = shape.sf == 1;
  int at[4] = {z / shape.s9, z % shape.s9, y, x};
  if (list && shape.sc) {
    at[1] = y;
    at[2] = x;
    at[3] = z % shape.s9;
  }
  int entry[4] = {at[0], at[1], at[2], at[3]};
  if (list) {
    for (int i = 0; i < 4; ++i) entry[i] = i == axis ? at[i] : 0;
  }
  const int from = OFFSET(entry[3], entry[2], entry[0] * shape.s5 + entry[1], shape.s67);
  const int index = shape.sd ? (int)GET(indexes, from) : ((global const int*)indexes)[from];
  at[axis] = index;
  PUT(index >= 0 && index < extent
          ? GET(src, OFFSET(at[3], at[2], at[0] * shape.s1 + at[1], shape.s23))
          : 0,
      dst, to);
}

#elif defined(BODY_scatter_elements)

// Each item looks for what goes to its element; the last entry wins. Axes are N, C, H, W
// and D.
kernel void ENTRY(VECTOR src, VECTOR indexes, VECTOR updates, global ELEMENT* dst, int16 shape,
                  int floats) {
  const int depth = shape.s8, channels = shape.s7, axis = shape.sf;
  const int z = ITEM(2);
  const int size[5] = {shape.s0, shape.s1, shape.s3, shape.s4, shape.s2};
  int at[5] = {z / depth / channels, z / depth % channels, ITEM(1), ITEM(0),
               z % depth};
  const int target = at[axis], to = OFFSET(at[3], at[2], z, shape.sde);
  for (int i = 0; i < 5; ++i) {
    if (i != axis && at[i] >= size[i]) return;
  }
  for (int i = size[axis] - 1; i >= 0; --i) {
    at[axis] = i;
    const int from = OFFSET(at[3], at[2], (at[0] * shape.s1 + at[1]) * shape.s2 + at[4],
                            shape.s9a);
    const int index = floats ? (int)GET(indexes, from) : ((global const int*)indexes)[from];
    if (index != target) continue;
    PUT(GET(updates, OFFSET(at[3], at[2], (at[0] * shape.s5 + at[1]) * shape.s6 + at[4],
                            shape.sbc)),
        dst, to);
    return;
  }
}

#elif defined(BODY_transpose_axis_hw)

// A square of 4 x 4 elements.
kernel void ENTRY(SRC src, DST dst, int8 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  float4 rows[4];
  for (int i = 0; i < 4; ++i) {
    rows[i] = LOAD4(src, y, min(4 * x + i, shape.s5 - 1), z, shape.s01);
  }
  for (int i = 0; i < min(4, shape.s4 - 4 * y); ++i) {
    const float4 texel = (float4)(pick(rows[0], i), pick(rows[1], i), pick(rows[2], i),
                                  pick(rows[3], i));
    STORE4(texel, dst, x, 4 * y + i, z, shape.s23);
  }
}

#elif defined(BODY_transpose_axis_c) || defined(BODY_shuffle_channel) || defined(BODY_tile_axis_c)

// Whole planes change places.
#ifdef BODY_tile_axis_c
kernel void ENTRY(SRC src, DST dst, int16 shape) {
  const int2 in_pitch = shape.s56, out_pitch = shape.s9a;
#else
kernel void ENTRY(SRC src, DST dst, int8 shape) {
  const int2 in_pitch = shape.s01, out_pitch = shape.s23;
#endif
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
#if defined(BODY_tile_axis_c)
  const int d = z % shape.s7 % shape.s2, c = z / shape.s7 % shape.s8 % shape.s3;
  const int from = (z / shape.s7 / shape.s8 % shape.s4 * shape.s3 + c) * shape.s2 + d;
#else
  // Planes form a table of `outer` rows; the output has its columns as rows.
  const int inner = shape.s4, outer = shape.s5;
  const int at = z % (inner * outer);
  const int from = z - at + at % outer * inner + at / outer;
#endif
  STORE4(LOAD4(src, x, y, from, in_pitch), dst, x, y, z, out_pitch);
}

#elif defined(BODY_space2depth) || defined(BODY_space2depth_common)

// Each square of a channel becomes a column of channels: the channel's own one after the
// other where shape.s6 is 1, else one of every channel's before the next.
kernel void ENTRY(SRC src, DST dst, int8 shape) {
#ifdef BODY_space2depth
  const int side = 2;
#else
  const int side = shape.s7;
#endif
  const int x = ITEM(0), y = ITEM(1), groups = blocks(shape.s3, BLOCK_C);
  const int batch = ITEM(2) / groups, first = ITEM(2) % groups * BLOCK_C;
  for (int o = first; o < min(first + BLOCK_C, shape.s3); ++o) {
    const int part = shape.s6 == 1 ? o % (side * side) : o / shape.s0;
    const int c = shape.s6 == 1 ? o / (side * side) : o % shape.s0;
    float values[4];
    for (int i = 0; i < 4; ++i) {
      values[i] = element(src, (4 * x + i) * side + part % side, y * side + part / side,
                          batch * shape.s0 + c, shape.s12);
    }
    STORE4(vload4(0, values), dst, x, y, batch * shape.s3 + o, shape.s45);
  }
}

#elif defined(BODY_depth2space) || defined(BODY_depth2space_common)

// The way back.
kernel void ENTRY(SRC src, DST dst, int8 shape) {
#ifdef BODY_depth2space
  const int side = 2;
#else
  const int side = shape.s7;
#endif
  const int first = ITEM(0) * (BLOCK_W / 4), top = ITEM(1) * BLOCK_H;
  const int z = ITEM(2), batch = z / shape.s3, c = z % shape.s3;
  for (int y = top; y < min(top + BLOCK_H, shape.s5 / shape.s4); ++y) {
    for (int x = first; x < min(first + BLOCK_W / 4, shape.s4 / 4); ++x) {
      float values[4];
      for (int i = 0; i < 4; ++i) {
        const int column = 4 * x + i, part = y % side * side + column % side;
        const int from = shape.s6 == 1 ? c * side * side + part : part * shape.s3 + c;
        values[i] = element(src, column / side, y / side, batch * shape.s0 + from, shape.s12);
      }
      STORE4(vload4(0, values), dst, x, y, z, shape.s45);
    }
  }
}

#elif defined(BODY_strided_slice)

// Starts and steps are those of N, C, H, W and D.
kernel void ENTRY(SRC src, DST dst, int8 shape, int16 part) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int n = part.s0 + z / shape.s4 / shape.s5 * part.s5;
  const int c = part.s1 + z / shape.s4 % shape.s5 * part.s6;
  const int d = part.s4 + z % shape.s4 * part.s9;
  float values[4];
  for (int i = 0; i < 4; ++i) {
    values[i] = element(src, part.s3 + (4 * x + i) * part.s8, part.s2 + y * part.s7,
                        (n * shape.s1 + c) * shape.s0 + d, shape.s23);
  }
  STORE4(vload4(0, values), dst, x, y, z, shape.s67);
}

#else

// Where the element at row y and column x of the output's plane z comes from.
int3 source(int x, int y, int z, int16 shape) {
#if defined(BODY_permute)
  // Of five axes, N, C, D, H, W, or of four, without D.
  const int axes = shape.sd == 5 ? 5 : 4, depth = axes == 5 ? shape.s4 : 1;
  const int order[5] = {shape.s8, shape.s9, shape.sa, shape.sb, shape.sc};
  int unused = 31;
  int to[5] = {z / depth / shape.s5, z / depth % shape.s5, z % depth, y, x};
  if (axes == 4) {
    to[2] = y;
    to[3] = x;
  }
  int from[5] = {0, 0, 0, 0, 0};
  for (int i = 0; i < axes; ++i) {  // axes that the layer doesn't name follow in order
    const int axis = i < shape.sd ? clamp(order[i], 0, 4) : ctz(unused);
    unused &= ~(1 << axis);
    from[axis] = to[i];
  }
  const int d = axes == 5 ? min(from[2], shape.s0 - 1) : 0;
  return (int3)(from[axes - 1], from[axes - 2],
                (min(from[0], shape.se - 1) * shape.s1 + min(from[1], shape.s1 - 1)) * shape.s0 +
                    d);
#elif defined(BODY_reshape_chw) || defined(BODY_reshape_hwc)
  const int d = z % shape.s9, c = z / shape.s9 % shape.sa, n = z / shape.s9 / shape.sa;
#ifdef BODY_reshape_chw  // in the order N, C, D, H, W
  int at = (((n * shape.sa + c) * shape.s9 + d) * shape.s8 + y) * shape.s7 + x;
  at = min(at, shape.s0 * shape.s1 * shape.s2 * shape.s3 * shape.s4 - 1);
  const int row = at / shape.s0;
  return (int3)(at % shape.s0, row % shape.s1, row / shape.s1);
#else  // in the order N, D, H, W, C
  int at = (((n * shape.s9 + d) * shape.s8 + y) * shape.s7 + x) * shape.sa + c;
  at = min(at, shape.s0 * shape.s1 * shape.s2 * shape.s3 * shape.s4 - 1);
  const int pixel = at / shape.s3, row = pixel / shape.s0, plane = row / shape.s1;
  return (int3)(pixel % shape.s0, row % shape.s1,
                (plane / shape.s2 * shape.s3 + at % shape.s3) * shape.s2 + plane % shape.s2);
#endif
#elif defined(BODY_tile_axis_hw) || defined(BODY_tile_common)
  const int d = z % shape.s7 % shape.s2, c = z / shape.s7 % shape.s8 % shape.s3;
  const int n = z / shape.s7 / shape.s8 % shape.s4;
  return (int3)(x % shape.s0, y % shape.s1, (n * shape.s3 + c) * shape.s2 + d);
#elif defined(BODY_rotate)  // quarter turns clockwise
  switch (shape.s8 & 3) {
    case 1: return (int3)(y, shape.s1 - 1 - x, z);
    case 2: return (int3)(shape.s0 - 1 - x, shape.s1 - 1 - y, z);
    case 3: return (int3)(shape.s0 - 1 - y, x, z);
    default: return (int3)(x, y, z);
  }
#else  // unfold: a plane for each tap of each channel, a row for each window
  const int taps = shape.sa * shape.sb, tap = z % taps;
  return (int3)(y % shape.s5 * shape.sd + tap % shape.sb * shape.sf - shape.s9,
                y / shape.s5 * shape.sc + tap / shape.sb * shape.se - shape.s8, z / taps);
#endif
}

kernel void ENTRY(SRC src, DST dst, int16 shape) {
#if defined(BODY_permute)
  const int2 in_pitch = shape.s23, out_pitch = shape.s67;
#elif defined(BODY_reshape_chw) || defined(BODY_reshape_hwc)
  const int2 in_pitch = shape.s56, out_pitch = shape.scd;
#elif defined(BODY_tile_axis_hw) || defined(BODY_tile_common)
  const int2 in_pitch = shape.s56, out_pitch = shape.s9a;
#elif defined(BODY_rotate)
  const int2 in_pitch = shape.s23, out_pitch = shape.s67;
#else
  const int2 in_pitch = shape.s34, out_pitch = shape.s67;
#endif
  const int x = ITEM(0), top = ITEM(1) * BLOCK_H, z = ITEM(2);
  for (int y = top; y < min(top + BLOCK_H, out_pitch.y / out_pitch.x); ++y) {
    float values[4];
    for (int i = 0; i < 4; ++i) {
      const int3 from = source(4 * x + i, y, z, shape);
      values[i] = element(src, from.x, from.y, from.z, in_pitch);
#ifdef BODY_unfold
      if (from.x < 0 || from.x >= shape.s0 || from.y < 0 || from.y >= shape.s1) values[i] = 0;
#endif
    }
    STORE4(vload4(0, values), dst, x, y, z, out_pitch);
  }
}

#endif
