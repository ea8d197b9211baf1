// Vectors of floats as wide as the processor's, with fused multiply-add. Results
// don't depend on the width: lanes never mix.
#pragma once

#include <cstring>

#if defined(__AVX2__)
constexpr int vec_lanes = 8;
#else
constexpr int vec_lanes = 4;
#endif

typedef float vec_f32 __attribute__((vector_size(vec_lanes * sizeof(float))));

inline vec_f32 vec_load(const float* from) {
  vec_f32 v;
  std::memcpy(&v, from, sizeof v);
  return v;
}

inline void vec_store(float* to, vec_f32 v) { std::memcpy(to, &v, sizeof v); }

inline vec_f32 vec_all(float value) { return vec_f32{} + value; }

// a * b + c with one rounding: the compiler makes one instruction of the loop.
inline vec_f32 vec_fma(vec_f32 a, vec_f32 b, vec_f32 c) {
  vec_f32 r;
  for (int i = 0; i < vec_lanes; ++i) r[i] = __builtin_fmaf(a[i], b[i], c[i]);
  return r;
}
