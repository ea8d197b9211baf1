// The window that convolutions and transposed convolutions move over their input: both
// kinds keep it in the same words.
#pragma once

#include "nn/core/shape.h"

struct layer_window {
  explicit layer_window(const shape_rule_context& s)
      : group(s.w(12).v),
        kernel_h(s.w(14).v),
        kernel_w(s.w(15).v),
        stride_h(s.w(16).v),
        stride_w(s.w(17).v),
        dilation_h(s.w(18).v),
        dilation_w(s.w(19).v),
        pad_top(s.w(20).v),
        pad_left(s.w(21).v),
        pad_bottom(s.w(22).v),
        pad_right(s.w(23).v),
        bias_term(s.w(24).v) {}

  int group;
  int kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
  int pad_top, pad_left, pad_bottom, pad_right;
  int bias_term;
};
