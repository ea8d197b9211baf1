// Kernels that reduce tensors: pooling, reductions, soft-max and normalisation.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "support/kernel_run.h"

namespace {

// Checks OpenCL kernels that pool, reduce, normalise or pick extremes against results worked out
// in plain loops on small tensors. In each test, Computed builds the expected tensor from a
// function of the coordinates, and ExpectInEveryForm hands a tensor form and an output tensor to a
// lambda that sets up a KernelRun and returns its outcome. Inputs are passed to the run by value
// or reference, results by address. Where a kernel comes in two steps, the second consumes what
// the first wrote and runs only if the first succeeded. Pooling cases come from a table; the other
// tests loop over their variants.
struct Pooling {
  const char* kernel;
  int height, width, stride_h, stride_w;
};
// GoogleTest finds this by argument-dependent lookup, so it must stay in the namespace of Pooling.
// Without it a failing case would be shown as raw bytes instead of its kernel name.
void PrintTo(const Pooling& p, std::ostream* out) { *out << p.kernel; }

class Poolings : public testing::TestWithParam<Pooling> {};

// Pads of 1 on every side where the window allows it; those at the right and bottom only
// complete the last window.
TEST_P(Poolings, GoOverPaddedWindows) {
  const Pooling& p = GetParam();
  const std::string kernel = p.kernel;
  // Windows of 1 or 2 get no padding, larger ones get 1, each direction on its own: the 5x1 window
  // is padded above and below but not at the sides.
  const int pad_h = p.height > 2, pad_w = p.width > 2;
  // Sizes are chosen backwards from an output of 3 rows and 5 columns. For a 3x3 window with
  // stride 2 the input is 4 + 3 - 2 = 5 high and 8 + 3 - 2 = 9 wide; with its padding, 7 by 11, it
  // holds exactly (7 - 3) / 2 + 1 = 3 by (11 - 3) / 2 + 1 = 5 windows.
  const Extents in{.n = 2,
                   .c = 3,
                   .h = 2 * p.stride_h + p.height - 2 * pad_h,
                   .w = 4 * p.stride_w + p.width - 2 * pad_w};
  const Tensor source = NoiseTensor(in);
  Tensor padded({2, 3, 1, in.h + 2 * pad_h, in.w + 2 * pad_w}, 30000);
  // Border elements repeat the nearest element of the source. That element lies in every window
  // reaching the border, so the padding cannot change a maximum.
  const auto edge = [](int i, int size) { return std::clamp(i, 0, size - 1); };
  for (int z = 0; z < padded.planes(); ++z) {
    for (int y = 0; y < padded.size.h; ++y) {
      for (int x = 0; x < padded.size.w; ++x) {
        padded.at(z, y, x) = source.at(z, edge(y - pad_h, in.h), edge(x - pad_w, in.w));
      }
    }
  }
  const Extents size{2, 3, 1, 3, 5};
  const Tensor expected = Computed(size, [&](int n, int c, int, int y, int x) {
    // Window origin in source coordinates; it is -1 for the first window when there is padding.
    // The loops below clip the window to the source, so neither sum nor maximum sees a border
    // element.
    const int top = y * p.stride_h - pad_h, left = x * p.stride_w - pad_w;
    double largest = -1e9, sum = 0;
    for (int i = std::max(top, 0); i < std::min(top + p.height, in.h); ++i) {
      for (int j = std::max(left, 0); j < std::min(left + p.width, in.w); ++j) {
        const double value = source.at(n, c, 0, i, j);
        largest = std::max(largest, value);
        sum += value;
      }
    }
    // Only "ave" in the name selects the mean. The kernels named pooling_k1x1 take this branch
    // too, where the maximum of a single element is the element itself.
    if (kernel.find("ave") == kernel.npos) return largest;
    // The divisor counts leading padding but not trailing padding. For a 3x3 window with stride 1
    // the input is 3 high: the first window has top = -1 and divides by 2 - -1 = 3 though it sums
    // two rows, while the last has top = 1 and divides by 3 - 1 = 2.
    return sum / (std::min(top + p.height, in.h) - top) / (std::min(left + p.width, in.w) - left);
  });
  ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
    // Width and height are those of the unpadded source, but row and plane come from the padded
    // tensor, because that is the image the kernel reads.
    return KernelRun(kernel, form)
        .Image(padded)
        .Image(actual)
        .Shape({in.w, in.h, padded.row(), padded.plane(), actual->row(), actual->plane(), pad_w, 0,
                pad_h, 0, pad_w, pad_w, pad_h, pad_h},
               16)
        .Run(size);
  });
}

