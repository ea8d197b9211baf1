// Kernels that combine, move and resize tensors, against their plain meaning.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "support/kernel_run.h"

namespace {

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

TEST(Upsampling, RepeatsElements) {
  const Tensor source = NoiseTensor({.n = 2, .c = 3, .d = 2, .h = 3, .w = 5});
  for (const bool volumes : {false, true}) {
    const Extents size{2, 3, volumes ? 4 : 2, 6, 10};
    const auto value = [&](int n, int c, int d, int y, int x) {
      return source.at(n, c, volumes ? d / 2 : d, y / 2, x / 2) * (volumes ? 1 : 0.5);
    };
    ExpectInEveryForm(Computed(size, value), [&](const TensorForm& form, Tensor* actual) {
      KernelRun run(volumes ? "upsample3d_2x2x2" : "upsample_2x2", form);
      run.Image(source).Image(actual);
      if (volumes) {
        run.Shape({5, 3, 2, 3, source.row(), source.plane(), 10, 6, 4, 3, actual->row(),
                   actual->plane(), 2, 2, 2},
                  16);
      } else {
        run.Value(0.5f).Shape(
            {source.row(), source.plane(), 10, 6, actual->row(), actual->plane(), 2, 2}, 8);
      }
      return run.Run(size);
    });
  }
}

TEST(NearestResize, TakesTheNextPixel) {
  const Tensor source = NoiseTensor({.n = 2, .c = 3, .h = 5, .w = 6});
  for (const Extents& size : {Extents{2, 3, 1, 9, 13}, Extents{2, 3, 1, 3, 4}}) {
    for (const int aligned : {0, 1}) {
      const float scale[2] = {float(6 - aligned) / (size.w - aligned),
                              float(5 - aligned) / (size.h - aligned)};
      const auto from = [&](int i, int axis) { return int(i * scale[axis] + aligned * 0.5f); };
      const auto value = [&](int n, int c, int, int y, int x) {
        return source.at(n, c, 0, from(y, 1), from(x, 0));
      };
      ExpectInEveryForm(Computed(size, value), [&](const TensorForm& form, Tensor* actual) {
        return KernelRun("resize_nearest", form)
            .Image(source)
            .Image(actual)
            .Shape({source.row(), source.plane(), actual->row(), actual->plane(), 0, aligned}, 8)
            .Value(scale, 8)
            .Run(size);
      });
    }
  }
}

// Where a grid's number leads on an axis of `size` pixels.
double GridPosition(double at, int size, int aligned, int border) {
  const double low = aligned ? 0 : -0.5, high = aligned ? size - 1 : size - 0.5;
  double p = low + (at + 1) / 2 * (high - low);
  while (border == 2 && (p < low || p > high)) p = p < low ? 2 * low - p : 2 * high - p;
  return border ? std::clamp(p, 0.0, size - 1.0) : p;
}

TEST(GridSample, FollowsTheGrid) {
  for (const bool volumes : {false, true}) {
    const Extents in{.n = 2, .c = 3, .d = volumes ? 4 : 1, .h = 5, .w = 6};
    const Extents out{.n = 2, .c = 3, .d = volumes ? 2 : 1, .h = 3, .w = 5};
    const Tensor source = NoiseTensor(in);
    // Output depth, height and width lie along the grid's C, D and H.
    const Extents grid_size = volumes ? Extents{2, 2, 3, 5, 3} : Extents{2, 3, 1, 5, 2};
    const Tensor grid = Computed(grid_size, [](int n, int c, int d, int y, int x) {
      return (n + 2 * c + 3 * d + 5 * y + 7 * x) % 11 * 0.3125 - 1.5;  // exact in halves
    });
    for (int mode = 0; mode < 12; ++mode) {
      const int nearest = mode % 2, border = mode / 2 % 3, aligned = mode / 6;
      const auto value = [&](int n, int c, int d, int y, int x) {
        const auto coordinate = [&](int i) {
          return volumes ? grid.at(n, d, y, x, i) : grid.at(n, y, 0, x, i);
        };
        double at[3] = {GridPosition(coordinate(0), in.w, aligned, border),
                        GridPosition(coordinate(1), in.h, aligned, border),
                        volumes ? GridPosition(coordinate(2), in.d, aligned, border) : 0};
        if (nearest) std::for_each(at, at + 3, [](double& v) { v = std::nearbyint(v); });
        double sum = 0;
        for (int k = 0; k < in.d; ++k) {
          for (int i = 0; i < in.h; ++i) {
            for (int j = 0; j < in.w; ++j) {
              const auto near = [](double a, int b) { return std::max(0.0, 1 - std::abs(a - b)); };
              sum += near(at[0], j) * near(at[1], i) * near(at[2], k) * source.at(n, c, k, i, j);
            }
          }
        }
        return sum;
      };
      ExpectInEveryForm(
          Computed(out, value),
          [&](const TensorForm& form, Tensor* actual) {
            return KernelRun(volumes ? "grid_sample_5d" : "grid_sample_4d", form)
                .Image(source)
                .Image(actual)
                .Image(grid)
                .Shape({in.w, in.h, in.d, in.c, source.row(), source.plane(), out.h, out.d, out.c,
                        actual->row(), actual->plane(), grid.row(), grid.plane(), aligned, nearest,
                        border},
                       16)
                .Run(out);
          },
          1e-4);
    }
  }
}

TEST(CameraPictures, ConvertBothWays) {
  const Extents colours{.c = 3, .h = 4, .w = 6};
  const Tensor rgb =
      Computed(colours, [](int, int c, int, int y, int x) { return c * 60 + y * 11 + x * 7.5; });
  for (int mode = 0; mode < 8; ++mode) {
    const int in_order = mode % 2, v_first = mode / 2 % 2, one_plane = mode / 4;
    const auto colour = [&](int c, int y, int x) { return rgb.at(in_order ? c : 2 - c, y, x); };
    const auto level = [&](int kind, int y, int x) {  // 0 luma, 1 U, 2 V
      const double r = colour(0, y, x), g = colour(1, y, x), b = colour(2, y, x);
      const double value = kind == 0   ? 0.299 * r + 0.587 * g + 0.114 * b
                           : kind == 1 ? 128 - 0.1687 * r - 0.3313 * g + 0.5 * b
                                       : 128 + 0.5 * r - 0.4187 * g - 0.0813 * b;
      return std::clamp(std::trunc(value), 0.0, 255.0);
    };
    const Extents size = one_plane ? Extents{.h = 6, .w = 6} : Extents{.c = 2, .h = 4, .w = 6};
    const Tensor frame = Computed(size, [&](int, int c, int, int y, int x) {
      if (c == 0 && y < 4) return level(0, y, x);
      const int pair_row = c ? y : y - 4;
      if (pair_row > 1) return 0.0;
      return level((x % 2 == 0) == v_first ? 2 : 1, 2 * pair_row + 1, x | 1);
    });
    ExpectInEveryForm(frame, [&](const TensorForm& form, Tensor* actual) {
      actual->values.assign(actual->values.size(), 0);
      return KernelRun("rgb_to_nv21", form)
          .Image(rgb)
          .Image(actual)
          .Shape({4, rgb.row(), rgb.plane(), size.h, actual->row(), actual->plane(), in_order,
                  v_first},
                 8)
          .Run({.h = 4, .w = 6});
    });
    const Tensor back = Computed(colours, [&](int, int c, int, int y, int x) {
      const auto chroma = [&](int place) {
        return (one_plane ? frame.at(0, 4 + y / 2, x / 2 * 2 + place)
                          : frame.at(1, y / 2, x / 2 * 2 + place)) -
               128;
      };
      const double u = chroma(v_first), v = chroma(!v_first), luma = frame.at(0, y, x);
      const double values[3] = {luma + 1.402 * v, luma - 0.34414 * u - 0.71414 * v,
                                luma + 1.772 * u};
      return values[in_order ? c : 2 - c];
    });
    ExpectInEveryForm(back, [&](const TensorForm& form, Tensor* actual) {
      return KernelRun("nv21_to_rgb", form)
          .Image(frame)
          .Image(actual)
          .Shape({size.h, frame.row(), frame.plane(), 4, actual->row(), actual->plane(), in_order,
                  v_first},
                 8)
          .Run({.h = 4, .w = 6});
    });
  }
}

TEST(CostVolume, ComparesShiftedFeatures) {
  const Extents in{.n = 2, .c = 3, .h = 2, .w = 6}, out{.n = 2, .c = 5, .h = 2, .w = 6};
  const Tensor a = NoiseTensor(in, 1), b = NoiseTensor(in, 2);
  const auto value = [&](int n, int shift, int, int y, int x) {
    double sum = 0;
    for (int c = 0; c < 3 && x >= shift; ++c)
      sum += a.at(n, c, 0, y, x) * b.at(n, c, 0, y, x - shift);
    return sum / 3;
  };
  ExpectInEveryForm(Computed(out, value), [&](const TensorForm& form, Tensor* actual) {
    return KernelRun("cost_volume", form)
        .Image(a)
        .Image(b)
        .Image(actual)
        .Shape({a.row(), a.plane(), b.row(), b.plane(), actual->row(), actual->plane(), 3, 5}, 16)
        .Run(out);
  });
}

// 2 x 2 cells of 150 pixels with boxes of 60, sqrt(60 * 111) and 2 : 1.
TEST(PriorBoxes, SurroundTheirCells) {
  const float settings[8] = {150, 150, 0.5f, 0.1f, 0.2f, 0.3f, 0.4f};
  const double half_width[3] = {30, std::sqrt(6660) / 2, 30 * std::sqrt(2)};
  const double half_height[3] = {30, std::sqrt(6660) / 2, 30 / std::sqrt(2)};
  const auto value = [&](int, int c, int, int y, int) {
    const int side = y % 4, box = y / 4 % 3, cell = y / 12;
    if (c) return double(settings[3 + side]);
    const double center = 75 + 150 * (side % 2 ? cell / 2 : cell % 2);
    const double half = side % 2 ? half_height[box] : half_width[box];
    return (center + (side < 2 ? -half : half)) / 300;
  };
  ExpectInEveryForm(
      Computed({.c = 2, .h = 48}, value), [&](const TensorForm& form, Tensor* actual) {
        return KernelRun("priorbox", form)
            .Buffer(std::vector<float>{60})
            .Buffer(std::vector<float>{111})
            .Buffer(std::vector<float>{1, 2})
            .Image(actual)
            .Shape({1, 1, 2, 1, 48, 2, actual->row(), actual->plane(), 2, 2, 300, 300, 1, 1, 3}, 16)
            .Value(settings, 32)
            .Run({.h = 2, .w = 2});
      });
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

TEST(Conversion, NeedsNothingForTheSameType) {
  for (const TensorForm& form : kTensorForms) {
    EXPECT_TRUE(KernelRun("input", form).Run({}));
    EXPECT_TRUE(KernelRun("output", form).Run({}));
  }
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
