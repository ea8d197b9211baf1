// Normalisation. Mean and deviation (with epsilon in it) lie in buffers, the statistics
// of group i at i times their pitch.

#if defined(BODY_instance_norm_step0)

// A work group goes over shape.s6 planes, whose statistics are one.
kernel void ENTRY(SRC src, global ELEMENT* mean, global ELEMENT* deviation, float epsilon,
                  int8 shape, local float* parts, local float* parts2) {
  const int texels = blocks(shape.s0, 4), rows = shape.s6 * shape.s1, group = ITEM(1);
  const float count = (float)rows * shape.s0;
  float center = 0, spread = 0;
  for (int pass = 0; pass < 2; ++pass) {
    float4 all = 0;
    for (int i = get_local_id(0); i < rows * texels; i += get_local_size(0)) {
      const int x = i % texels, y = i / texels % shape.s1, z = i / texels / shape.s1;
      const float4 texel = LOAD4(src, x, y, group * shape.s6 + z, shape.s23) - center;
      all += inside(pass ? texel * texel : texel, shape.s0 - 4 * x);
    }
    const float sum = combine(pass ? parts2 : parts, sum4(all), 0) / count;
    if (pass) {
      spread = sum;
    } else {
      center = sum;
    }
  }
  if (get_local_id(0)) return;
  PUT(center, mean, group * shape.s4);
  PUT(sqrt(spread + epsilon), deviation, group * shape.s5);
}

#elif defined(BODY_layer_norm_w_step0)

// Each row for itself: row y of plane z has its statistics at z * pitch + y.
kernel void ENTRY(SRC src, global ELEMENT* mean, global ELEMENT* deviation, float epsilon,
                  int8 shape) {
  const int y = ITEM(0), z = ITEM(1);
  float center = 0, spread = 0;
  for (int pass = 0; pass < 2; ++pass) {
    float4 all = 0;
    for (int x = 0; 4 * x < shape.s0; ++x) {
      const float4 texel = LOAD4(src, x, y, z, shape.s23) - center;
      all += inside(pass ? texel * texel : texel, shape.s0 - 4 * x);
    }
    const float sum = sum4(all) / shape.s0;
    if (pass) {
      spread = sum;
    } else {
      center = sum;
    }
  }
  PUT(center, mean, z * shape.s4 + y);
  PUT(sqrt(spread + epsilon), deviation, z * shape.s5 + y);
}

#elif defined(BODY_instance_norm_step1) || defined(BODY_layer_norm_w_step1)

// Layers may come without slopes.
kernel void ENTRY(SRC src, DST dst, VECTOR mean, VECTOR deviation, VECTOR factors, VECTOR bias,
                  VECTOR slope, float limit, int16 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int channel = z / shape.s2 % shape.s3;
#ifdef BODY_layer_norm_w_step1  // constants for each column
  const int center = z * shape.s6 + y, spread = z * shape.s7 + y;
  const float4 factor = GET4(factors, 4 * x), start = GET4(bias, 4 * x);
#else
  const int center = z / max(shape.sb, 1) * shape.s6, spread = z / max(shape.sb, 1) * shape.s7;
  const float factor = GET(factors, channel * shape.s8), start = GET(bias, channel * shape.s9);
#endif
  const float4 value =
      (LOAD4(src, x, y, z, shape.s01) - GET(mean, center)) / GET(deviation, spread);
  const float negative = shape.sc && slope ? GET(slope, channel * shape.sa) : 0;
  STORE4(activate(value * factor + start, negative, limit, shape.sc), dst, x, y, z, shape.s45);
}

#elif defined(BODY_mad_in)

// The normalised first source times the second plus the third.
kernel void ENTRY(SRC src, SRC factors, SRC offsets, DST dst, VECTOR mean, VECTOR deviation,
                  VECTOR weight, VECTOR bias, VECTOR slope, int active, float limit, int16 shape) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int channel = z / shape.s6 % shape.s7, group = z / max(shape.sf, 1);
  float4 value = (LOAD4(src, x, y, z, shape.s01) - GET(mean, group * shape.sa)) /
                 GET(deviation, group * shape.sb);
  value = value * GET(weight, channel * shape.sc) + GET(bias, channel * shape.sd);
  value = value * LOAD4(factors, x, y, z, shape.s23) + LOAD4(offsets, x, y, z, shape.s45);
  const float negative = active ? GET(slope, channel * shape.se) : 0;
  STORE4(activate(value, negative, limit, active), dst, x, y, z, shape.s89);
}

#else  // across the channels of each position; the first channel's item does them all

#if defined(BODY_max_select_norm_step0)
kernel void ENTRY(SRC src, DST dst, float threshold, float epsilon, int8 shape) {
  const int channels = shape.s0, depth = 1;
  const int2 in_pitch = shape.s12, out_pitch = shape.s45;
#elif defined(BODY_max_select_norm_step1)
kernel void ENTRY(SRC src, DST dst, float epsilon, int8 shape) {
  const int channels = shape.s0, depth = 1;
  const int2 in_pitch = shape.s12, out_pitch = shape.s45;
#else
kernel void ENTRY(SRC src, DST dst, int8 shape, float2 settings) {
  const int channels = shape.s1, depth = shape.s0;
  const int2 in_pitch = shape.s23, out_pitch = shape.s45;
  const float exponent = settings.x, epsilon = settings.y;
#endif
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  if (z / depth % channels) return;
#ifdef BODY_max_select_norm_step0
  float4 all = -FLT_MAX;
#else
  float4 all = 0;
#endif
  for (int c = 0; c < channels; ++c) {
    const float4 value = LOAD4(src, x, y, z + c * depth, in_pitch);
#if defined(BODY_max_select_norm_step0)
    all = fmax(all, value);
#elif defined(BODY_max_select_norm_step1)
    all += value;
#else
    all += pow(fabs(value), (float4)exponent);
#endif
  }
  all += epsilon;
#ifdef BODY_normalizenn_axis_c
  all = pow(all, (float4)(1 / exponent));
#endif
  for (int c = 0; c < channels; ++c) {
    float4 value = LOAD4(src, x, y, z + c * depth, in_pitch) / all;
#ifdef BODY_max_select_norm_step0
    value = select((float4)0, value, value > threshold);
#endif
    STORE4(value, dst, x, y, z + c * depth, out_pitch);
  }
}

#endif