// The numbers are height, width, then the strides in the same order, and must agree with the name
// by hand: nothing parses it.
const Pooling kPoolings[] = {
    {"pooling_ave_k2x2_s2x2", 2, 2, 2, 2},     {"pooling_ave_k3x3_s1x1", 3, 3, 1, 1},
    {"pooling_ave_k3x3_s2x2", 3, 3, 2, 2},     {"pooling_ave_k3x3_s3x3", 3, 3, 3, 3},
    {"pooling_ave_k4x4_s1x1", 4, 4, 1, 1},     {"pooling_ave_k4x8_s4x8", 4, 8, 4, 8},
    {"pooling_ave_k5x1_s1x1", 5, 1, 1, 1},     {"pooling_ave_k7x7_s1x1", 7, 7, 1, 1},
    {"pooling_k1x1_s2x2", 1, 1, 2, 2},         {"pooling_k1x1_s4x4", 1, 1, 4, 4},
    {"pooling_max_k13x13_s1x1", 13, 13, 1, 1}, {"pooling_max_k2x2_s1x1", 2, 2, 1, 1},
    {"pooling_max_k2x2_s2x1", 2, 2, 2, 1},     {"pooling_max_k2x2_s2x2", 2, 2, 2, 2},
    {"pooling_max_k3x3_s1x1", 3, 3, 1, 1},     {"pooling_max_k3x3_s2x2", 3, 3, 2, 2},
    {"pooling_max_k3x3_s3x3", 3, 3, 3, 3},     {"pooling_max_k5x5_s1x1", 5, 5, 1, 1},
    {"pooling_max_k7x7_s3x3", 7, 7, 3, 3},     {"pooling_max_k9x9_s1x1", 9, 9, 1, 1}};

INSTANTIATE_TEST_SUITE_P(Kernels, Poolings, testing::ValuesIn(kPoolings));

// Makes 2 * 3 * 2 = 12 planes of 5 rows by 6 columns. The tests below repeat these numbers as
// literals (12 planes, 60 elements in a channel, 6 in a row), so a change here means changing them
// as well.
constexpr Extents kSize{.n = 2, .c = 3, .d = 2, .h = 5, .w = 6};

// What `all` makes of the elements that `f` visits.
struct Reduction {
  // Each start value gives way to the first element added, provided elements stay within 1e9 of
  // zero. A mean needs at least one Add, or it divides by a zero count.
  double sum = 0, product = 1, largest = -1e9, smallest = 1e9;
  int count = 0;
  void Add(double value) {
    sum += value;
    product *= value;
    largest = std::max(largest, value);
    smallest = std::min(smallest, value);
    ++count;
  }
};

TEST(GlobalPooling, ReducesChannelsAndRows) {
  const Tensor source = NoiseTensor(kSize);
  for (const bool rows : {false, true}) {
    for (const bool mean : {false, true}) {
      const Extents size{2, 3, rows ? 2 : 1, rows ? 5 : 1, 1};
      const Tensor expected = Computed(size, [&](int n, int c, int d, int y, int) {
        Reduction all;
        for (int k = 0; k < kSize.d; ++k) {
          for (int i = 0; i < kSize.h; ++i) {
            for (int j = 0; j < kSize.w; ++j) {
              // Without `rows` all 2 * 5 * 6 = 60 elements of a channel count; with it only the 6
              // of the output's own row, so depth and height survive in the result.
              if (!rows || (k == d && i == y)) all.Add(source.at(n, c, k, i, j));
            }
          }
        }
        return mean ? all.sum / all.count : all.largest;
      });
      ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
        const std::string kernel =
            std::string("global_pooling_") + (mean ? "ave" : "max") + (rows ? "_axis_w" : "");
        // Reciprocal of the number of elements reduced, 6 or 60, matching the count that the
        // expected mean divides by.
        const float factor = 1.0f / (rows ? 6 : 60);
        const std::vector<int> shape = {
            6, 5, 2, 3, source.row(), source.plane(), actual->row(), actual->plane()};
        KernelRun run(kernel, form);
        run.Image(source).Image(actual);
        // The variants differ in their arguments. Whole channels take the factor even for a
        // maximum, the row maximum takes neither factor nor local memory, and the row mean takes a
        // second group of four integers.
        if (!rows) {
          // The extents do not mirror the output here: both images' channels are folded into one
          // axis, 2 * 3 = 6.
          return run.Value(factor).Shape(shape, 8).Local(4 * 4).Run({1, 1, 1, 6, 4}, {4, 1, 1});
        }
        if (!mean) {
          return run.Shape({6, 5, source.row(), source.plane(), actual->row(), actual->plane()}, 16)
              .Run(size);
        }
        return run.Value(factor)
            .Shape(shape, 8)
            .Shape({-1, -1, 0, 0}, 4)
            .Local(2 * 4)
            .Run({2, 3, 2, 5, 2}, {2, 1, 1});
      });
    }
  }
}

