// One tensor element by element, some with constants for each channel.

#if defined(BODY_scale)

// The operand's four values for a texel; an axis of extent 1 serves the whole output.
float4 operand(VECTOR values, int4 size, int width, int2 pitch, int x, int y, int4 at) {
  const int n = size.x == 1 ? 0 : at.x, c = size.y == 1 ? 0 : at.y, d = size.z == 1 ? 0 : at.z;
  const int row = ((n * size.y + c) * size.z + d) * pitch.y + (size.w == 1 ? 0 : y) * pitch.x;
  return width == 1 ? (float4)GET(values, row) : GET4(values, row + 4 * x);
}

kernel void ENTRY(SRC src, DST dst, VECTOR factors, VECTOR bias, VECTOR slope, float limit,
                  int16 shape, int16 sizes) {
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const int depth = shape.s2, channels = shape.s3, operands = sizes.sd;
  const int4 at = (int4)(z / depth / channels, z / depth % channels, z % depth, 0);
  float4 value = LOAD4(src, x, y, z, shape.s01);
  if (operands < 2) {
    value *= operand(factors, (int4)(shape.sef, sizes.s01), sizes.s2, shape.s67, x, y, at);
  }
  if (operands == 0 || operands == 2 || operands == 3) {
    value += operand(bias, sizes.s3456, sizes.s7, shape.s89, x, y, at);
  }
  const float factor = shape.sc ? GET(slope, at.y * shape.sb) : 0;
  STORE4(activate(value, factor, limit, shape.sc), dst, x, y, z, shape.s45);
}

#elif defined(BODY_relu) || defined(BODY_clamp) || defined(BODY_gman)

#if defined(BODY_relu)
kernel void ENTRY(SRC src, DST dst, VECTOR slope, float limit, int8 shape) {
#else  // of clamp the upper and the lower bounds, of gman the factors and what goes off
kernel void ENTRY(SRC src, DST dst, VECTOR first, VECTOR second, int8 shape) {
#endif
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  float4 value = LOAD4(src, x, y, z, shape.s01);
#if defined(BODY_gman)
  const int channel = z % ((int)get_global_size(2) / max(shape.s6, 1));  // s6: images in the batch
  value = value * GET(first, channel * shape.s4) - GET(second, channel * shape.s5);
  STORE4(value, dst, x, y, z, shape.s23);
#else
  const int channel = z / shape.s2 % shape.s3;
#if defined(BODY_relu)
  value = activate(value, GET(slope, channel * shape.s7), limit, 1);
#else
  value = fmin(fmax(value, GET(second, channel * shape.s7)), GET(first, channel * shape.s6));
#endif
  STORE4(value, dst, x, y, z, shape.s45);
#endif
}

#else

#if defined(BODY_elu)
kernel void ENTRY(SRC src, DST dst, float alpha, int4 shape) {
#elif defined(BODY_hardsigmoid)
kernel void ENTRY(SRC src, DST dst, int4 shape, float alpha, float beta) {
#elif defined(BODY_math_function)
kernel void ENTRY(SRC src, DST dst, float exponent, int8 shape) {
#else
kernel void ENTRY(SRC src, DST dst, int4 shape) {
#endif
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
  const float4 v = LOAD4(src, x, y, z, shape.s01);
#if defined(BODY_sigmoid)
  const float4 value = 1 / (1 + exp(-v));
#elif defined(BODY_tanh)
  const float4 value = tanh(v);
#elif defined(BODY_softplus)
  const float4 value = fmax(v, 0) + log1p(exp(-fabs(v)));
#elif defined(BODY_hardswish)
  const float4 value = v * clamp(v + 3, 0.0f, 6.0f) / 6;
#elif defined(BODY_gelu)
  const float4 value = 0.5f * v * (1 + erf(v * M_SQRT1_2_F));
#elif defined(BODY_gelu_tanh)
  const float4 value = 0.5f * v * (1 + tanh(0.7978845608f * (v + 0.044715f * v * v * v)));
#elif defined(BODY_elu)
  const float4 value = select(alpha * expm1(v), v, v >= 0);
#elif defined(BODY_hardsigmoid)
  const float4 value = clamp(alpha * v + beta, 0.0f, 1.0f);
#elif defined(BODY_math_function)
  float4 value;
  switch (shape.s4) {
    case 0: value = exp(v); break;
    case 1: value = log(v); break;
    case 2: value = -v; break;
    case 3: value = sqrt(v); break;
    case 4: value = fabs(v); break;
    default: value = pow(v, (float4)exponent);
  }
#endif
  STORE4(value, dst, x, y, z, shape.s23);
}

#endif
