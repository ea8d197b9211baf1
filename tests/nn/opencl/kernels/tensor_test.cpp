// Kernels that combine, move and resize tensors, against their plain meaning.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "support/kernel_run.h"

namespace {

double Activated(double value, double slope, double limit) {
  return value < 0 ? value * slope : std::min(value, limit);
}

TEST(ElementWise, CombinesAndRepeatsOperands) {
  const Extents size{.n = 2, .c = 3, .d = 2, .h = 3, .w = 6};
  const Tensor a = NoiseTensor(size);
  const std::vector<float> slope = {0, 0.5, 2};
  const float limit = 1.5;
  for (const Extents& other : {size, Extents{.c = 3}, Extents{.n = 2, .h = 3}}) {
    const Tensor b = NoiseTensor(other, 3);
    for (int operation : {0, 1, 2}) {
      const auto value = [&](int n, int c, int d, int y, int x) {
        const double p = a.at(n, c, d, y, x);
        const double q = b.at(n % other.n, c % other.c, d % other.d, y % other.h, x % other.w);
        return Activated(operation == 0   ? p * q
                         : operation == 1 ? p + q
                                          : std::max(p, q),
                         slope[c], limit);
      };
      ExpectInEveryForm(Computed(size, value), [&](const TensorForm& form, Tensor* actual) {
        return KernelRun("eltwise", form)
            .Image(a)
            .Image(b)
            .Image(actual)
            .Buffer(slope)
            .Value(limit)
            .Shape({size.n, size.c, size.d, size.h, size.w, a.row(), a.plane(), other.n, other.c,
                    other.d, other.h, other.w, b.row(), b.plane(), size.c, size.d},
                   16)
            .Shape({actual->row(), actual->plane(), 1, 1, 1, operation}, 8)
            .Run(size);
      });
    }
  }
}

// Joins tensors along one axis as the operator does, two at first.
TEST(Concatenation, JoinsAlongEveryAxis) {
  const std::vector<float> slope(18, 0.5f);
  const float limit = 100;
  for (int axis = 0; axis < 5; ++axis) {
    const auto along = [&](Extents& size) -> int& {
      return *std::vector<int*>{&size.n, &size.c, &size.d, &size.h, &size.w}[axis];
    };
    std::vector<Tensor> sources;
    Extents size{.n = 2, .c = 3, .d = 2, .h = 3, .w = 5}, total = size;
    along(total) = 0;
    for (int extent : {6, 5, 7}) {
      along(size) = extent;
      along(total) += extent;
      sources.push_back(NoiseTensor(size, extent));
    }
    const auto value = [&](int n, int c, int d, int y, int x) {
      Extents at{n, c, d, y, x};
      int i = 0;
      while (along(at) >= along(sources[i].size)) along(at) -= along(sources[i++].size);
      return Activated(sources[i].at(at.n, at.c, at.d, at.h, at.w), 0.5, limit);
    };
    ExpectInEveryForm(Computed(total, value), [&](const TensorForm& form, Tensor* actual) {
      Extents offset{0, 0, 0, 0, 0}, run = total;
      bool done = true;
      along(offset) = along(sources[0].size);
      for (int i = 0; i < 2; ++i) {
        const Tensor& first = i && axis == 4 ? *actual : sources[0];
        const Tensor& next = sources[i + 1];
        along(run) = along(sources[i + 1].size) + (i == 0      ? along(sources[0].size)
                                                   : axis == 4 ? offset.w % 4
                                                               : 0);
        done = KernelRun(axis == 4 ? "concat_axis_w" : "concat_common", form)
                   .Image(first)
                   .Image(next)
                   .Image(actual)
                   .Buffer(slope)
                   .Value(limit)
                   .Shape({next.size.w, first.size.h, first.size.d, first.size.c, first.size.n,
                           first.row(), first.plane(), next.size.d, next.size.c, next.row(),
                           next.plane(), total.d, total.c, actual->row(), actual->plane(), 1},
                          16)
                   .Shape({offset.w, offset.h, offset.d, offset.c, offset.n, run.d, run.c, i}, 8)
                   .Run(run) &&
               done;
        along(offset) += along(sources[i + 1].size);
      }
      return done;
    });
  }
}

TEST(BilinearResize, SamplesBetweenPixels) {
  const Tensor source = NoiseTensor({.n = 2, .c = 3, .d = 2, .h = 3, .w = 5});
  const Extents sizes[] = {{.n = 2, .c = 3, .d = 2, .h = 7, .w = 9},
                           {.n = 2, .c = 3, .d = 3, .h = 2, .w = 3}};
  for (const Extents& size : sizes) {
    const bool volumes = size.d != source.size.d;
    for (const bool half_pixel : {false, true}) {
      const auto scale = [&](int in, int out) {
        return half_pixel || out == 1 ? float(in) / out : float(in - 1) / (out - 1);
      };
      const float scales[4] = {scale(source.size.w, size.w), scale(source.size.h, size.h),
                               scale(source.size.d, size.d)};
      const auto weight = [&](int at, int i, int axis, int in) {  // of source index i
        const double s = half_pixel ? (at + 0.5) * scales[axis] - 0.5 : double(at) * scales[axis];
        return std::max(0.0, 1 - std::abs(std::clamp(s, 0.0, in - 1.0) - i));
      };
      const auto value = [&](int n, int c, int d, int y, int x) {
        double sum = 0;
        for (int k = 0; k < source.size.d; ++k) {
          const double deep = volumes ? weight(d, k, 2, source.size.d) : k == d;
          for (int i = 0; i < source.size.h; ++i) {
            for (int j = 0; j < source.size.w; ++j) {
              sum += deep * weight(y, i, 1, source.size.h) * weight(x, j, 0, source.size.w) *
                     source.at(n, c, k, i, j);
            }
          }
        }
        return sum;
      };
      ExpectInEveryForm(Computed(size, value), [&](const TensorForm& form, Tensor* actual) {
        KernelRun run(volumes ? "resize_bilinear_3d" : "resize_bilinear", form);
        run.Image(source).Image(actual).Shape(
            {source.size.w, source.size.h, source.row(), source.plane(), actual->row(),
             actual->plane(), half_pixel, volumes ? source.size.d : 0, volumes ? size.d : 0},
            volumes ? 16 : 8);
        return run.Value(scales, volumes ? 16 : 8).Run(size);
      });
    }
  }
}

struct Padding {
  const char* kernel;
  int left, top, front = 0;
};

TEST(Padding, FillsAroundThePlane) {
  const Tensor source = NoiseTensor({.n = 2, .c = 2, .d = 3, .h = 4, .w = 6});
  for (const Padding& p :
       {Padding{"padding_constant", 1, 2}, Padding{"padding_reflect", 3, 2},
        Padding{"padding_replicate", 5, 1}, Padding{"padding_remove", -1, -1},
        Padding{"padding3d_constant", 3, 1, 2}, Padding{"padding3d_reflect", 2, 1, 2}}) {
    const std::string mode = p.kernel;
    const auto extent = [&](int in, int pad) { return std::max(in + 2 * pad, 1); };
    const Extents size{2, 2, extent(3, p.front), extent(4, p.top), extent(6, p.left)};
    const auto value = [&](int n, int c, int d, int y, int x) {
      int at[3] = {d - p.front, y - p.top, x - p.left};
      const int in[3] = {3, 4, 6};
      for (int i = 0; i < 3; ++i) {
        if (at[i] >= 0 && at[i] < in[i]) continue;
        if (mode.ends_with("constant")) return 0.25f;
        if (mode.ends_with("replicate")) at[i] = std::clamp(at[i], 0, in[i] - 1);
        if (mode.ends_with("reflect")) at[i] = at[i] < 0 ? -at[i] : 2 * in[i] - 2 - at[i];
      }
      return source.at(n, c, at[0], at[1], at[2]);
    };
    ExpectInEveryForm(Computed(size, value), [&](const TensorForm& form, Tensor* actual) {
      KernelRun run(mode, form);
      run.Image(source).Image(actual).Value(0.25f);
      if (mode.starts_with("padding3d")) {
        run.Shape({6, 4, 3, source.row(), source.plane(), size.d, actual->row(), actual->plane(),
                   p.left, p.left, p.top, p.top, p.front, p.front},
                  16);
      } else {
        run.Shape({6, 4, source.row(), source.plane(), actual->row(), actual->plane(),
                   std::abs(p.left), std::abs(p.top)},
                  8);
      }
      return run.Run(size);
    });
  }
}

// Integers become the same numbers and come back truncated, within their range.
template <typename Integer>
void ExpectConversion(const std::string& type) {
  const Extents size{.n = 2, .c = 3, .h = 3, .w = 6};
  const Tensor numbers = Computed(size, [](int n, int c, int, int y, int x) {
    return n * 200 + c * 30 + y * 6 + x - 20 + 0.75;
  });
  const auto cut = [](double value) {
    return std::clamp<double>(std::trunc(value), 0, std::numeric_limits<Integer>::max());
  };
  const Tensor expected = Computed(
      size, [&](int n, int c, int d, int y, int x) { return cut(numbers.at(n, c, d, y, x)); });
  ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
    std::vector<Integer> integers(numbers.values.size());
    const std::vector<int> shape = {numbers.row(), numbers.plane(), actual->row(), actual->plane()};
    return KernelRun("dt2" + type, form)
               .Image(numbers)
               .Bytes(integers.data(), integers.size() * sizeof(Integer))
               .Shape(shape, 4)
               .Run(size) &&
           KernelRun(type + "2dt", form)
               .Bytes(integers.data(), integers.size() * sizeof(Integer))
               .Image(actual)
               .Shape(shape, 4)
               .Run(size);
  });
}

TEST(Conversion, KeepsPlainValues) {
  ExpectConversion<uint8_t>("uchar");
  ExpectConversion<uint16_t>("ushort");
}

// Both kernels are the same in a network of floats and in one of halves.
TEST(Conversion, ChangesTheWidthOfFloats) {
  const Tensor source = NoiseTensor({.c = 2, .h = 2, .w = 5});
  for (const TensorForm& form : kTensorForms) {
    const TensorForm floats{"", form.images, false}, halves{"", form.images, true};
    for (const bool narrow : {true, false}) {
      Tensor actual(source.size);
      EXPECT_TRUE(KernelRun(narrow ? "float2half" : "half2float", form)
                      .Holding(narrow ? floats : halves)
                      .Image(source)
                      .Holding(narrow ? halves : floats)
                      .Image(&actual)
                      .Shape({source.row(), source.plane(), actual.row(), actual.plane()}, 4)
                      .Run(source.size));
      EXPECT_TRUE(SameTensors(source, actual, form)) << form.name;
    }
  }
}

}  // namespace
