// The convolutions' kernels against a plain sum.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "support/kernel_run.h"

namespace {

struct Convolution {
  const char* kernel;
  int kernel_h, kernel_w, stride_h, stride_w, dilation = 1;
  int groups = 1;
  int left = 0, right = 0, top = 0, bottom = 0;
};
double Activated(double value, double slope, double limit) {
  return value < 0 ? value * slope : std::min(value, limit);
}
void PrintTo(const Convolution& c, std::ostream* out) { *out << c.kernel; }

class Convolutions : public testing::TestWithParam<Convolution> {};

TEST_P(Convolutions, AddUpTheWindow) {
  const Convolution& k = GetParam();
  const int outputs = k.groups > 1 ? 6 : 5, width = 5, height = 3;
  const auto source_extent = [&](int out, int kernel, int stride, int pads) {
    return (out - 1) * stride + (kernel - 1) * k.dilation + 1 - pads;
  };
  const Tensor source =
      NoiseTensor({.n = 2,
                   .c = k.groups > 1 ? 6 : 3,
                   .h = source_extent(height, k.kernel_h, k.stride_h, k.top + k.bottom),
                   .w = source_extent(width, k.kernel_w, k.stride_w, k.left + k.right)});
  const int inputs = source.size.c / k.groups, taps = k.kernel_h * k.kernel_w;
  const WeightTable weights =
      taps == 1 ? NoiseWeights(inputs, outputs, 1) : NoiseWeights(outputs, inputs, taps);
  const std::vector<float> bias = {1, -2, 3, 0.5, 0, 1}, slope = {0, 0.5, 0, 0, 2, 0};
  const float limit = 2;

  const auto sum = [&](int n, int o, int, int y, int x) {
    double sum = bias[o];
    for (int c = 0; c < inputs; ++c) {
      for (int t = 0; t < taps; ++t) {
        const int sy = y * k.stride_h + t / k.kernel_w * k.dilation - k.top;
        const int sx = x * k.stride_w + t % k.kernel_w * k.dilation - k.left;
        if (sy < 0 || sy >= source.size.h || sx < 0 || sx >= source.size.w) continue;
        sum += source.at(n, o / (outputs / k.groups) * inputs + c, 0, sy, sx) *
               (taps == 1 ? weights.at(c, o, 0) : weights.at(o, c, t));
      }
    }
    return Activated(sum, slope[o], limit);
  };
  ExpectInEveryForm(
      Computed({.n = 2, .c = outputs, .h = height, .w = width}, sum),
      [&](const TensorForm& form, Tensor* actual) {
        return KernelRun(k.kernel, form)
            .Image(source)
            .Image(actual)
            .Image(weights)
            .Buffer(bias)
            .Buffer(slope)
            .Value(limit)
            .Shape({source.size.w, source.size.h, source.size.c, source.row(), source.plane(),
                    width, height, outputs, actual->row(), actual->plane(), weights.row(form),
                    weights.plane(form), 1, 1, k.groups, 1},
                   16)
            .Run(actual->size);
      });
}

const Convolution kConvolutions[] = {
    {"conv_k14x14_s14x14_d1x1", 14, 14, 14, 14},
    {"conv_k16x16_s16x16_d1x1", 16, 16, 16, 16},
    {"conv_k1x1_s1x1_d1x1", 1, 1, 1, 1},
    {"conv_k1x1_s2x2_d1x1", 1, 1, 2, 2},
    {"conv_k1x3_s1x1_d1x1", 1, 3, 1, 1},
    {"conv_k1x5_s1x1_d1x1", 1, 5, 1, 1},
    {"conv_k1x7_s1x1_d1x1", 1, 7, 1, 1},
    {"conv_k2x2_s1x1_d1x1", 2, 2, 1, 1},
    {"conv_k2x2_s2x2_d1x1", 2, 2, 2, 2},
    {"conv_k32x32_s32x32_d1x1", 32, 32, 32, 32},
    {"conv_k3x1_s1x1_d1x1", 3, 1, 1, 1},
    {"conv_k3x3_s1x1_d16x16", 3, 3, 1, 1, 16},
    {"conv_k3x3_s1x1_d1x1", 3, 3, 1, 1},
    {"conv_k3x3_s1x1_d2x2", 3, 3, 1, 1, 2},
    {"conv_k3x3_s1x1_d4x4", 3, 3, 1, 1, 4},
    {"conv_k3x3_s1x1_d8x8", 3, 3, 1, 1, 8},
    {"conv_k3x3_s2x2_d1x1", 3, 3, 2, 2},
    {"conv_k3x3_s3x3_d1x1", 3, 3, 3, 3},
    {"conv_k4x4_s1x1_d1x1", 4, 4, 1, 1},
    {"conv_k4x4_s2x2_d1x1", 4, 4, 2, 2},
    {"conv_k4x4_s4x1_d1x1", 4, 4, 4, 1},
    {"conv_k4x4_s4x4_d1x1", 4, 4, 4, 4},
    {"conv_k5x1_s1x1_d1x1", 5, 1, 1, 1},
    {"conv_k5x5_s1x1_d1x1", 5, 5, 1, 1},
    {"conv_k5x5_s2x2_d1x1", 5, 5, 2, 2},
    {"conv_k5x5_s3x3_d1x1", 5, 5, 3, 3},
    {"conv_k7x1_s1x1_d1x1", 7, 1, 1, 1},
    {"conv_k7x7_s1x1_d1x1", 7, 7, 1, 1},
    {"conv_k7x7_s2x2_d1x1", 7, 7, 2, 2},
    {"conv_k7x7_s3x3_d1x1", 7, 7, 3, 3},
    {"conv_k9x9_s1x1_d1x1", 9, 9, 1, 1},
    {"depthwise_conv_k3x3_s1x1_d1x1_p1x1x1x1", 3, 3, 1, 1, 1, 6, 1, 1, 1, 1},
    {"depthwise_conv_k3x3_s2x2_d1x1_p0x1x0x1", 3, 3, 2, 2, 1, 6, 0, 1, 0},
    {"depthwise_conv_k5x5_s1x1_d1x1_p2x2x2x2", 5, 5, 1, 1, 1, 6, 2, 2, 2, 2},
    {"depthwise_conv_k5x5_s2x2_d1x1_p1x2x1x2", 5, 5, 2, 2, 1, 6, 1, 2, 1, 2},
    {"group_conv_k1x1_s1x1_d1x1", 1, 1, 1, 1, 1, 3},
    {"group_conv_k1x1_s1x4_d1x1", 1, 1, 1, 4, 1, 3},
    {"group_conv_k2x2_s1x1_d1x1", 2, 2, 1, 1, 1, 3},
    {"group_conv_k2x2_s2x2_d1x1", 2, 2, 2, 2, 1, 3},
    {"group_conv_k3x3_s1x1_d16x16", 3, 3, 1, 1, 16, 3},
    {"group_conv_k3x3_s1x1_d1x1", 3, 3, 1, 1, 1, 3},
    {"group_conv_k3x3_s1x1_d2x2", 3, 3, 1, 1, 2, 3},
    {"group_conv_k3x3_s1x1_d4x4", 3, 3, 1, 1, 4, 3},
    {"group_conv_k3x3_s1x1_d8x8", 3, 3, 1, 1, 8, 3},
    {"group_conv_k3x3_s2x2_d1x1", 3, 3, 2, 2, 1, 3},
    {"group_conv_k3x3_s3x3_d1x1", 3, 3, 3, 3, 1, 3},
    {"group_conv_k4x4_s1x1_d1x1", 4, 4, 1, 1, 1, 3},
    {"group_conv_k4x4_s2x2_d1x1", 4, 4, 2, 2, 1, 3},
    {"group_conv_k5x5_s1x1_d1x1", 5, 5, 1, 1, 1, 3},
    {"group_conv_k5x5_s2x2_d1x1", 5, 5, 2, 2, 1, 3},
    {"group_conv_k7x7_s1x1_d1x1", 7, 7, 1, 1, 1, 3},
    {"group_conv_k7x7_s2x2_d1x1", 7, 7, 2, 2, 1, 3},
    {"group_conv_k9x9_s1x1_d1x1", 9, 9, 1, 1, 1, 3}};

INSTANTIATE_TEST_SUITE_P(Kernels, Convolutions, testing::ValuesIn(kConvolutions));

struct Deconvolution {
  const char* kernel;
  int size, stride, cut = 0, groups = 1, entry = 0;
};
void PrintTo(const Deconvolution& d, std::ostream* out) { *out << d.kernel << " " << d.entry; }

class Deconvolutions : public testing::TestWithParam<Deconvolution> {};

TEST_P(Deconvolutions, SpreadTheSource) {
  const Deconvolution& k = GetParam();
  const Tensor source = NoiseTensor({.n = 2, .c = k.groups > 1 ? 6 : 3, .h = 3, .w = 6});
  const int outputs = k.groups > 1 ? 6 : 5, inputs = source.size.c / k.groups;
  const WeightTable weights = NoiseWeights(outputs, inputs, k.size * k.size);
  const std::vector<float> bias = {1, -2, 3, 0.5, 0, 1}, slope = {0, 0.5, 0, 0, 2, 0};
  const float limit = 4;
  const auto extent = [&](int in) {
    const int after = k.kernel[std::strlen(k.kernel) - 7] == 'p' ? k.cut : 0;
    return (in - 1) * k.stride + k.size - k.cut - after;
  };
  const auto sum = [&](int n, int o, int, int y, int x) {
    double sum = bias[o];
    for (int c = 0; c < inputs; ++c) {
      for (int i = 0; i < k.size; ++i) {
        for (int j = 0; j < k.size; ++j) {
          const int sy = y + k.cut - i, sx = x + k.cut - j;
          if (sy < 0 || sy % k.stride || sy / k.stride >= source.size.h) continue;
          if (sx < 0 || sx % k.stride || sx / k.stride >= source.size.w) continue;
          sum +=
              source.at(n, o / (outputs / k.groups) * inputs + c, 0, sy / k.stride, sx / k.stride) *
              weights.at(o, c, i * k.size + j);
        }
      }
    }
    return Activated(sum, slope[o], limit);
  };
  ExpectInEveryForm(
      Computed({.n = 2, .c = outputs, .h = extent(source.size.h), .w = extent(source.size.w)}, sum),
      [&](const TensorForm& form, Tensor* actual) {
        return KernelRun(k.kernel, form, k.entry)
            .Image(source)
            .Image(actual)
            .Image(weights)
            .Buffer(bias)
            .Buffer(slope)
            .Value(limit)
            .Shape({source.size.w, source.size.h, source.size.c, source.row(), source.plane(),
                    actual->size.w, actual->size.h, outputs, actual->row(), actual->plane(),
                    weights.row(form), weights.plane(form), 1, 1, k.groups, 1},
                   16)
            .Run(actual->size);
      });
}

const Deconvolution kDeconvolutions[] = {
    {"deconv_k2x2_s2x2_d1x1", 2, 2},
    {"deconv_k3x3_s2x2_d1x1", 3, 2},
    {"deconv_k3x3_s2x2_d1x1_p1x1", 3, 2, 1},
    {"deconv_k3x3_s3x3_d1x1", 3, 3},
    {"deconv_k4x4_s2x2_d1x1", 4, 2},
    {"deconv_k4x4_s2x2_d1x1", 4, 2, 0, 1, 1},
    {"deconv_k4x4_s2x2_d1x1_p1x1x1x1", 4, 2, 1},
    {"deconv_k4x4_s2x2_d1x1_p1x1x1x1", 4, 2, 1, 1, 1},
    {"deconv_k4x4_s4x4_d1x1", 4, 4},
    {"deconv_k8x8_s4x4_d1x1", 8, 4},
    {"deconv_k8x8_s8x8_d1x1", 8, 8},
    {"deconv_k16x16_s8x8_d1x1", 16, 8},
    {"group_deconv_k1x1_s2x2_d1x1", 1, 2, 0, 3},
    {"group_deconv_k2x2_s2x2_d1x1", 2, 2, 0, 3},
    {"group_deconv_k3x3_s2x2_d1x1", 3, 2, 0, 3},
    {"group_deconv_k3x3_s3x3_d1x1", 3, 3, 0, 3},
    {"group_deconv_k4x4_s2x2_d1x1", 4, 2, 0, 3},
    {"group_deconv_k4x4_s4x4_d1x1", 4, 4, 0, 3},
    {"group_deconv_k8x8_s4x4_d1x1", 8, 4, 0, 3},
    {"group_deconv_k16x16_s8x8_d1x1", 16, 8, 0, 3},
};

INSTANTIATE_TEST_SUITE_P(Kernels, Deconvolutions, testing::ValuesIn(kDeconvolutions));

}  // namespace
