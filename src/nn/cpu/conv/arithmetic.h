// How convolutions compute with each element type: what elements are widened to, and how
// a product joins a sum.
#pragma once

#include "nn/cpu/elements.h"
#include "nn/cpu/vec.h"

struct float_arithmetic {
  using value = float;
  static float from_element(float x) { return x; }
  static vec_f32 add_product(vec_f32 x, vec_f32 w, vec_f32 sum) { return vec_fma(x, w, sum); }
};

// 16-bit floats, widened: sums are rounded back after each step.
struct half_arithmetic {
  using value = float;
  static float from_element(f16 x) { return x; }
  static f16 to_element(float x) { return x; }
  static vec_f32 add_product(vec_f32 x, vec_f32 w, vec_f32 sum) { return vec_fma_f16(x, w, sum); }

  // For sums that round otherwise: floats of as many lanes.
  using wide = vec_f32;
  static wide widen(vec_f32 x) { return x; }
  static vec_f32 narrow(wide x) { return x; }  // of what 16 bits can hold
  static wide round(wide x) { return vec_round_f16(x); }
  static void store(wide x, f16* to, int count) {
    f16 all[vec_lanes];
    for (int i = 0; i < vec_lanes; ++i) all[i] = x[i];
    std::copy_n(all, count, to);
  }
};

// Signed numbers too: sums wrap.
template <typename Value>
struct wrapping_arithmetic {
  using value = Value;
  static Value from_element(uint8_t x) { return x; }
  static vec<Value> add_product(vec<Value> x, vec<Value> w, vec<Value> sum) { return sum + x * w; }
};
using integer_arithmetic = wrapping_arithmetic<uint32_t>;
