// Shape rules of the kinds that slide a kernel or multiply matrices.
#include "nn/core/shape_rules.h"

namespace {

enum pad_mode { explicit_pads = 0, same_size = 1, no_pads = 2, explicit_too = 3 };

// The words that describe the kernel along one axis.
struct axis_words {
  int kernel, stride, dilation, first_pad, second_pad;
};

// Brings the stored pads in line with the pad mode in word 9.
void update_pads(shape_rule_context& s, const axis_words& axis, i32 extent) {
  if (s.w(9) == same_size) {
    const pad_pair pads = same_size_pads(
        extent, effective_kernel(s.w(axis.kernel), s.w(axis.dilation)), s.w(axis.stride));
    s.set_w(axis.first_pad, pads.first);
    s.set_w(axis.second_pad, pads.second);
  } else if (s.w(9) == no_pads) {
    s.set_w(axis.first_pad, 0);
    s.set_w(axis.second_pad, 0);
  }
}

bool is_pad_mode(i32 mode) { return mode >= explicit_pads && mode <= explicit_too; }

i32 convolved(const shape_rule_context& s, const axis_words& axis, i32 extent) {
  return (s.w(axis.first_pad) + extent + s.w(axis.second_pad) -
          effective_kernel(s.w(axis.kernel), s.w(axis.dilation))) /
             s.w(axis.stride) +
         1;
}

constexpr axis_words rows = {14, 16, 18, 20, 22};
constexpr axis_words columns = {15, 17, 19, 21, 23};

}  // namespace

uint32_t infer_convolution(shape_rule_context& s) {
  const shape in = s.in();
  // Weights that come as an input say themselves how many channels they make.
  if (s.input_count() > 1 && s.const_count() == 0) s.set_w(13, s.in(1).n);
  if (!is_pad_mode(s.w(9))) return kelp_bad_argument;
  update_pads(s, rows, in.h);
  update_pads(s, columns, in.w);
  return s.set4(in.n, s.w(13), convolved(s, rows, in.h), convolved(s, columns, in.w));
}

uint32_t infer_deconvolution(shape_rule_context& s) {
  const shape in = s.in();
  if (!is_pad_mode(s.w(9))) return kelp_bad_argument;
  update_pads(s, rows, in.h);
  update_pads(s, columns, in.w);
  const auto spread = [&](const axis_words& axis, i32 extent, i32 extension) {
    return (extent - 1) * s.w(axis.stride) + (s.w(axis.kernel) - 1) * s.w(axis.dilation) -
           (s.w(axis.first_pad) + s.w(axis.second_pad)) + extension + 1;
  };
  return s.set4(in.n, s.w(13), spread(rows, in.h, s.byte(139) + s.byte(141)),
                spread(columns, in.w, s.byte(140) + s.byte(142)));
}

uint32_t infer_conv3d(shape_rule_context& s) {
  constexpr axis_words depth3 = {14, 17, 20, 25, 28};
  constexpr axis_words rows3 = {15, 18, 21, 23, 26};
  constexpr axis_words columns3 = {16, 19, 22, 24, 27};
  const shape in = s.in();
  if (!is_pad_mode(s.w(9))) return kelp_bad_argument;
  update_pads(s, rows3, in.h);
  update_pads(s, columns3, in.w);
  update_pads(s, depth3, in.d);
  return s.set({in.n, s.w(13), convolved(s, rows3, in.h), convolved(s, columns3, in.w),
                convolved(s, depth3, in.d)});
}

uint32_t infer_innerproduct(shape_rule_context& s) {
  const shape in = s.in();
  const i32 last_axis = s.w(17);
  if (in.w == last_axis) return s.set4(in.n, in.c, in.h, s.w(10));
  if (in.w == 1 && in.h == last_axis && in.c != 1) return kelp_bad_argument;
  return s.set4(in.n, s.w(13), s.w(14), s.w(15));
}

uint32_t infer_matmul(shape_rule_context& s) {
  const shape a = s.in(0);
  const shape b = s.in(s.input_count() - 1);
  const i32 mode = s.w(9), size = s.w(10);
  if (mode == 2) {
    return a.h == 1 && a.w == 1 ? s.set4(a.n, 1, 1, size) : s.set4(a.n, a.c, a.h, size);
  }
  if (mode == 1) return s.set4(a.n, a.c, size, a.w);
  if (mode != 0) return kelp_bad_argument;
  if (a.w == 1 && b.w == 1 && a.h == b.c) return s.set4(a.n, 1, a.c, b.h);
  return a.w == b.h ? s.set4(a.n, a.c, a.h, b.w) : uint32_t{kelp_bad_argument};
}

uint32_t infer_unfold(shape_rule_context& s) {
  const shape in = s.in();
  const i32 oh = convolved(s, {8, 10, 12, 14, 16}, in.h);
  const i32 ow = convolved(s, {9, 11, 13, 15, 17}, in.w);
  const i32 window = s.w(8) * in.c * s.w(9);
  if (s.w(18) != 0) return s.set4(in.n, window, oh, ow);
  if (s.w(19) == 0) return s.set4(in.n, window, oh * ow, 1);
  return s.set4(1, in.n, window, oh * ow);
}
