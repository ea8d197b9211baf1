// This file alone is compiled for processors that compute with 16-bit floats. Whatever the
// linker could share with other files must not need them: its templates take types of its own.
#include "nn/cpu/conv/arm_halves.h"

#if defined(__aarch64__)
#include <arm_neon.h>

#include "nn/cpu/conv/plane_convolution.h"

namespace {

// Eight to a vector.
struct arm_half_arithmetic {
  using value = __fp16;
  using vector = vec<__fp16>;
  static __fp16 from_element(f16 x) { return std::bit_cast<__fp16>(x.bits); }
  static f16 to_element(__fp16 x) { return half_of(std::bit_cast<uint16_t>(x)); }
  static vector add_product(vector x, vector w, vector sum) {
    return (vector)vfmaq_f16((float16x8_t)sum, (float16x8_t)x, (float16x8_t)w);
  }

  typedef float wide __attribute__((vector_size(32)));
  static wide widen(vector x) { return __builtin_convertvector(x, wide); }
  static vector narrow(wide x) { return __builtin_convertvector(x, vector); }
  static wide round(wide x) { return widen(narrow(x)); }
  static void store(wide x, f16* to, int count) {
    const vector halves = narrow(x);
    std::memcpy(static_cast<void*>(to), &halves, count * sizeof(f16));
  }

 private:
  static f16 half_of(uint16_t bits) {
    f16 half;
    half.bits = bits;
    return half;
  }
};
using convolution = plane_convolution<f16, arm_half_arithmetic>;

struct widened_arithmetic {
  using value = float;
  static vec_f32 add_product(vec_f32 x, vec_f32 w, vec_f32 sum) {
    return vcvt_f32_f16(vfma_f16(vcvt_f16_f32(sum), vcvt_f16_f32(x), vcvt_f16_f32(w)));
  }
};

}  // namespace

uint64_t arm_half_scratch_bytes(const conv_args<f16>& args) {
  return convolution(args).scratch_bytes();
}
void convolve_arm_halves(const conv_args<f16>& args, void* scratch) {
  convolution(args).run(scratch);
}

template <>
row_function<float> find_row_function<arm_half_products>(int wanted) {
  return find_row_function<widened_arithmetic>(wanted);
}

#else  // never called
uint64_t arm_half_scratch_bytes(const conv_args<f16>&) { return 0; }
void convolve_arm_halves(const conv_args<f16>&, void*) {}
#endif
