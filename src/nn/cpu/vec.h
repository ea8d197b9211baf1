// Vectors of floats as wide as the processor's, with fused multiply-add. Results
// don't depend on the width: lanes never mix.
#pragma once

#include <cstring>
#include <utility>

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

inline vec_f32 vec_all(float value) {
  vec_f32 r;
  for (int i = 0; i < vec_lanes; ++i) r[i] = value;
  return r;
}

// a * b + c with one rounding: the compiler makes one instruction of the loop.
inline vec_f32 vec_fma(vec_f32 a, vec_f32 b, vec_f32 c) {
  vec_f32 r;
  for (int i = 0; i < vec_lanes; ++i) r[i] = __builtin_fmaf(a[i], b[i], c[i]);
  return r;
}

// Calls body(0) to body(count - 1), each index a constant: arrays that only such
// loops touch stay in registers.
template <int count, typename Body>
inline __attribute__((always_inline)) void unrolled(Body&& body) {
  [&]<int... i>(std::integer_sequence<int, i...>) __attribute__((always_inline)) {
    (body(std::integral_constant<int, i>{}), ...);
  }
  (std::make_integer_sequence<int, count>{});
}
