// Element types on the way in and out. Values are taken as they are, without a scale.

#if defined(BODY_input) || defined(BODY_output)

kernel void ENTRY() {}  // tensors of the caller's type need no kernel

#else

#ifndef IMAGE  // buffers tell no types
#if defined(BODY_float2half)
#define READ(src, i) vload4(0, (global const float*)(src) + (i))
#define WRITE(value, dst, i) vstore_half4(value, 0, (global half*)(dst) + (i))
#elif defined(BODY_half2float)
#define READ(src, i) vload_half4(0, (global const half*)(src) + (i))
#define WRITE(value, dst, i) vstore4(value, 0, (global float*)(dst) + (i))
#endif
#endif

#if defined(BODY_uchar2dt)
kernel void ENTRY(global const uchar* src, DST dst, int4 shape) {
#elif defined(BODY_ushort2dt)
kernel void ENTRY(global const ushort* src, DST dst, int4 shape) {
#elif defined(BODY_dt2uchar)
kernel void ENTRY(SRC src, global uchar* dst, int4 shape) {
#elif defined(BODY_dt2ushort)
kernel void ENTRY(SRC src, global ushort* dst, int4 shape) {
#else
kernel void ENTRY(SRC src, DST dst, int4 shape) {
#endif
  const int x = ITEM(0), y = ITEM(1), z = ITEM(2);
#if defined(BODY_uchar2dt) || defined(BODY_ushort2dt)
  const float4 value = convert_float4(vload4(0, src + OFFSET(4 * x, y, z, shape.s01)));
#elif defined(READ)
  const float4 value = READ(src, OFFSET(4 * x, y, z, shape.s01));
#else
  const float4 value = LOAD4(src, x, y, z, shape.s01);
#endif

#if defined(BODY_dt2uchar)
  vstore4(convert_uchar4_sat_rtz(value), 0, dst + OFFSET(4 * x, y, z, shape.s23));
#elif defined(BODY_dt2ushort)
  vstore4(convert_ushort4_sat_rtz(value), 0, dst + OFFSET(4 * x, y, z, shape.s23));
#elif defined(WRITE)
  WRITE(value, dst, OFFSET(4 * x, y, z, shape.s23));
#else
  STORE4(value, dst, x, y, z, shape.s23);
#endif
}

#endif