TEST(Reductions, GoOverTheChannels) {
  const Tensor source = NoiseTensor(kSize);
  for (const std::string operation : {"mean", "max", "min", "prod"}) {
    // The channel axis is reduced to one, so the lambda ignores its channel argument and gathers
    // the three values found at one position.
    const Tensor expected =
        Computed({.n = 2, .d = 2, .h = 5, .w = 6}, [&](int n, int, int d, int y, int x) {
          Reduction all;
          for (int c = 0; c < kSize.c; ++c) all.Add(source.at(n, c, d, y, x));
          return operation == "mean"  ? all.sum / 3
                 : operation == "max" ? all.largest
                 : operation == "min" ? all.smallest
                                      : all.product;
        });
    // All four operations receive the factor 1/3, although only the expected mean involves a
    // division.
    ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
      return KernelRun("reduce_" + operation + "_axis_c", form)
          .Image(source)
          .Image(actual)
          .Value(1 / 3.0f)
          .Shape({6, 5, 2, 3, source.row(), source.plane(), actual->row(), actual->plane()}, 8)
          .Run(actual->size);
    });
  }
}

// Twelve integers in a fixed order, width, height, depth, channels, row, plane, first for the
// source and then for the target. The batch size is not among them.
std::vector<int> BothShapes(const Tensor& source, const Tensor& target) {
  return {source.size.w, source.size.h, source.size.d, source.size.c, source.row(), source.plane(),
          target.size.w, target.size.h, target.size.d, target.size.c, target.row(), target.plane()};
}

TEST(SoftMax, SharesOutAnAxis) {
  const Tensor source = NoiseTensor({.n = 2, .c = 3, .d = 2, .h = 5, .w = 21});
  for (const std::string axis : {"c", "h", "w", "w_reduce"}) {
    const Tensor expected = Computed(source.size, [&](int n, int c, int d, int y, int x) {
      double sum = 0;
      // Both "w" and "w_reduce" fall through to 21: they must give the same result and differ only
      // in how the kernel is run.
      const int length = axis == "c" ? 3 : axis == "h" ? 5 : 21;
      for (int i = 0; i < length; ++i) {
        sum += std::exp(axis == "c"   ? source.at(n, i, d, y, x)
                        : axis == "h" ? source.at(n, c, d, i, x)
                                      : source.at(n, c, d, y, i));
      }
      return std::exp(source.at(n, c, d, y, x)) / sum;
    });
    ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
      KernelRun run("softmax_axis_" + axis, form);
      run.Image(source).Image(actual).Shape(BothShapes(source, *actual), 16);
      // The plain kernels run over every element. The reducing one covers the 2 * 3 * 2 * 5 rows
      // with a last extent of 4 whatever their length, and needs local memory.
      if (axis != "w_reduce") return run.Run(source.size);
      return run.Local(4 * 4).Run({2, 3, 2, 5, 4}, {4, 1, 1});
    });
  }
}

