#include <cmath>
#include <numeric>

#include "nn/cpu/conv/conv.h"
#include "support/guarded_array.h"
#include "support/layer_run.h"

namespace {

using Floats = std::vector<float>;
using Bytes = std::vector<uint8_t>;

struct Window {
  int h, w, stride = 1, dilation = 1;
};

// Every window that layers commonly have, and some that they don't.
constexpr Window kWindows[] = {
    {1, 1},    {1, 1, 2},    {1, 3},       {1, 5},       {1, 7},       {2, 2},        {2, 2, 2},
    {3, 1},    {3, 3},       {3, 3, 1, 2}, {3, 3, 1, 4}, {3, 3, 1, 8}, {3, 3, 1, 16}, {3, 3, 2},
    {3, 3, 3}, {3, 3, 2, 2}, {4, 4, 2},    {4, 4, 4},    {5, 1},       {5, 5},        {5, 5, 2},
    {5, 5, 3}, {7, 1},       {7, 6},       {7, 7},       {7, 7, 2},    {7, 7, 3},     {9, 9}};

// Small whole numbers: every order of summation gives the same.
int SmallNumber(size_t i, int step, int range) { return static_cast<int>(i * step % range); }

template <typename Element>
void Fill(const GuardedArray<Element>& values, int step, int range, int low) {
  for (size_t i = 0; i < values.size(); ++i) {
    const int value = SmallNumber(i, step, range) + low;
    if constexpr (std::is_same_v<Element, uint8_t>) {
      values[i] = static_cast<uint8_t>(value);
    } else {
      values[i] = static_cast<float>(value);
    }
  }
}

template <typename Element>
class ConvolutionTest : public testing::Test {
 protected:
  // Computes one case in arrays that end at forbidden pages, and compares each output.
  static void Check(const Window& window, int out_w, int in_channels, int out_channels,
                    bool depthwise) {
    constexpr bool quantised = std::is_same_v<Element, uint8_t>;
    constexpr int unit = quantised ? 8 : std::is_same_v<Element, f16> ? 4 : 1;
    const int pad = std::min(window.h, window.w) / 2, out_h = 3;
    conv_args<Element> a = {};
    a.kernel_h = window.h;
    a.kernel_w = window.w;
    a.stride_h = a.stride_w = window.stride;
    a.dilation_h = a.dilation_w = window.dilation;
    a.pad_top = a.pad_left = pad;
    a.in_h =
        std::max((out_h - 1) * window.stride + (window.h - 1) * window.dilation + 1 - 2 * pad, 1);
    a.in_w =
        std::max((out_w - 1) * window.stride + (window.w - 1) * window.dilation + 1 - 2 * pad, 1);
    a.in_channels = in_channels;
    a.out_channels = out_channels;
    a.out_h = out_h;
    a.out_w = out_w;
    a.depthwise = depthwise;
    a.in_row = round_up(a.in_w, unit);
    a.out_row = round_up(a.out_w, unit);
    a.in_plane = a.in_h * a.in_row;
    a.out_plane = a.out_h * a.out_row;
    const int inner = depthwise ? 1 : in_channels;
    const GuardedArray<Element> input(in_channels * a.in_plane), output(out_channels * a.out_plane);
    const GuardedArray<Element> weights(out_channels * inner * window.h * window.w);
    const GuardedArray<conv_bias<Element>> bias(out_channels);
    Fill(input, 7, 5, quantised ? 0 : -2);
    Fill(weights, 5, 3, quantised ? 2 : -1);
    for (int i = 0; i < out_channels; ++i) bias[i] = static_cast<float>(i - 1);
    a.input = input.data();
    a.output = output.data();
    a.weights = weights.data();
    a.bias = bias.data();
    const int32_t one = 1, shift = 2, zero = 3;
    a.quantised = {&one, &shift, &zero, false, 100};
    const GuardedArray<uint64_t> scratch(conv_scratch_bytes(a) / 8 + 1);
    convolve(a, scratch.data());

    for (int o = 0; o < out_channels; ++o) {
      for (int y = 0; y < out_h; ++y) {
        for (int x = 0; x < out_w; ++x) {
          int sum = o - 1;
          for (int c = 0; c < inner; ++c) {
            const Element* plane = a.input + (depthwise ? o : c) * a.in_plane;
            for (int t = 0; t < window.h * window.w; ++t) {
              const int row = y * window.stride + t / window.w * window.dilation - pad;
              const int column = x * window.stride + t % window.w * window.dilation - pad;
              if (row < 0 || row >= a.in_h || column < 0 || column >= a.in_w) continue;
              const int weight =
                  static_cast<int>(a.weights[(o * inner + c) * window.h * window.w + t]) -
                  (quantised ? zero : 0);
              sum += static_cast<int>(plane[row * a.in_row + column]) * weight;
            }
          }
          const int expected = quantised ? std::clamp(((sum + 2) >> 2) + 100, 0, 255) : sum;
          ASSERT_EQ(static_cast<int>(a.output[o * a.out_plane + y * a.out_row + x]), expected)
              << window.h << "x" << window.w << " stride " << window.stride << " dilation "
              << window.dilation << " width " << out_w << " at " << o << " " << y << " " << x;
        }
      }
    }
  }
};

using Elements = testing::Types<float, f16, uint8_t>;
TYPED_TEST_SUITE(ConvolutionTest, Elements);

TYPED_TEST(ConvolutionTest, GivesEveryWindowExactly) {
  for (const Window& window : kWindows) {
    for (const int width : {1, 4, 7, 8, 17}) {
      this->Check(window, width, 3, width % 9 + 1, false);
      this->Check(window, width, 3, 3, true);
    }
  }
}

// The sum 1.001953125 * 0.001491546630859375 + 1 lies so close to the middle of two
// halves that rounding it twice gives the wrong one.
TEST(HalfPrecision, RoundsMultiplyAddsOnce) {
  const f16 x = cpu_f16_to_f32(0x3C02), w = cpu_f16_to_f32(0x15FD), one = 1.0f;
  EXPECT_EQ(fused(x, w, one).bits, 0x3C01);
  EXPECT_EQ(fused(f16(60000.0f), one, f16(60000.0f)).bits, 0x7C00);
  EXPECT_EQ(fused(f16(0x1p-24f), one, f16(0x1p-24f)).bits, 2);
  EXPECT_EQ(fused(f16(0x1p-24f), f16(0.5f), f16(0.0f)).bits, 0);
}

TEST(HalfPrecision, EncodesToNearest) {
  const float next = std::nextafter(65520.0f, 0.0f), above = std::nextafter(0x1p-25f, 1.0f);
  const std::pair<float, uint16_t> cases[] = {
      {next, 0x7BFF},  {65520, 0x7C00}, {0x1p-25f, 0},          {above, 1},
      {-0.0f, 0x8000}, {NAN, 0x7FFF},   {1 + 0x1p-11f, 0x3C00}, {1 + 3 * 0x1p-11f, 0x3C02}};
  for (const auto& [value, bits] : cases) {
    EXPECT_EQ(cpu_f32_to_f16(value), bits) << value;
    if (value == value) {
      EXPECT_EQ(round_to_f16(value), cpu_f16_to_f32(bits)) << value;
    }
  }
  for (uint32_t bits = 0; bits < 0x7C00; ++bits) {
    ASSERT_EQ(cpu_f32_to_f16(cpu_f16_to_f32(static_cast<uint16_t>(bits))), bits);
  }
}

TEST(Convolution, PadsBytesWithTheInputsZeroPoint) {
  Bytes weights(18, 1);
  std::fill_n(weights.begin(), 9, 5);
  LayerRun<uint8_t> run(kind_convolution);
  run.Input({1, 1, 3, 3, 1}, Bytes(9, 10));
  run.Words(13, {2, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1}).Words(29, {1 << 30, 31 << 24});
  run.Constant(weights, {2, 1, 3, 3, 1}, kelp_weights, 3);
  run.Constant(std::vector<int32_t>{100, 157}, {2, 1, 1, 1, 1}, kelp_bias);
  run.Tensors([](std::vector<kelp_tensor*> inputs, kelp_tensor& output) {
    inputs[0]->zero_point = 7;
    output.zero_point = 4;
  });
  EXPECT_EQ(run(), (Bytes{129, 135, 129, 135, 144, 135, 129, 135, 129, 8, 2, 8, 2, 0, 2, 8, 2, 8}));
}

// Runs a 3 x 3 window over the fast operator.
template <typename T, typename Weight = T>
std::vector<T> RunFast(uint32_t order, const std::vector<Weight>& weights, const std::vector<T>& x,
                       int in, int out, int h, int w, int stride, int scratch, uint32_t* status) {
  LayerRun<T> run(kind_convolution);
  run.Input({1, in, h, w, 1}, x).FastConvolution(scratch);
  run.Words(13, {out, 3, 3, stride, stride, 1, 1, 0, 0, 0, 0, 1}).Words(29, {1, 0});
  run.Constant(weights, {out, in, 3, 3, 1}, order);
  run.Constant(std::vector<std::conditional_t<std::is_same_v<T, uint8_t>, int32_t, T>>(out),
               {out, 1, 1, 1, 1}, kelp_bias);
  const std::vector<T> result = run();
  *status = run.status();
  return result;
}

TEST(FastConvolution, ReadsPackedWeights) {
  // One weight isn't 0: that of output channel 5, input channel 1 and the centre.
  const Floats x = [] {
    Floats values(2 * 5 * 5);
    std::iota(values.begin(), values.end(), 1.0f);
    return values;
  }();
  for (const uint32_t order : {36u, 37u}) {
    const int stride = order == 37 ? 2 : 1, size = stride == 2 ? 2 : 3;
    Floats weights(6 * 2 * 9);
    weights[103] = 1;
    uint32_t status;
    const Floats y = RunFast(order, weights, x, 2, 6, 5, 5, stride, 4096, &status);
    ASSERT_EQ(y.size(), size_t(6 * size * size)) << status;
    for (size_t i = 0; i < y.size(); ++i) {
      const int place = static_cast<int>(i) - 5 * size * size;
      const int row = place / size * stride + 1, column = place % size * stride + 1;
      EXPECT_EQ(y[i], place < 0 ? 0 : x[25 + row * 5 + column]) << order << " " << i;
    }
  }
}

TEST(FastConvolution, TransformsExactly) {
  const int in = 5, out = 6, h = 7, w = 9;
  Bytes x(in * h * w);
  for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<uint8_t>(SmallNumber(i, 7, 11));
  const auto weight = [&](int o, int i, int t) { return SmallNumber((o * in + i) * 9 + t, 5, 7); };
  Bytes packed(in * (36 + 18));
  std::vector<int16_t> transformed(16 * 8 * 8);
  const int g[4][3] = {{2, 0, 0}, {1, 1, 1}, {1, -1, 1}, {0, 0, 2}};
  for (int o = 0; o < out; ++o) {
    for (int i = 0; i < in; ++i) {
      for (int t = 0; t < 9; ++t) {
        packed[o < 4 ? (i * 9 + t) * 4 + o : 36 * in + ((o - 4) * in + i) * 9 + t] =
            static_cast<uint8_t>(weight(o, i, t));
        for (int e = 0; e < 16; ++e) {
          transformed[e * 64 + o / 4 * 32 + 4 * i + o % 4] +=
              static_cast<int16_t>(g[e / 4][t / 3] * weight(o, i, t) * g[e % 4][t % 3]);
        }
      }
    }
  }
  uint32_t status;
  const Bytes direct = RunFast(36, packed, x, in, out, h, w, 1, 65536, &status);
  ASSERT_EQ(direct.size(), size_t(out * 5 * 7)) << status;
  EXPECT_EQ(RunFast(38, transformed, x, in, out, h, w, 1, 65536, &status), direct);
}

TEST(FastConvolution, TakesOnlyWhatItsScratchHolds) {
  const auto run = [](int scratch) {
    LayerRun<float> depthwise(kind_convolution);
    depthwise.Input({1, 1, 1, 30, 1}, Floats(30, 1)).FastConvolution(scratch);
    depthwise.Words(13, {1, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1, 0});
    depthwise.Constant(Floats(9, 1), {1, 1, 3, 3, 1}, kelp_weights);
    depthwise();
    return depthwise.status();
  };
  EXPECT_EQ(run(1920), kelp_ok);
  EXPECT_EQ(run(1912), kelp_unsupported);
}

}  // namespace
