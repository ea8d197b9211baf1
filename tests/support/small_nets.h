// Networks that several tests use.
#pragma once

#include <vector>

#include "net_builder.h"

// What a convolution layer is told.
struct ConvolutionSetup {
  int out_channels = 1;
  int kernel_h = 1, kernel_w = 1, stride = 1, dilation = 1, group = 1;
  int pads[4] = {0, 0, 0, 0};  // top, left, bottom, right
  int activation = 0;
  int pad_mode = 0;  // 1: pads that keep the size, but for the stride
};

inline net_builder::tensor AddConvolution(net_builder& net, net_builder::tensor in,
                                          const ConvolutionSetup& s,
                                          const std::vector<float>& weights,
                                          const std::vector<float>& bias) {
  const int in_channels =
      static_cast<int>(weights.size()) / (s.out_channels * s.kernel_h * s.kernel_w);
  std::vector<net_builder::constant> constants = {
      net_builder::floats(weights.data(), weights.size(),
                          {s.out_channels, in_channels, s.kernel_h, s.kernel_w, 1}, kelp_weights)};
  if (!bias.empty()) {
    constants.push_back(net_builder::floats(
        bias.data(), bias.size(), {static_cast<int>(bias.size()), 1, 1, 1, 1}, kelp_bias));
  }
  return net.add(
      kind_convolution, {in},
      [&](layer_words words) {
        words.set(9, s.pad_mode);
        words.set(12,
                  {s.group, s.out_channels, s.kernel_h, s.kernel_w, s.stride, s.stride, s.dilation,
                   s.dilation, s.pads[0], s.pads[1], s.pads[2], s.pads[3], !bias.empty()});
        words.set(34, s.activation);
      },
      constants);
}

// 4 x 4 ones through a 3 x 3 window of ones, bias 0.5.
inline model OnesNet() {
  net_builder net;
  const auto in = net.input({1, 1, 4, 4, 1});
  ConvolutionSetup setup = {.kernel_h = 3, .kernel_w = 3, .pads = {1, 1, 1, 1}};
  net.output(AddConvolution(net, in, setup, std::vector<float>(9, 1.0f), {0.5f}));
  return net.build();
}

inline std::vector<float> OnesNetResult() {
  return {4.5f, 6.5f, 6.5f, 4.5f, 6.5f, 9.5f, 9.5f, 6.5f,
          6.5f, 9.5f, 9.5f, 6.5f, 4.5f, 6.5f, 6.5f, 4.5f};
}