TEST(Extremes, ArePositions) {
  // Ties occur only in the search over whole channels, where 60 elements share 7 values. Across
  // channels the values are offset by 0, 2 and 4 modulo 7 and so always differ.
  const Tensor source = Computed(kSize, [](int n, int c, int d, int y, int x) {
    return (n + 2 * c + 3 * d + 5 * y + 3 * x) % 7;  // with many equal ones
  });
  for (const bool largest : {true, false}) {
    const std::string name = largest ? "argmax_axis_" : "argmin_axis_";
    // Strict on purpose: an equal element never replaces the best so far, so the first one visited
    // wins.
    const auto beats = [&](float a, float b) { return largest ? a > b : a < b; };
    const Tensor channels =
        Computed({.n = 2, .d = 2, .h = 5, .w = 6}, [&](int n, int, int d, int y, int x) {
          int best = 0;
          for (int c = 1; c < 3; ++c) {
            if (beats(source.at(n, c, d, y, x), source.at(n, best, d, y, x))) best = c;
          }
          return best;
        });
    // The three elements along the width are the depth, row and column of the extreme element, in
    // that order.
    const Tensor places = Computed({.n = 2, .c = 3, .w = 3}, [&](int n, int c, int, int, int x) {
      int best[3] = {};
      for (int d = 0; d < kSize.d; ++d) {
        for (int i = 0; i < kSize.h; ++i) {
          for (int j = 0; j < kSize.w; ++j) {
            // Visits depth, then rows, then columns. For the maximum with n = c = 0, the first row
            // reads 0, 3, 6, ..., so the best becomes (0, 0, 2); the 6 at row 4, column 0 comes
            // later and is passed over.
            if (!beats(source.at(n, c, d, i, j), source.at(n, c, best[0], best[1], best[2]))) {
              continue;
            }
            best[0] = d, best[1] = i, best[2] = j;
          }
        }
      }
      return best[x];
    });
    ExpectInEveryForm(channels, [&](const TensorForm& form, Tensor* actual) {
      std::vector<int> shape = BothShapes(source, *actual);
      shape.push_back(1);
      return KernelRun(name + "c", form)
          .Image(source)
          .Image(actual)
          .Shape(shape, 16)
          .Run(actual->size);
    });
    ExpectInEveryForm(places, [&](const TensorForm& form, Tensor* actual) {
      std::vector<int> shape = BothShapes(source, *actual);
      shape.push_back(1);
      return KernelRun(name + "dhw", form)
          .Image(source)
          .Image(actual)
          .Shape(shape, 16)
          .Local(4 * 16)
          .Local(4 * 4)
          .Run({1, 1, 2, 3, 4}, {4, 1, 1});
    });
  }
}

TEST(TopK, SortsColumns) {
  // Since 3 * y modulo 4 runs 0, 3, 2, 1, 0, rows 0 and 4 tie in every column, which makes the
  // order of equal elements matter.
  const Tensor source = Computed(
      kSize, [](int n, int c, int d, int y, int x) { return (n + c + d + 3 * y + x) % 4; });
  const int k = 3;
  const Extents size{2, 3, 2, k, 6};
  // Gives the row holding the element of this rank, largest first; the stable sort keeps the lower
  // row ahead on ties. With n = c = d = 0 and x = 2 the column is 2, 1, 0, 3, 2, so ranks 0 to 2
  // are rows 3, 0 and 4.
  const auto order = [&](int n, int c, int d, int x, int rank) {
    std::vector<int> rows = {0, 1, 2, 3, 4};
    std::stable_sort(rows.begin(), rows.end(), [&](int a, int b) {
      return source.at(n, c, d, a, x) > source.at(n, c, d, b, x);
    });
    return rows[rank];
  };
  const Tensor expected = Computed(size, [&](int n, int c, int d, int y, int x) {
    return source.at(n, c, d, order(n, c, d, x, y), x);
  });
  const Tensor places =
      Computed(size, [&](int n, int c, int d, int y, int x) { return order(n, c, d, x, y); });
  ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
    Tensor indexes(size);
    // Runs once for each column, so the width 6 stands where the height usually does.
    const bool done = KernelRun("topk", form)
                          .Buffer(source.values)
                          .Buffer(&actual->values)
                          .Buffer(&indexes.values)
                          .Shape({source.row(), source.plane(), 2, 3, actual->row(),
                                  actual->plane(), indexes.row(), indexes.plane(), 5, 1},
                                 16)
                          .Value(k)
                          .Local(k * 4)
                          .Local(k * 4)
                          .Run({2, 3, 2, 6, 1}, {1, 1, 1});
    // The surrounding check compares only `actual`, so the second output has to be compared here,
    // in each form.
    EXPECT_TRUE(SameTensors(places, indexes, form));
    return done;
  });
}

