// 16-bit floats, stored as their bits.
#pragma once

#include <bit>
#include <cstdint>

// Rounds to nearest, ties to even; NaN gives 0x7FFF.
uint16_t cpu_f32_to_f16(float value);

// Exact.
inline float cpu_f16_to_f32(uint16_t bits) {
  const uint32_t sign = uint32_t{bits & 0x8000u} << 16;
  const uint32_t magnitude = bits & 0x7FFFu;
  if (magnitude >= 0x7C00) {  // infinity and NaN
    return std::bit_cast<float>(sign | 0x7F800000u | (magnitude & 0x3FFu) << 13);
  }
  // Placed as if it had a 32-bit float's exponent range, then scaled into it:
  // subnormals come out right without a case of their own.
  const float scaled = std::bit_cast<float>(magnitude << 13) * 0x1p112f;
  return std::bit_cast<float>(std::bit_cast<uint32_t>(scaled) | sign);
}
