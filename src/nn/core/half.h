// 16-bit floats, stored as their bits.
#pragma once

#include <bit>
#include <cstdint>

// The conversions have no branches: the compiler makes vector code of loops over them.

// Rounds to nearest, ties to even; NaN gives 0x7FFF.
inline uint16_t kelp_f32_to_f16(float value) {
  const uint32_t bits = std::bit_cast<uint32_t>(value), magnitude = bits & 0x7FFFFFFF;
  const uint32_t normal = (magnitude - (112u << 23) + 0xFFF + (magnitude >> 13 & 1)) >> 13;
  // Below the smallest normal: the last bit of a sum with 0.5 stands for 2^-24.
  const uint32_t tiny =
      std::bit_cast<uint32_t>(std::bit_cast<float>(magnitude) + 0.5f) - 0x3F000000;
  uint32_t half = magnitude < 0x38800000 ? tiny : normal;
  half = magnitude >= 0x477FF000 ? 0x7C00 : half;  // 65520 and above
  half |= bits >> 16 & 0x8000;
  return static_cast<uint16_t>(magnitude > 0x7F800000 ? 0x7FFF : half);
}

// Whether the processor has arithmetic of 16-bit floats.
#if defined(__aarch64__)
bool cpu_computes_halves();
#else
constexpr bool cpu_computes_halves() { return false; }
#endif

// Exact.
inline float kelp_f16_to_f32(uint16_t bits) {
  const uint32_t sign = uint32_t{bits & 0x8000u} << 16, magnitude = uint32_t{bits & 0x7FFFu} << 13;
  // Placed as if it had a 32-bit float's exponent range, then scaled into it:
  // subnormals come out right without a case of their own.
  const uint32_t scaled = std::bit_cast<uint32_t>(std::bit_cast<float>(magnitude) * 0x1p112f);
  return std::bit_cast<float>(sign | (magnitude >= 0x0F800000 ? magnitude | 0x7F800000 : scaled));
}

// Rounds like an encoding and decoding.
inline float round_to_f16(float value) {
  const uint32_t bits = std::bit_cast<uint32_t>(value);
  const uint32_t sign = bits & 0x80000000, magnitude = bits & 0x7FFFFFFF;
  // To eleven bits, ties to even; below the smallest normal to a multiple of 2^-24.
  const uint32_t normal = (magnitude + 0xFFF + (magnitude >> 13 & 1)) & ~0x1FFFu;
  const uint32_t tiny = std::bit_cast<uint32_t>((std::bit_cast<float>(magnitude) + 0.5f) - 0.5f);
  uint32_t rounded = magnitude < 0x38800000 ? tiny : normal;
  rounded = magnitude >= 0x477FF000 ? (magnitude > 0x7F800000 ? 0x7FC00000 : 0x7F800000) : rounded;
  return std::bit_cast<float>(rounded | sign);
}

// a * b + c of numbers that 16 bits can hold, rounded once to such a number. The
// product is exact in 32 bits; the sum is rounded to odd there, so that rounding it
// again can't err.
inline float cpu_fma_f16(float a, float b, float c) {
  const float product = a * b, sum = product + c;
  const float kept = sum - product;
  const float rest = (product - (sum - kept)) + (c - kept);
  uint32_t bits = std::bit_cast<uint32_t>(sum);
  const uint32_t sign = bits & 0x80000000, other_sign = std::bit_cast<uint32_t>(rest) & 0x80000000;
  const uint32_t inexact = (rest != 0) & ((bits & 0x7F800000) != 0x7F800000) & ~bits & 1;
  bits += sign == other_sign ? inexact : 0 - inexact;
  return round_to_f16(std::bit_cast<float>(bits));
}
