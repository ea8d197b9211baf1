// Sums in four lanes: for results that must come out the same on every processor,
// whatever its vectors' width.
#pragma once

#include <cstring>

typedef float f32x4 __attribute__((vector_size(16)));

inline f32x4 load4(const float* from) {
  f32x4 v;
  std::memcpy(&v, from, sizeof v);
  return v;
}

inline f32x4 fma4(f32x4 a, f32x4 b, f32x4 c) {
  f32x4 r;
  for (int i = 0; i < 4; ++i) r[i] = __builtin_fmaf(a[i], b[i], c[i]);
  return r;
}

// The two orders in which lanes are added up.
inline float sum_folded(f32x4 v) { return (v[0] + v[2]) + (v[1] + v[3]); }
inline float sum_in_turn(f32x4 v) { return v[0] + ((v[1] + v[2]) + v[3]); }
