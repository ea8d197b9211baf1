#include <gtest/gtest.h>

#include <algorithm>

#include "nn/core/qeln.h"
#include "support/guarded_array.h"
#include "support/small_nets.h"

namespace {

using Floats = std::vector<float>;

struct Map {
  int c, h, w;
  Floats values;
};

// Small integers: every order of summation gives the same.
Floats Numbers(int count, int step, int range) {
  Floats values(count);
  for (int i = 0; i < count; ++i) values[i] = static_cast<float>(i * step % range - range / 2);
  return values;
}

Map Convolve(const Map& in, const ConvolutionSetup& s, const Floats& weights) {
  const int pad = s.pads[0], group_in = in.c / s.group, group_out = s.out_channels / s.group;
  Map out = {s.out_channels,
             (in.h + 2 * pad - s.kernel_h) / s.stride + 1,
             (in.w + 2 * pad - s.kernel_w) / s.stride + 1,
             {}};
  for (int o = 0; o < out.c; ++o) {
    for (int y = 0; y < out.h; ++y) {
      for (int x = 0; x < out.w; ++x) {
        double sum = 0;
        for (int i = 0; i < group_in * s.kernel_h * s.kernel_w; ++i) {
          const int channel = o / group_out * group_in + i / (s.kernel_h * s.kernel_w);
          const int row = y * s.stride + i / s.kernel_w % s.kernel_h - pad;
          const int column = x * s.stride + i % s.kernel_w - pad;
          if (row < 0 || row >= in.h || column < 0 || column >= in.w) continue;
          sum += weights[o * group_in * s.kernel_h * s.kernel_w + i] *
                 in.values[(channel * in.h + row) * in.w + column];
        }
        out.values.push_back(static_cast<float>(sum));
      }
    }
  }
  return out;
}

// Workspace, weights and input end at forbidden pages.
TEST(WholeNet, StaysInsideItsMemory) {
  const ConvolutionSetup first = {5, 3, 3, 2, 1, 1, {1, 1, 1, 1}},
                         depthwise = {5, 3, 3, 1, 1, 5, {1, 1, 1, 1}}, point = {5};
  const Floats first_weights = Numbers(135, 5, 3), depthwise_weights = Numbers(45, 7, 5),
               point_weights = Numbers(25, 3, 5);
  for (int width = 9; width < 17; ++width) {
    const Map in = {3, 7, width, Numbers(21 * width, 7, 9)};
    const Map a = Convolve(in, first, first_weights), b = Convolve(a, depthwise, depthwise_weights),
              c = Convolve(b, point, point_weights);
    Floats expected(4 * c.values.size());
    for (size_t i = 0; i < expected.size(); ++i) {
      const int row = static_cast<int>(i) / (2 * c.w), column = static_cast<int>(i) % (2 * c.w);
      const int place = row / 2 * c.w + column / 2;
      expected[i] = std::max(b.values[place] + c.values[place], 0.0f);
    }

    net_builder net;
    const auto input = net.input({1, 3, 7, width, 1});
    const auto spread = AddConvolution(net, AddConvolution(net, input, first, first_weights, {}),
                                       depthwise, depthwise_weights, {});
    const auto sum =
        net.add(kind_eltwise, {spread, AddConvolution(net, spread, point, point_weights, {})},
                [](layer_words words) { words.set(20, 1); });
    net.output(net.add(kind_upsample, {sum}));
    const model m = net.build();

    const uint32_t bytes = QelN_query_model(m.graph.data(), kelp_query_work_size);
    const GuardedArray<char> workspace(bytes);
    const GuardedArray<uint64_t> weights(m.weights.size());
    const GuardedArray<float> pixels(in.values.size()), result(expected.size());
    std::copy(m.weights.begin(), m.weights.end(), weights.data());
    std::copy(in.values.begin(), in.values.end(), pixels.data());
    kelp_net* loaded = nullptr;
    ASSERT_EQ(QelN_load_model(&loaded, m.graph.data(), m.graph_bytes(), weights.data(),
                              m.weights_bytes(), workspace.data(), bytes, nullptr),
              kelp_ok);
    QelN_set_input_data(loaded, 0, pixels.data());
    QelN_set_output_data(loaded, 0, result.data());
    EXPECT_EQ(QelN_forward(loaded, nullptr), kelp_ok);
    EXPECT_EQ(Floats(result.data(), result.data() + result.size()), expected) << width;

    const int32_t larger[] = {1, 3, 70, width, 0};
    QelN_set_input_dims(loaded, 0, larger);
    EXPECT_EQ(QelN_forward(loaded, nullptr), kelp_bad_argument);
    QelN_release(loaded);
  }
}

}  // namespace
