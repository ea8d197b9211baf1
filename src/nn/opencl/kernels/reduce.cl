// Reductions along an axis, and soft-max.

#if defined(BODY_softmax_axis_c) || defined(BODY_softmax_axis_h) || defined(BODY_softmax_axis_w)

// The first item of an axis computes all of it: the others would read it all as well.
kernel void ENTRY(SRC src, DST dst, int16 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
#if defined(BODY_softmax_axis_w)
  const int position = x, length = blocks(shape.s0, 4);
  const int3 step = (int3)(1, 0, 0);
#elif defined(BODY_softmax_axis_h)
  const int position = y, length = shape.s1;
  const int3 step = (int3)(0, 1, 0);
#else
  const int position = z / shape.s2 % shape.s3, length = shape.s3;
  const int3 step = (int3)(0, 0, shape.s2);
#endif
  if (position) return;

  float4 largest = -FLT_MAX, sum = 0;
  for (int i = 0; i < length; ++i) {
    const int3 at = (int3)(x, y, z) + i * step;
    const float4 texel = LOAD4(src, at.x, at.y, at.z, shape.s45);
#ifdef BODY_softmax_axis_w
    largest = select(largest, fmax(largest, texel), 4 * i + LANES < shape.s0);
#else
    largest = fmax(largest, texel);
#endif
  }
#ifdef BODY_softmax_axis_w
  largest = max4(largest);
#endif
  for (int i = 0; i < length; ++i) {
    const int3 at = (int3)(x, y, z) + i * step;
    const float4 share = exp(LOAD4(src, at.x, at.y, at.z, shape.s45) - largest);
#ifdef BODY_softmax_axis_w
    sum += inside(share, shape.s0 - 4 * i);
#else
    sum += share;
#endif
  }
#ifdef BODY_softmax_axis_w
  sum = sum4(sum);
#endif
  for (int i = 0; i < length; ++i) {
    const int3 at = (int3)(x, y, z) + i * step;
    const float4 share = exp(LOAD4(src, at.x, at.y, at.z, shape.s45) - largest) / sum;
    STORE4(share, dst, at.x, at.y, at.z, shape.sab);
  }
}

#elif defined(BODY_softmax_axis_w_reduce)

// A group goes over a row.
kernel void ENTRY(SRC src, DST dst, int16 shape, local float* parts) {
  const int y = ITEM(1), z = ITEM(2);
  const int first = get_local_id(0), step = get_local_size(0), texels = blocks(shape.s0, 4);
  float4 all = -FLT_MAX;
  for (int x = first; x < texels; x += step) {
    all = select(all, fmax(all, LOAD4(src, x, y, z, shape.s45)), 4 * x + LANES < shape.s0);
  }
  const float largest = combine(parts, max4(all), 1);
  all = 0;
  for (int x = first; x < texels; x += step) {
    all += inside(exp(LOAD4(src, x, y, z, shape.s45) - largest), shape.s0 - 4 * x);
  }
  const float sum = combine(parts, sum4(all), 0);
  for (int x = first; x < texels; x += step) {
    STORE4(exp(LOAD4(src, x, y, z, shape.s45) - largest) / sum, dst, x, y, z, shape.sab);
  }
}

#elif defined(BODY_topk)

// The largest k of each column, the first of equal ones first. `positions` and `values`
// hold them in order.
kernel void ENTRY(VECTOR src, global ELEMENT* dst, global ELEMENT* indexes, int16 shape, int k,
                  local int* positions, local float* values) {
  const int x = ITEM(1), z = ITEM(2);
  int found = 0;
  for (int y = 0; y < shape.s8; ++y) {
    const float value = GET(src, OFFSET(x, y, z, shape.s01));
    int at = found;
    while (at > 0 && value > values[at - 1]) --at;
    if (at == k) continue;
    found = min(found + 1, k);
    for (int i = found - 1; i > at; --i) {
      values[i] = values[i - 1];
      positions[i] = positions[i - 1];
    }
    values[at] = value;
    positions[at] = y;
  }
  for (int i = 0; i < found; ++i) {
    const int to = OFFSET(x, i, z, shape.s67);
    PUT(values[i], dst, OFFSET(x, i, z, shape.s45));
    if (shape.s9) {
      PUT((float)positions[i], indexes, to);
    } else {
      ((global int*)indexes)[to] = positions[i];
    }
  }
}