// Mean and deviation of the elements that belong together.
struct Statistics {
  double sum = 0, squares = 0;
  int count = 0;
  void Add(double value) {
    sum += value;
    squares += value * value;
    ++count;
  }
  // The variance is the mean of the squares less the square of the mean: 1 and 3 give 10 / 2 - 4 =
  // 1. Epsilon goes under the root, which keeps the divisor above zero when all elements are
  // equal. Requires at least one Add.
  double Normal(double value, double epsilon) const {
    const double mean = sum / count;
    return (value - mean) / std::sqrt(squares / count - mean * mean + epsilon);
  }
};

TEST(Normalisation, TakesChannelsGroupsOrRows) {
  const Tensor source = NoiseTensor(kSize), factor = NoiseTensor(kSize, 5),
               offset = NoiseTensor(kSize, 6);
  const float epsilon = 0.25f, limit = 1.5f;
  // Weight and bias have six entries because the row variant looks them up by column; the others
  // use the first three, by channel. Slope is always looked up by channel.
  const std::vector<float> weight = {1, 0.5, 2, 1.5, 0.25, 1}, bias = {0, 0.5, -1, 1, 0, 2},
                           slope = {0.5, 0, 1};
  enum { kChannels, kGroups, kMultiplyAdd, kRows };
  for (const int kind : {kChannels, kGroups, kMultiplyAdd, kRows}) {
    // Planes that share their statistics: a channel's, or all of an image's.
    const int planes = kind == kGroups ? 6 : 2, groups = 12 / planes;
    const Tensor expected = Computed(kSize, [&](int n, int c, int d, int y, int x) {
      Statistics all;
      // Planes are numbered with depth running fastest, then channel, then image: n = 1, c = 0, d
      // = 1 is plane 7.
      const int z = (n * 3 + c) * 2 + d;
      for (int k = 0; k < 12; ++k) {
        for (int i = 0; i < kSize.h; ++i) {
          for (int j = 0; j < kSize.w; ++j) {
            // Integer division puts planes into groups. Plane 7 shares with 6 and 7 when `planes`
            // is 2, and with 6 to 11 when it is 6. The row variant takes just the element's own
            // row.
            if (kind == kRows ? k == z && i == y : k / planes == z / planes) {
              all.Add(source.at(k, i, j));
            }
          }
        }
      }
      const int constant = kind == kRows ? x : c;
      double value = all.Normal(source.at(z, y, x), epsilon) * weight[constant] + bias[constant];
      // Factor and offset act after weight and bias but before the activation, so the order of
      // these lines matters.
      if (kind == kMultiplyAdd) value = value * factor.at(z, y, x) + offset.at(z, y, x);
      return Activated(value, slope[c], limit);
    });
    ExpectInEveryForm(
        expected,
        [&](const TensorForm& form, Tensor* actual) {
          // Sized for the row variant, 12 planes at a pitch of 8; the others have at most 6 groups
          // at a pitch of 1.
          std::vector<float> mean(12 * 8), deviation(12 * 8);
          const int pitch = kind == kRows ? 8 : 1;
          const std::vector<int> shape = {6, 5, source.row(), source.plane(), pitch, pitch, planes};
          KernelRun first(kind == kRows ? "layer_norm_w_step0" : "instance_norm_step0", form);
          first.Image(source).Buffer(&mean).Buffer(&deviation).Value(epsilon).Shape(shape, 8);
          // Rows run over 12 planes by 5 rows with no local memory; the other kinds add two local
          // buffers and run over the groups. On failure the lambda stops, since the second step
          // would read statistics that were never written.
          if (kind == kRows ? !first.Run({1, 1, 1, 12, 5})
                            : !first.Local(16).Local(16).Run({1, 1, 1, groups, 4}, {4, 1, 1})) {
            return false;
          }
          const int row = source.row(), plane = source.plane();
          // This variant shares the first step with the per-channel one and differs only in the
          // second, which takes the factor and offset images too.
          if (kind == kMultiplyAdd) {
            return KernelRun("mad_in", form)
                .Image(source)
                .Image(factor)
                .Image(offset)
                .Image(actual)
                .Buffer(mean)
                .Buffer(deviation)
                .Buffer(weight)
                .Buffer(bias)
                .Buffer(slope)
                .Value(1)
                .Value(limit)
                .Shape({row, plane, row, plane, row, plane, 2, 3, row, plane, 1, 1, 1, 1, 1, 2}, 16)
                .Run(kSize);
          }
          return KernelRun(kind == kRows ? "layer_norm_w_step1" : "instance_norm_step1", form)
              .Image(source)
              .Image(actual)
              .Buffer(mean)
              .Buffer(deviation)
              .Buffer(weight)
              .Buffer(bias)
              .Buffer(slope)
              .Value(limit)
              .Shape({row, plane, 2, 3, row, plane, pitch, pitch, 1, 1, 1, planes, 1}, 16)
              .Run(kSize);
        },
        2e-5);
  }
}

