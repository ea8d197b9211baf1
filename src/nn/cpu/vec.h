// Vectors as wide as the processor's, with fused multiply-add. Results don't depend on
// the width: lanes never mix.
#pragma once

#include <cstring>
#include <utility>

#if defined(__AVX2__)
constexpr int vec_lanes = 8;
#else
constexpr int vec_lanes = 4;
#endif

// A vector of 32-bit values.
template <typename Value>
struct vector_of {
  typedef Value type __attribute__((vector_size(vec_lanes * sizeof(Value))));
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
#if defined(__AVX2__)
  return vec<Value>{value, value, value, value, value, value, value, value};
#else
  return vec<Value>{value, value, value, value};
#endif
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
