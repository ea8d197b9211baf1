// The convolutions' kernels against a plain sum.
#include <gtest/gtest.h>

#include <cstring>

#include "support/kernel_run.h"

namespace {

const std::vector<float> kBias = {1, -2, 3, 0.5, 0, 1}, kSlope = {0, 0.5, 0, 0, 2, 0};

struct Convolution {
  const char* kernel;
  int kernel_h, kernel_w, stride_h, stride_w, dilation = 1;
  int groups = 1;
  int left = 0, right = 0, top = 0, bottom = 0;
};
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
  const float limit = 2;

  const auto sum = [&](int n, int o, int, int y, int x) {
    double sum = kBias[o];
    for (int c = 0; c < inputs; ++c) {
      for (int t = 0; t < taps; ++t) {
        const int sy = y * k.stride_h + t / k.kernel_w * k.dilation - k.top;
        const int sx = x * k.stride_w + t % k.kernel_w * k.dilation - k.left;
        if (sy < 0 || sy >= source.size.h || sx < 0 || sx >= source.size.w) continue;
        sum += source.at(n, o / (outputs / k.groups) * inputs + c, 0, sy, sx) *
               (taps == 1 ? weights.at(c, o, 0) : weights.at(o, c, t));
      }
    }
    return Activated(sum, kSlope[o], limit);
  };
  ExpectInEveryForm(
      Computed({.n = 2, .c = outputs, .h = height, .w = width}, sum),
      [&](const TensorForm& form, Tensor* actual) {
        return KernelRun(k.kernel, form)
            .Image(source)
            .Image(actual)
            .Image(weights)
            .Buffer(kBias)
            .Buffer(kSlope)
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

TEST(OtherConvolutions, SecondEntry) {
  const Tensor source = NoiseTensor({.n = 2, .c = 3, .h = 8, .w = 12});
  const WeightTable weights = NoiseWeights(5, 3, 16);
  for (const TensorForm& form : kTensorForms) {
    Tensor results[2] = {Tensor({2, 5, 1, 3, 5}), Tensor({2, 5, 1, 3, 5})};
    for (int entry : {0, 1}) {
      Tensor& to = results[entry];
      EXPECT_TRUE(KernelRun("conv_k4x4_s2x2_d1x1", form, entry)
                      .Image(source)
                      .Image(&to)
                      .Image(weights)
                      .Buffer(kBias)
                      .Buffer(kSlope)
                      .Value(9.0f)
                      .Shape({12, 8, 3, source.row(), source.plane(), 5, 3, 5, to.row(), to.plane(),
                              weights.row(form), weights.plane(form), 1, 1, 1, 1},
                             16)
                      .Run(to.size));
    }
    EXPECT_TRUE(SameTensors(results[0], results[1], form)) << form.name;
  }
}

TEST(OtherConvolutions, InVolumes) {
  const struct {
    const char* kernel;
    int size, stride, dilation, groups;
  } cases[] = {{"conv3d_k1x1x1_s2x2x2_d1x1x1", 1, 2, 1, 1},
               {"conv3d_k3x3x3_s1x1x1_d1x1x1", 3, 1, 1, 3},
               {"conv3d_k3x3x3_s1x1x1_d2x2x2", 3, 1, 2, 1},
               {"conv3d_k3x3x3_s2x2x2_d1x1x1", 3, 2, 1, 1}};
  for (const auto& k : cases) {
    const auto extent = [&](int out) {
      return (out - 1) * k.stride + (k.size - 1) * k.dilation + 1;
    };
    const Tensor source =
        NoiseTensor({.n = 2, .c = 3, .d = extent(2), .h = extent(3), .w = extent(5)});
    const int outputs = 6, inputs = 3 / k.groups, taps = k.size * k.size * k.size;
    const WeightTable weights =
        taps == 1 ? NoiseWeights(inputs, outputs, 1) : NoiseWeights(outputs, inputs, taps);
    const auto sum = [&](int n, int o, int d, int y, int x) {
      double sum = kBias[o];
      for (int c = 0; c < inputs; ++c) {
        for (int t = 0; t < taps; ++t) {
          sum += source.at(n, o / (outputs / k.groups) * inputs + c,
                           d * k.stride + t / k.size / k.size * k.dilation,
                           y * k.stride + t / k.size % k.size * k.dilation,
                           x * k.stride + t % k.size * k.dilation) *
                 (taps == 1 ? weights.at(c, o, 0) : weights.at(o, c, t));
        }
      }
      return Activated(sum, kSlope[o], 9);
    };
    ExpectInEveryForm(
        Computed({2, outputs, 2, 3, 5}, sum), [&](const TensorForm& form, Tensor* actual) {
          return KernelRun(k.kernel, form)
              .Image(source)
              .Image(actual)
              .Image(weights)
              .Buffer(kBias)
              .Buffer(kSlope)
              .Value(9.0f)
              .Shape({source.size.w, source.size.h, source.size.d, 3, source.row(), source.plane(),
                      5, 3, 2, outputs, actual->row(), actual->plane()},
                     16)
              .Shape({weights.row(form), weights.plane(form), 1, 1, 1, 1, k.groups, 1}, 8)
              .Run(actual->size);
        });
  }
}

TEST(OtherConvolutions, OfWholePlanes) {
  const Tensor source = NoiseTensor({.n = 2, .c = 5, .h = 7, .w = 7});
  const Tensor weights = NoiseTensor({.n = 5, .h = 7, .w = 7}, 3);
  const auto sum = [&](int n, int c, int, int, int) {
    double sum = kBias[c];
    for (int i = 0; i < 49; ++i) {
      sum += source.at(n, c, 0, i / 7, i % 7) * weights.at(c, i / 7, i % 7);
    }
    return Activated(sum, kSlope[c], 9);
  };
  ExpectInEveryForm(Computed({.n = 2, .c = 5}, sum), [&](const TensorForm& form, Tensor* actual) {
    return KernelRun("depthwise_full_conv", form)
        .Image(source)
        .Image(actual)
        .Image(weights)
        .Buffer(kBias)
        .Buffer(kSlope)
        .Value(9.0f)
        .Shape({7, 7, 5, source.row(), source.plane(), 1, 1, 5, actual->row(), actual->plane(),
                weights.row(), weights.plane(), 1, 1, 5, 1},
               16)
        .Run(actual->size);
  });
}

// Weights that come as a tensor, in the order in which constants lie.
TEST(OtherConvolutions, ReorderWeights) {
  for (const int size : {1, 3}) {
    const int inputs = 3, outputs = 6, taps = size * size;
    const Tensor weights = NoiseTensor({.n = outputs, .c = inputs, .h = size, .w = size});
    for (const TensorForm& form : kTensorForms) {
      const WeightTable table =
          size == 1 ? WeightTable{inputs, outputs, 1, {}} : WeightTable{outputs, inputs, taps, {}};
      const int row = table.row(form), width = (table.plane(form) + 3) / 4 * 4;
      Tensor actual({.n = table.rows, .w = width});  // a plane for each row
      actual.values.resize(size_t(width) * table.rows);
      KernelRun run("nchw_to_oihw", form);
      run.Image(weights).Table(&actual.values, width);
      EXPECT_TRUE(
          run.Shape({size, size, inputs, outputs, weights.row(), weights.plane(), row, width}, 8)
              .Run(size == 1 ? Extents{1, 1, 1, inputs, (outputs + 3) / 4}
                             : Extents{1, 1, 1, outputs, inputs}));
      for (int o = 0; o < outputs; ++o) {
        for (int c = 0; c < inputs; ++c) {
          for (int t = 0; t < taps; ++t) {
            const int at = size == 1 ? c * width + o : o * width + c * row + t;
            EXPECT_EQ(weights.at(o, c, 0, t / size, t % size), actual.values[at])
                << form.name << " " << o << " " << c << " " << t;
          }
        }
      }
    }
  }
}

TEST(OtherConvolutions, ByTransformedTiles) {
  const int inputs = 5, outputs = 6, width = 10, height = 7;
  const int tiles = 6, in_groups = 2, out_groups = 2;
  const Tensor source = NoiseTensor({.n = 2, .c = inputs, .h = 10, .w = 14});
  const WeightTable weights = NoiseWeights(outputs, inputs, 9);
  const auto sum = [&](int n, int o, int, int y, int x) {
    double sum = kBias[o];
    for (int i = 0; i < inputs * 9; ++i) {
      sum += source.at(n, i / 9, 0, y + i / 3 % 3, x + i % 3) * weights.at(o, i / 9, i % 9);
    }
    return Activated(sum, kSlope[o], 9);
  };
  ExpectInEveryForm(
      Computed({2, outputs, 1, height, width}, sum),
      [&](const TensorForm& form, Tensor* actual) {
        Tensor kernels({.n = 36, .h = 8, .w = inputs});
        Tensor in({2, 36, 1, in_groups, 4 * tiles}), out({2, 36, 1, out_groups, 4 * tiles});
        return KernelRun("winograd_4x4_3x3_step0", form)
                   .Image(weights)
                   .Image(&kernels)
                   .Shape({inputs, weights.row(form), weights.plane(form), kernels.row(),
                           kernels.plane()},
                          8)
                   .Run({1, 1, 1, outputs, inputs}) &&
               KernelRun("winograd_4x4_3x3_step1", form)
                   .Image(source)
                   .Image(&in)
                   .Shape({inputs, source.row(), source.plane(), in.row(), in.plane()}, 8)
                   .Run({2, inputs, 1, height, width}) &&
               KernelRun("winograd_4x4_3x3_step2", form)
                   .Image(in)
                   .Image(&out)
                   .Image(kernels)
                   .Shape({in.row(), in.plane(), out.row(), out.plane(), kernels.row(),
                           kernels.plane(), in_groups},
                          8)
                   .Run({2, 36, 1, out_groups, tiles}) &&
               KernelRun("winograd_4x4_3x3_step3", form)
                   .Image(out)
                   .Image(actual)
                   .Buffer(kBias)
                   .Buffer(kSlope)
                   .Value(9.0f)
                   .Shape(
                       {out.row(), out.plane(), outputs, actual->row(), actual->plane(), 1, 1, 1},
                       8)
                   .Run(actual->size);
      },
      5e-4);  // halves round the transformed tiles too
}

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
  const float limit = 4;
  const auto extent = [&](int in) {
    const int after = k.kernel[std::strlen(k.kernel) - 7] == 'p' ? k.cut : 0;
    return (in - 1) * k.stride + k.size - k.cut - after;
  };
  const auto sum = [&](int n, int o, int, int y, int x) {
    double sum = kBias[o];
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
    return Activated(sum, kSlope[o], limit);
  };
  ExpectInEveryForm(
      Computed({.n = 2, .c = outputs, .h = extent(source.size.h), .w = extent(source.size.w)}, sum),
      [&](const TensorForm& form, Tensor* actual) {
        return KernelRun(k.kernel, form, k.entry)
            .Image(source)
            .Image(actual)
            .Image(weights)
            .Buffer(kBias)
            .Buffer(kSlope)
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