TEST(Normalisation, AcrossChannels) {
  const Extents size{.n = 2, .c = 5, .h = 3, .w = 6};
  // Because 3 * c takes five different values modulo 5, each position holds 0.25, 1.25, 2.25, 3.25
  // and 4.25 across its channels, in varying order.
  const Tensor source = Computed(
      size, [](int n, int c, int, int y, int x) { return 0.25 + (n + 3 * c + y * x) % 5; });
  const float epsilon = 0.125f, threshold = 0.5f;
  const Tensor shares = Computed(size, [&](int n, int c, int, int y, int x) {
    double largest = 0, sum = 0;
    for (int i = 0; i < 5; ++i) largest = std::max<double>(largest, source.at(n, i, 0, y, x));
    // Scales by the largest channel and drops what does not exceed the threshold. The divisor is
    // 4.25 + 0.125 = 4.375, so 2.25 becomes 0.514 and stays, while 1.25 becomes 0.286 and counts
    // as 0.
    const auto kept = [&](int i) {
      const double part = source.at(n, i, 0, y, x) / (largest + epsilon);
      return part > threshold ? part : 0;
    };
    for (int i = 0; i < 5; ++i) sum += kept(i);
    // The three kept parts sum to 9.75 / 4.375 = 2.229, so the largest channel gets 0.971 / 2.354
    // = 0.413. Epsilon in the divisor leaves the shares adding up to slightly less than 1.
    return kept(c) / (sum + epsilon);
  });
  ExpectInEveryForm(shares, [&](const TensorForm& form, Tensor* actual) {
    Tensor between(size);
    // One triple serves for input and output of both steps, as all the tensors involved have the
    // same size.
    const std::vector<int> shape = {5, source.row(), source.plane(),
                                    5, source.row(), source.plane()};
    return KernelRun("max_select_norm_step0", form)
               .Image(source)
               .Image(&between)
               .Value(threshold)
               .Value(epsilon)
               .Shape(shape, 8)
               .Run(size) &&
           KernelRun("max_select_norm_step1", form)
               .Image(between)
               .Image(actual)
               .Value(epsilon)
               .Shape(shape, 8)
               .Run(size);
  });

  const Tensor unit = Computed(size, [&](int n, int c, int, int y, int x) {
    // Starting at epsilon puts it under the root: the squares add up to 35.3125, so each element
    // is divided by the root of 35.4375, about 5.95.
    double sum = epsilon;
    for (int i = 0; i < 5; ++i) sum += std::pow(source.at(n, i, 0, y, x), 2);
    return source.at(n, c, 0, y, x) / std::sqrt(sum);
  });
  ExpectInEveryForm(unit, [&](const TensorForm& form, Tensor* actual) {
    const float settings[2] = {2, epsilon};
    return KernelRun("normalizenn_axis_c", form)
        .Image(source)
        .Image(actual)
        .Shape({1, 5, source.row(), source.plane(), actual->row(), actual->plane()}, 8)
        .Value(settings, 8)
        .Run(size);
  });
}

}  // namespace
