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

// Depthwise kernels that have the pads inside.
inline ocl_kernel_name depthwise_kernel_name(const kelp_window_params& w) {
  return ocl_kernel_name("depthwise_conv_k%dx%d_s%dx%d_d%dx%d_p%dx%dx%dx%d", w.kernel_h, w.kernel_w,
                         w.stride_h, w.stride_w, w.dilation_h, w.dilation_w, w.pad_left,
                         w.pad_right, w.pad_top, w.pad_bottom);
}
