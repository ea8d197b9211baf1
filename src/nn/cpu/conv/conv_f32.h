// Convolution of 32-bit floats: one core for every window, stride and dilation.
#pragma once

#include <cstdint>

// One call computes out_channels planes from in_channels planes, all of them dense
// (or a channel each when depthwise).
struct conv_f32_args {
  const float* input;
  int in_channels, in_h, in_w;
  int64_t in_plane;  // from one channel to the next, in elements
  float* output;
  int out_channels, out_h, out_w;
  int64_t out_plane;
  const float* weights;  // output channel, input channel, window row, window column
  const float* bias;     // null for none
  int kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
  int pad_top, pad_left;  // what lies outside the input counts as 0
  bool depthwise;
};

// Bytes of scratch memory that a call needs.
uint64_t conv_f32_scratch_bytes(const conv_f32_args& args);

// Sums start from the bias and run over input channels, window rows and columns,
// each step a fused multiply-add.
void conv_f32(const conv_f32_args& args, void* scratch);
