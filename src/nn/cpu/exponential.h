// The exponential function of the runtime: the same on every processor, and without
// branches, so that the compiler makes vector code of loops over it.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

// e^x from 2^whole * e^rest, with a polynomial for the rest. Right to about six digits;
// results stay finite.
inline float exponential(float x) {
  constexpr float limit = 88.3762626647949f, log2_e = 1.44269504f, ln_2 = 0.693147182f;
  x = x > limit ? limit : x;
  x = x < -limit ? -limit : x;
  const float whole = std::floor(__builtin_fmaf(x, log2_e, 0.5f));
  const float rest = __builtin_fmaf(whole, -ln_2, x);
  float p = __builtin_fmaf(1.9875691e-4f, rest, 1.3981999e-3f);
  p = __builtin_fmaf(p, rest, 8.3334519e-3f);
  p = __builtin_fmaf(p, rest, 4.1665796e-2f);
  p = __builtin_fmaf(p, rest, 1.6666666e-1f);
  p = __builtin_fmaf(p, rest, 0.5f);
  const float power = std::bit_cast<float>((static_cast<int32_t>(whole) + 127) << 23);
  return __builtin_fmaf(p, rest * rest, rest + 1) * power;
}