#elif defined(BODY_reduce_mean_axis_c) || defined(BODY_reduce_max_axis_c) || \
    defined(BODY_reduce_min_axis_c) || defined(BODY_reduce_prod_axis_c)

// Only the mean uses the factor.
kernel void ENTRY(SRC src, DST dst, float factor, int8 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int first = z / shape.s2 * shape.s2 * shape.s3 + z % shape.s2;
  float4 all = LOAD4(src, x, y, first, shape.s45);
  for (int c = 1; c < shape.s3; ++c) {
    const float4 texel = LOAD4(src, x, y, first + c * shape.s2, shape.s45);
#if defined(BODY_reduce_mean_axis_c)
    all += texel;
#elif defined(BODY_reduce_max_axis_c)
    all = fmax(all, texel);
#elif defined(BODY_reduce_min_axis_c)
    all = fmin(all, texel);
#else
    all *= texel;
#endif
  }
#ifdef BODY_reduce_mean_axis_c
  all *= factor;
#endif
  STORE4(all, dst, x, y, z, shape.s67);
}

#else  // positions of extremes; the first of equal ones

#if defined(BODY_argmin_axis_c) || defined(BODY_argmin_axis_dhw)
#define SIGN -1
#else
#define SIGN 1
#endif

// Writes integers, into a tensor of them or of floats.
void store_indexes(int4 value, DST dst, int x, int y, int z, int2 pitch, int floats) {
  if (floats) {
    STORE4(convert_float4(value), dst, x, y, z, pitch);
  } else {
#ifdef IMAGE
    write_imagei(dst, (int4)(x, y, z, 0), value);
#else
    vstore4(value, 0, (global int*)dst + OFFSET(4 * x, y, z, pitch));
#endif
  }
}

#if defined(BODY_argmax_axis_c) || defined(BODY_argmin_axis_c)

kernel void ENTRY(SRC src, DST dst, int16 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2), depth = shape.s2;
  float4 largest = -FLT_MAX;
  int4 position = 0;
  for (int c = 0; c < shape.s3; ++c) {
    const int from = (z / depth * shape.s3 + c) * depth + z % depth;
    const float4 value = SIGN * LOAD4(src, x, y, from, shape.s45);
    position = select(position, (int4)c, value > largest);
    largest = fmax(largest, value);
  }
  store_indexes(position, dst, x, y, z, shape.sab, shape.sc);
}

#else

// A group goes over the rows of a channel and writes depth, row and column.
kernel void ENTRY(SRC src, DST dst, int16 shape, local int4* positions, local float* values) {
  const int item = get_local_id(0), step = get_local_size(0);
  const int channel = ITEM(2) * shape.s3 + ITEM(1);
  float largest = -FLT_MAX;
  int position = 0;  // in the channel's elements
  for (int row = item; row < shape.s2 * shape.s1; row += step) {
    for (int x = 0; x < shape.s0; ++x) {
      const float value = SIGN * LOAD(src, x, row % shape.s1, channel * shape.s2 + row / shape.s1,
                                      shape.s45);
      if (value <= largest) continue;
      largest = value;
      position = row * shape.s0 + x;
    }
  }
  values[item] = largest;
  positions[item] = position;
  barrier(CLK_LOCAL_MEM_FENCE);
  if (item) return;
  for (int i = 1; i < step; ++i) {
    if (values[i] < largest || (values[i] == largest && positions[i].x >= position)) continue;
    largest = values[i];
    position = positions[i].x;
  }
  const int row = position / shape.s0;
  store_indexes((int4)(row / shape.s1, row % shape.s1, position % shape.s0, 0), dst, 0, 0, channel,
                shape.sab, shape.sc);
}

#endif
#endif
