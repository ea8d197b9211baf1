// What convolutions, in all their forms, and their relatives share: the layer's window, the
// padded copy of the input, and the arguments of the kernels.
#pragma once

#include "nn/opencl/operator.h"
#include "nn/opencl/ops/kernel_name.h"

inline ocl_pads pads_of(const kelp_window_params& w) {
  return {w.pad_top, w.pad_left, w.pad_bottom, w.pad_right};
}

// Binds the memory of an operator's own tensor, once its extents are set. A stored record
// has none.
[[nodiscard]] inline uint32_t bind_own_tensor(kelp_net* net, int32_t buffer, kelp_tensor* tensor) {
  tensor->ptr = 0;
  return bind_env_buffer(net, buffer, tensor) ? kelp_ok : kelp_bad_argument;
}

// Name of the kernel that makes such a border; "" where there is none. `kernels` is
// "padding" or "padding3d".
ocl_kernel_name padding_kernel_name(const char* kernels, int32_t border);

// Gives a kernel that adds or removes a border its arguments. `left` and `top` are the
// border's extents there.
[[nodiscard]] uint32_t prepare_border(kernel_handle* kernel, const kelp_tensor& from,
                                      const kelp_tensor& to, float fill, int32_t left, int32_t top);
// The same in three dimensions.
[[nodiscard]] uint32_t prepare_border3d(kernel_handle* kernel, const kelp_tensor& from,
                                        const kelp_tensor& to, float fill, const ocl_pads& pads,
                                        int32_t front, int32_t back);

// Prepares a padded copy in two dimensions; `source` becomes what to read.
[[nodiscard]] uint32_t prepare_padding(ocl_call& call, kernel_handle* kernel,
                                       const ocl_own_tensor& own, const ocl_pads& pads, float fill,
                                       kelp_tensor* source);
// The same in three; pads of the depth come last.
[[nodiscard]] uint32_t prepare_padding3d(ocl_call& call, kernel_handle* kernel,
                                         const ocl_own_tensor& own, const ocl_pads& pads,
                                         int32_t front, int32_t back, float fill,
                                         kelp_tensor* source);

// What a window kernel reads beside its source.
struct ocl_weights {
  const kelp_tensor &weights, &bias, &slope;
};

// Gives a kernel of (de)convolution its arguments.
[[nodiscard]] uint32_t prepare_window_kernel(kernel_handle* kernel, const kelp_tensor& source,
                                             const kelp_tensor& target, const ocl_weights& weights,
                                             const ocl_activation& activation, int32_t group,
                                             int32_t batch);

// Whether a layer's weights were made for so many channels.
inline bool weights_suit(const kelp_dims& weights, int64_t taps, int32_t inputs, int32_t outputs,
                         int32_t group) {
  group = std::max(group, 1);
  return inputs % group == 0 && outputs % group == 0 &&
         element_count(weights) == int64_t{inputs / group} * outputs * taps;
}
inline bool weights_suit(const kelp_dims& weights, const kelp_window_params& w, const kelp_dims& in,
                         const kelp_dims& out) {
  return weights_suit(weights, int64_t{w.kernel_h} * w.kernel_w, in.c, out.c, w.group);
}

// Whether the window's last position ends inside so many pixels.
inline bool window_fits(int64_t extent, int64_t count, int64_t kernel, int64_t stride,
                        int64_t dilation) {
  return kernel > 0 && stride > 0 && dilation > 0 &&
         (count - 1) * stride + (kernel - 1) * dilation + 1 <= extent;
}
