// Sums in four lanes: for results that must come out the same on every processor,
// whatever its vectors' width.
#pragma once

#include <cstring>

#if defined(__FMA__)
#include <immintrin.h>
#elif defined(__aarch64__)
#include <arm_neon.h>
#endif

typedef float f32x4 __attribute__((vector_size(16)));

inline f32x4 load4(const float* from) {
  f32x4 v;
  std::memcpy(&v, from, sizeof v);
  return v;
}

inline f32x4 fma4(f32x4 a, f32x4 b, f32x4 c) {
#if defined(__FMA__)
  return _mm_fmadd_ps(a, b, c);
#elif defined(__aarch64__)
  return vfmaq_f32(c, a, b);
#else
  for (int i = 0; i < 4; ++i) c[i] = __builtin_fmaf(a[i], b[i], c[i]);
  return c;
#endif
}

// The two orders in which lanes are added up.
inline float sum_folded(f32x4 v) { return (v[0] + v[2]) + (v[1] + v[3]); }
inline float sum_in_turn(f32x4 v) { return v[0] + ((v[1] + v[2]) + v[3]); }
