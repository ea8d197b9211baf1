// Vectors as wide as the processor's, with fused multiply-add. Results don't depend on
// the width: lanes never mix.
#pragma once

#include <cstdint>
#include <cstring>
#include <utility>

#include "nn/core/half.h"

#if defined(__AVX2__)
#include <immintrin.h>
constexpr int vec_bytes = 32;
#else
#if defined(__aarch64__)
#include <arm_neon.h>
#endif
constexpr int vec_bytes = 16;
#endif

template <typename Value>
constexpr int lanes_of = vec_bytes / sizeof(Value);
constexpr int vec_lanes = lanes_of<float>;

template <typename Value>
struct vector_of {
  typedef Value type __attribute__((vector_size(vec_bytes)));
};
template <typename Value>
using vec = typename vector_of<Value>::type;
using vec_f32 = vec<float>;

template <typename Value>
vec<Value> vec_load(const Value* from) {
  vec<Value> v;
  std::memcpy(&v, from, sizeof v);
  return v;
}

template <typename Value>
void vec_store(Value* to, vec<Value> v) {
  std::memcpy(to, &v, sizeof v);
}

template <typename Value>
vec<Value> vec_all(Value value) {
  // Listed, as compilers make one instruction of this only.
  return [&]<int... i>(std::integer_sequence<int, i...>) {
    return vec<Value>{(static_cast<void>(i), value)...};
  }
  (std::make_integer_sequence<int, lanes_of<Value>>{});
}

// a * b + c with one rounding.
inline vec_f32 vec_fma(vec_f32 a, vec_f32 b, vec_f32 c) {
#if defined(__AVX2__)
  return _mm256_fmadd_ps(a, b, c);
#elif defined(__aarch64__)
  return vfmaq_f32(c, a, b);
#else
  for (int i = 0; i < vec_lanes; ++i) c[i] = __builtin_fmaf(a[i], b[i], c[i]);
  return c;
#endif
}

// Floats from the bits of as many halves.
inline vec_f32 vec_load_f16(const uint16_t* from) {
#if defined(__F16C__)
  return _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
#elif defined(__aarch64__)
  return vcvt_f32_f16(vreinterpret_f16_u16(vld1_u16(from)));
#else
  vec_f32 v;
  for (int i = 0; i < vec_lanes; ++i) v[i] = kelp_f16_to_f32(from[i]);
  return v;
#endif
}

// To numbers that 16 bits can hold, like round_to_f16().
inline vec_f32 vec_round_f16(vec_f32 v) {
#if defined(__F16C__)
  return _mm256_cvtph_ps(_mm256_cvtps_ph(v, _MM_FROUND_TO_NEAREST_INT));
#elif defined(__aarch64__)
  return vcvt_f32_f16(vcvt_f16_f32(v));
#else
  for (int i = 0; i < vec_lanes; ++i) v[i] = round_to_f16(v[i]);
  return v;
#endif
}

// a * b + c of such numbers, rounded once. The product is exact in 32 bits; the sum is
// rounded to odd there, so that rounding it again can't err.
inline vec_f32 vec_fma_f16(vec_f32 a, vec_f32 b, vec_f32 c) {
#if defined(__F16C__)
  // Rounding a float again errs only from the middle between two halves.
  const vec_f32 simple = _mm256_fmadd_ps(a, b, c), rounded = vec_round_f16(simple);
  const auto ends_in_zeros = (__m256i)(((vec<int32_t>)simple & 0xFFF) == 0);
  const auto changed = (__m256i)(rounded != simple);
  if (_mm256_testz_si256(ends_in_zeros, changed)) [[likely]]
    return rounded;
#endif
  const vec_f32 product = a * b, sum = product + c;
  const vec_f32 kept = sum - product;
  const vec_f32 rest = (product - (sum - kept)) + (c - kept);
  const auto bits = (vec<int32_t>)sum, rest_bits = (vec<int32_t>)rest;
  // Not where the sum isn't finite: there the rest isn't a number.
  const vec<int32_t> inexact = (vec_f32)(rest_bits & 0x7FFFFFFF) > 0;
  const vec<int32_t> toward_zero = bits + (inexact & ((bits ^ rest_bits) >> 31));
  return vec_round_f16((vec_f32)(toward_zero | (inexact & 1)));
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
