#include "nn/core/half.h"

#if defined(__aarch64__)
#include <asm/hwcap.h>
#include <sys/auxv.h>

bool cpu_computes_halves() {
  static const bool has = getauxval(AT_HWCAP) & HWCAP_ASIMDHP;
  return has;
}
#endif

uint16_t kelp_f32_to_f16(float value) {
  const uint32_t bits = std::bit_cast<uint32_t>(value);
  const uint32_t magnitude = bits & 0x7FFFFFFF;
  const auto sign = static_cast<uint16_t>(bits >> 16 & 0x8000);
  if (magnitude > 0x7F800000) return 0x7FFF;
  if (magnitude >= 0x477FF000) return sign | 0x7C00;  // 65520 and above
  if (magnitude <= 0x33000000) return sign;           // 2^-25 and below
  const uint32_t exponent = magnitude >> 23;
  const bool normal = exponent > 112;
  const uint32_t mantissa = normal ? magnitude - (112u << 23) : (magnitude & 0x7FFFFF) | 0x800000;
  const uint32_t shift = normal ? 13 : 126 - exponent;
  const uint32_t kept = mantissa >> shift, rest = mantissa & ((1u << shift) - 1);
  const uint32_t half = 1u << (shift - 1);
  // A carry runs on into the exponent, as it should.
  return static_cast<uint16_t>(sign | (kept + (rest > half || (rest == half && (kept & 1)))));
}
