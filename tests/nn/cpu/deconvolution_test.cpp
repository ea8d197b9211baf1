#include "nn/core/half.h"
#include "support/layer_run.h"

namespace {

using Floats = std::vector<float>;

std::vector<uint16_t> Halves(const Floats& values) {
  std::vector<uint16_t> halves;
  for (const float value : values) halves.push_back(kelp_f32_to_f16(value));
  return halves;
}

void UseHalves(std::vector<kelp_tensor*> inputs, kelp_tensor& output) {
  for (kelp_tensor* input : inputs) input->dtype = kelp_f16;
  output.dtype = kelp_f16;
}

struct Window {
  int size, stride, dilation, pad, extra;
};

// A window in two groups and two items, whose weights are constants or come as an input. Sums of
// small integers are exact in all element types.
template <typename T>
void Check(const Window& window, int width, bool halves, bool comes_in) {
  const int size = window.size, stride = window.stride, dilation = window.dilation;
  const int pad = window.pad, extra = window.extra;
  const int items = 2, in = 4, out = 6, height = 2, taps = size * size;
  const auto extent = [&](int from) {
    return (from - 1) * stride + (size - 1) * dilation + 1 - 2 * pad + extra;
  };
  const int oh = extent(height), ow = extent(width);
  std::vector<T> x(items * in * height * width), turned, expected(items * out * oh * ow, 1);
  std::vector<T> weights(out * in / 2 * taps);
  for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<T>(i * 7 % 5);
  for (size_t i = 0; i < weights.size(); ++i) weights[i] = static_cast<T>(i * 5 % 3);
  for (int i = 0; i < in; ++i) {
    for (int o = i / 2 * 3; o < i / 2 * 3 + 3; ++o) {
      for (int t = 0; t < taps; ++t) {
        const T weight = weights[(o * 2 + i % 2) * taps + t];
        turned.push_back(weight);
        for (int place = 0; place < items * height * width; ++place) {
          const int item = place / width / height;
          const int row = place / width % height * stride + t / size * dilation - pad;
          const int column = place % width * stride + t % size * dilation - pad;
          if (row < 0 || row >= oh || column < 0 || column >= ow) continue;
          expected[((item * out + o) * oh + row) * ow + column] +=
              weight * x[(item * (in - 1) + i) * height * width + place];
        }
      }
    }
  }

  LayerRun<T> run(kind_deconvolution);
  run.Input({items, in, height, width, 1}, x);
  const std::vector<std::conditional_t<std::is_same_v<T, float>, float, int32_t>> bias(out, 1);
  if (comes_in) {
    run.Input({in, out / 2, size, size, 1}, turned);
  } else if (halves) {
    run.Constant(Halves(Floats(weights.begin(), weights.end())));
  } else {
    run.Constant(weights);
  }
  if (halves) {
    run.Constant(Halves(Floats(out, 1))).Tensors(UseHalves);
  } else {
    run.Constant(bias);
  }
  run.Words(12, {2, out, size, size, stride, stride, dilation, dilation});
  run.Words(20, {pad, pad, pad, pad, 1}).Words(28, {1});
  // Output padding: a byte each for rows and columns.
  run.Words(34, {extra << 24}).Words(35, {extra});
  EXPECT_EQ(run(), expected) << size << " by " << stride << ", width " << width << ", halves "
                             << halves << ", weights come in: " << comes_in;
}

TEST(Deconvolution, SpreadsWindows) {
  for (const Window& window : {Window{2, 2, 1, 0, 0}, Window{3, 1, 1, 1, 0}, Window{3, 2, 1, 1, 1},
                               Window{4, 1, 1, 0, 0}, Window{4, 2, 1, 1, 0}, Window{8, 8, 1, 0, 0},
                               Window{3, 2, 3, 0, 2}, Window{5, 3, 1, 2, 0}}) {
    for (const int width : {1, 7, 9, 33}) {
      for (const bool comes_in : {false, true}) {
        Check<float>(window, width, false, comes_in);
        Check<float>(window, width, true, comes_in);
      }
      Check<uint8_t>(window, width, false, false);
    }
  }
}

// Halves above 2048 lose a 1 that is added alone. Eight pixels together begin with their
// own first tap, single ones with their left neighbour's.
TEST(Deconvolution, AddsHalvesInOrder) {
  for (const int width : {7, 8}) {
    Floats x(width);
    x[0] = 2048;
    x[1] = x[2] = 1;
    LayerRun<float> run(kind_deconvolution);
    run.Input({1, 1, 1, width, 1}, x).Words(13, {1, 3, 3}).Tensors(UseHalves);
    run.Constant(Halves(Floats(9, 1)));
    const Floats result = run();
    ASSERT_EQ(result.size(), 3u * (width + 2)) << run.status();
    EXPECT_EQ(result[2], width == 8 ? 2050 : 2048);
  }
}

}  // namespace
