// Sums of weighted windows with Arm's arithmetic of 16-bit floats. This file alone is
// compiled for processors that have it: call nothing here before cpu_computes_halves().
#if defined(__aarch64__)
#include <arm_neon.h>

#include "nn/cpu/conv/windows.h"

namespace {

struct arm_half_arithmetic {
  using value = float;
  static vec_f32 add_product(vec_f32 x, vec_f32 w, vec_f32 sum) {
    return vcvt_f32_f16(vfma_f16(vcvt_f16_f32(sum), vcvt_f16_f32(x), vcvt_f16_f32(w)));
  }
};

}  // namespace

template <>
row_function<float> find_row_function<native_half_arithmetic>(int wanted) {
  return find_row_function<arm_half_arithmetic>(wanted);
}
#endif
