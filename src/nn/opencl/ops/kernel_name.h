// Names of kernels that were made for a layer's parameters.
#pragma once

#include <cstdio>

#include "nn/core/layers.h"

// "conv_k3x3_s1x1_d1x1" for the format "conv_k%dx%d_s%dx%d_d%dx%d".
class ocl_kernel_name {
 public:
  template <typename... Numbers>
  explicit ocl_kernel_name(const char* format, Numbers... numbers) {
    std::snprintf(text_, sizeof text_, format, numbers...);
  }
  operator const char*() const { return text_; }

 private:
  char text_[128];
};

// Whether one window of a depthwise layer covers the whole padded input. Without a kernel that
// has the pads inside, "depthwise_full_conv" serves the layer then, and takes the taps of each
// channel as a plane.
inline bool has_one_window(const kelp_window_params& w, const kelp_dims& in, const kelp_dims& out) {
  return w.group == in.c && w.group == out.c && w.pad_left + in.w + w.pad_right == w.kernel_w &&
         w.pad_top + in.h + w.pad_bottom == w.kernel_h;
}

// Depthwise kernels that have the pads inside.
inline ocl_kernel_name depthwise_kernel_name(const kelp_window_params& w) {
  return ocl_kernel_name("depthwise_conv_k%dx%d_s%dx%d_d%dx%d_p%dx%dx%dx%d", w.kernel_h, w.kernel_w,
                         w.stride_h, w.stride_w, w.dilation_h, w.dilation_w, w.pad_left,
                         w.pad_right, w.pad_top, w.pad_bottom);
}
