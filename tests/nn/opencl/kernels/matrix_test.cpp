// Products, the inverse, recurrent steps and Fourier transforms.
#include <gtest/gtest.h>

#include <cmath>

#include "support/kernel_run.h"

namespace {

// Compares kernels that sum over many elements with the same sums written out as plain loops in
// double. Inner products, the matrix product and the recurrent network go through
// ExpectInEveryForm with a known result. The inverse and the Fourier transforms go over
// kTensorForms themselves: the first is judged by multiplying it with its source, the second feed
// the computed spectrum back into the inverse passes. Kernels with several passes hand tensors
// from one run to the next, so their runs have to keep their order.
const std::vector<float> kBias = {1, -2, 3, 0.5, 0, 1, 0.25}, kSlope = {0, 0.5, 2, 1, 0, 3, 1};
constexpr float kLimit = 6;

// All three kernels share the bias, slope and limit above, but each sums over other axes: a whole
// image, the channels at one position, or one row.
TEST(InnerProducts, GoOverTheirAxes) {
  const Tensor source = NoiseTensor({.n = 2, .c = 5, .h = 3, .w = 6});
  const auto run = [&](const char* kernel, const TensorForm& form, const WeightTable& weights,
                       Tensor* actual, int entry, int items) {
    // The block opens with the width, height and channels of the source, the same in all three
    // parts. The pitches of the weights are asked for by form, unlike those of the tensors.
    KernelRun run(kernel, form, entry);
    run.Image(source).Image(actual).Image(weights).Buffer(kBias).Buffer(kSlope).Value(kLimit).Shape(
        {6, 3, 5, source.row(), source.plane(), actual->size.c, actual->row(), actual->plane(),
         weights.row(form), weights.plane(form), 1, 1, 1, 1, 1},
        16);
    if (!items) return run.Run(actual->size);
    // One work group of items for each output of each of the two images, sharing 16 bytes of local
    // memory per item; with 4 items that is 64 bytes.
    return run.Local(items * 16).Run({1, 1, 2, actual->size.c, items}, {size_t(items), 1, 1});
  };

  const WeightTable whole = NoiseWeights(7, 15, 6);  // a row of each channel after the other
  ExpectInEveryForm(Computed({.n = 2, .c = 7},
                             [&](int n, int o, int, int, int) {
                               double sum = kBias[o];
                               // All 5 * 3 * 6 = 90 elements of an image. Number 40 is channel 2,
                               // row 0, column 4, and its weight lies in row 6 = 2 * 3 + 0, column
                               // 4.
                               for (int i = 0; i < 90; ++i) {
                                 sum += source.at(n, i / 18, 0, i / 6 % 3, i % 6) *
                                        whole.at(o, i / 6, i % 6);
                               }
                               return Activated(sum, kSlope[o], kLimit);
                             }),
                    [&](const TensorForm& form, Tensor* actual) {
                      return run("inner_product_axis_chw", form, whole, actual, 0, 4);
                    });

  // Five weights for each output, used again at each position, so height and width pass through
  // unchanged.
  const WeightTable channels = NoiseWeights(7, 5, 1);
  ExpectInEveryForm(Computed({.n = 2, .c = 7, .h = 3, .w = 6},
                             [&](int n, int o, int, int y, int x) {
                               double sum = kBias[o];
                               for (int c = 0; c < 5; ++c) {
                                 sum += source.at(n, c, 0, y, x) * channels.at(o, c, 0);
                               }
                               return Activated(sum, kSlope[o], kLimit);
                             }),
                    [&](const TensorForm& form, Tensor* actual) {
                      return run("inner_product_axis_c", form, channels, actual, 0, 0);
                    });

  const WeightTable rows = NoiseWeights(7, 6, 1);
  // Two entries of the same kernel, which must agree with one reference.
  for (const int entry : {0, 1}) {
    ExpectInEveryForm(Computed({.n = 2, .c = 5, .h = 3, .w = 7},
                               [&](int n, int c, int, int y, int x) {
                                 // Outputs lie along the width here, so the bias goes by x while
                                 // the slope still goes by channel.
                                 double sum = kBias[x];
                                 for (int k = 0; k < 6; ++k) {
                                   sum += source.at(n, c, 0, y, k) * rows.at(x, k, 0);
                                 }
                                 return Activated(sum, kSlope[c], kLimit);
                               }),
                      [&](const TensorForm& form, Tensor* actual) {
                        return run("inner_product_axis_w", form, rows, actual, entry, 0);
                      });
  }
}

TEST(MatrixProduct, RepeatsOperandsAndTakesVectors) {
  // A matrix for each channel, one matrix repeated over images and channels, and vectors whose
  // five elements are the channels of a.
  const Extents sizes[][2] = {{{.n = 2, .c = 3, .h = 3, .w = 5}, {.n = 2, .c = 3, .h = 5, .w = 6}},
                              {{.n = 2, .c = 3, .h = 3, .w = 5}, {.h = 5, .w = 6}},
                              {{.n = 2, .c = 5}, {.h = 5, .w = 6}}};
  for (const auto& size : sizes) {
    const Tensor a = NoiseTensor(size[0]), b = NoiseTensor(size[1], 2);
    const bool vectors = a.size.w == 1;
    // Products of vectors have one row in one channel for each image, so only the first slope
    // applies to them.
    const Extents out = vectors ? Extents{.n = 2, .w = 6} : Extents{2, 3, 1, 3, 6};
    ExpectInEveryForm(
        Computed(out,
                 [&](int n, int c, int, int y, int x) {
                   double sum = 0;
                   // The shared length, 5 in each case: the width of a, or its channels for
                   // vectors, against the height of b.
                   for (int k = 0; k < 5; ++k) {
                     sum += (vectors ? a.at(n, k, 0, 0, 0) : a.at(n, c, 0, y, k)) *
                            b.at(n % b.size.n, c % b.size.c, 0, k, x);
                   }
                   return Activated(sum, kSlope[c], kLimit);
                 }),
        [&](const TensorForm& form, Tensor* actual) {
          // The extents and pitches of both operands fill the first block up to its 16 words, so
          // the pitches of the target move to a second one.
          return KernelRun("matmul_axis_w", form)
              .Image(a)
              .Image(actual)
              .Image(b)
              .Buffer(kSlope)
              .Value(kLimit)
              .Shape({a.size.n, a.size.c, 1, a.size.h, a.size.w, a.row(), a.plane(), b.size.n,
                      b.size.c, 1, b.size.h, b.size.w, b.row(), b.plane(), out.c, 1},
                     16)
              .Shape({actual->row(), actual->plane(), 1, 1, 1}, 8)
              .Run(out);
        });
  }
}

TEST(Inverse, ChangesRowsWhereItMust) {
  const Extents size{.n = 2, .c = 2, .h = 5, .w = 5};
  Tensor source = NoiseTensor(size);
  // A zero as the first pivot of all four matrices (2 images * 2 channels); elimination would
  // divide by it unless rows are exchanged.
  for (int z = 0; z < 4; ++z) source.at(z, 0, 0) = 0;
  for (const TensorForm& form : kTensorForms) {
    Tensor inverse(size);
    // Bytes in an element. Local memory is sized in elements: twice 8 * 8 for matrices and three
    // times 8 for rows or columns, matching the 8 x 8 work group that handles one 5 x 5 matrix.
    const size_t element = form.halves ? 2 : 4;
    EXPECT_TRUE(KernelRun("inverse", form)
                    .Image(source)
                    .Image(&inverse)
                    .Local(element * 64)
                    .Local(element * 64)
                    .Local(element * 8)
                    .Local(element * 8)
                    .Local(element * 8)
                    .Shape({source.row(), source.plane(), inverse.row(), inverse.plane(), 5}, 8)
                    .Run({2, 2, 1, 8, 8}, {8, 8, 1}));
    const Tensor identity = Computed(size, [](int, int, int, int y, int x) { return y == x; });
    // Multiplying back avoids a second inversion on the host: the source times its inverse has to
    // give the identity.
    const Tensor product = Computed(size, [&](int n, int c, int, int y, int x) {
      double sum = 0;
      for (int k = 0; k < 5; ++k) sum += source.at(n, c, 0, y, k) * inverse.at(n, c, 0, k, x);
      return sum;
    });
    EXPECT_TRUE(SameTensors(identity, product, form, 1e-4)) << form.name;
  }
}

TEST(Lstm, RemembersBetweenSteps) {
  constexpr int kInputs = 6, kCells = 5, kSteps = 3;
  const Tensor source = NoiseTensor({.n = 2, .h = kSteps, .w = kInputs});
  // Four blocks of kCells rows in the order input gate, forget gate, candidate, output gate; row 7
  // is the forget gate of cell 2.
  const WeightTable in = NoiseWeights(4 * kCells, kInputs, 1, 3);
  const WeightTable back = NoiseWeights(4 * kCells, kCells, 1, 4);
  std::vector<float> bias;
  for (int i = 0; i < 4 * kCells; ++i) bias.push_back(i % 5 * 0.25f);

  Tensor expected({.n = 2, .h = kSteps, .w = kCells});
  for (int n = 0; n < 2; ++n) {
    // Both states start at zero again for each image, since the two sequences are independent.
    double cells[kCells] = {}, last[kCells] = {};
    for (int t = 0; t < kSteps; ++t) {
      double gates[4 * kCells];
      // All gates are summed before the cells change, as each row needs the complete output of the
      // previous step in last.
      for (int row = 0; row < 4 * kCells; ++row) {
        gates[row] = bias[row];
        for (int k = 0; k < kInputs; ++k) gates[row] += source.at(n, t, k) * in.at(row, k, 0);
        for (int k = 0; k < kCells; ++k) gates[row] += last[k] * back.at(row, k, 0);
      }
      const auto sigmoid = [](double v) { return 1 / (1 + std::exp(-v)); };
      for (int i = 0; i < kCells; ++i) {
        // The new cell value has to be stored first, because the output two lines below is taken
        // from it and not from the old one.
        cells[i] = sigmoid(gates[kCells + i]) * cells[i] +
                   sigmoid(gates[i]) * std::tanh(gates[2 * kCells + i]);
        last[i] = sigmoid(gates[3 * kCells + i]) * std::tanh(cells[i]);
        expected.at(n, t, i) = float(last[i]);
      }
    }
  }
  ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
    Tensor gates({.n = 2, .d = kSteps, .h = 4, .w = kCells});
    // The sums of a step have a row for each image, all gates side by side.
    Tensor sums({.n = 2, .h = 4, .w = 8});
    // Filled with a large number that half precision can still hold: if the first step used the
    // stored cells instead of zeros, the result would be far off.
    std::vector<float> cells(16, 30000);
    // Runs once for all steps: the products with the inputs plus the bias, which do not depend on
    // earlier outputs.
    bool done = KernelRun("lstm_step0", form)
                    .Image(source)
                    .Image(&gates)
                    .Image(in)
                    .Buffer(bias)
                    .Shape({kInputs, source.row(), source.plane(), kCells, kSteps, gates.row(),
                            gates.plane(), in.row(form), in.plane(form), 1, 1},
                           16)
                    .Run({2, 1, kSteps, 4, kCells});
    for (int t = 0; t < kSteps; ++t) {
      // Step t reads the output of step t - 1 from actual, adds its products to the gates in sums,
      // and lstm_step2 then updates the cells and writes output t. The steps therefore cannot be
      // swapped. Having done last keeps an earlier failure without skipping the later steps.
      done = KernelRun("lstm_step1", form)
                 .Value(t)
                 .Image(*actual)
                 .Rows(&sums)
                 .Image(back)
                 .Image(gates)
                 .Shape({kCells, kSteps, actual->row(), actual->plane(), kCells, 8, 32,
                         back.row(form), back.plane(form), gates.row(), gates.plane()},
                        16)
                 .Run({1, 1, 2, 4, kCells}) &&
             KernelRun("lstm_step2", form)
                 .Value(t)
                 .Rows(&sums)
                 .Image(actual)
                 .Buffer(&cells)
                 .Shape({kCells, 8, 32, kSteps, actual->row(), actual->plane(), 8, 8}, 8)
                 .Run({1, 1, 1, 2, kCells}) &&
             done;
    }
    return done;
  });
}

// A transform's radix and number of stages.
std::vector<int> Radix(int length) {
  // Takes the largest radix with a power equal to length: 64 gives {8, 8, 8, 2}, 16 gives {4, 4,
  // 4, 2}, 32 gives {16, 2, 2, 5}. Other lengths, such as 12, give an empty list, and RunPass
  // reads the first entry, so it needs a power of two from 2 up.
  for (const int radix : {8, 4, 2}) {
    int stages = 0, power = 1;
    for (; power < length; power *= radix) ++stages;
    if (power == length) return {length / radix, radix, radix, stages};
  }
  return {};
}

// Joins two lists; it does not add their elements. The order of the operands is the order of the
// words in the block.
std::vector<int> operator+(std::vector<int> a, const std::vector<int>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// One pass, with the argument block of the operators.
bool RunPass(const std::string& kernel, const TensorForm& form, Tensor& from, Tensor* to,
             int length, int other, int images, float scale) {
  // The end of the name decides the direction, and with it whether the work items of a group lie
  // along the width or the height.
  const bool rows = kernel.ends_with("rows");
  const auto geometry = [](const Tensor& t) {
    return std::vector<int>{t.size.w, t.size.h, t.size.c, t.row(), t.plane()};
  };
  // One work item for each group of radix elements: a length of 64 takes 8. Local memory has 8
  // bytes for each element, a pair of floats.
  const int items = Radix(length)[0];
  return KernelRun(kernel, form)
      .Buffer(from.values)
      .Buffer(&to->values)
      .Local(length * 8)
      .Shape(geometry(from) + geometry(*to) + std::vector<int>{other} + Radix(length), 16)
      .Value(scale)
      .Run(rows ? Extents{1, images, 1, other, items} : Extents{1, images, 1, items, other},
           rows ? std::vector<size_t>{size_t(items), 1, 1}
                : std::vector<size_t>{1, size_t(items), 1});
}

TEST(FourierTransforms, HoldTheSpectrumAndComeBack) {
  for (const Extents& size : {Extents{.n = 1, .c = 2, .h = 16, .w = 64}, Extents{.c = 2, .w = 8}}) {
    const Tensor source = NoiseTensor(size);
    // The spectrum of real input is symmetric, so width / 2 + 1 frequencies hold all of it: 33 for
    // a width of 64.
    const int height = size.h, width = size.w, frequencies = width / 2 + 1;
    // Depth is the vertical frequency, height the horizontal one, and the width of 2 holds the
    // real and the imaginary part.
    const Extents spectrum{1, 2, height, frequencies, 2};
    const Tensor expected = Computed(spectrum, [&](int, int c, int v, int u, int part) {
      double sum = 0;
      for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
          const double turn = 2 * M_PI * (double(u * x) / width + double(v * y) / height);
          sum += source.at(c, y, x) * (part ? -std::sin(turn) : std::cos(turn));
        }
      }
      // Matches the 0.125 given to the last forward pass; the sums are not normalized otherwise.
      return sum / 8;
    });
    for (const TensorForm& form : kTensorForms) {
      Tensor in = source, out(spectrum), back(size);
      // Rows of complex numbers as pairs of floats side by side, so 33 frequencies take a width of
      // 66.
      Tensor between({1, 2, 1, height, 2 * frequencies});
      // With a single row there is nothing to transform along the height, and the row pass writes
      // the spectrum directly.
      if (height > 1) {
        EXPECT_TRUE(RunPass("fft_rows", form, in, &between, width, height, 2, 1));
        EXPECT_TRUE(RunPass("fft_cols", form, between, &out, height, between.size.w, 2, 0.125f));
      } else {
        EXPECT_TRUE(RunPass("fft_rows", form, in, &out, width, 1, 2, 0.125f));
      }
      EXPECT_TRUE(SameTensors(expected, out, form, 5e-5)) << form.name;
      // Going there and back without scaling multiplies by width * height, and the forward pass
      // has already divided by 8. This leaves 8 / 1024 for the large size and 8 / 8 = 1 for the
      // small one.
      const float scale = 8.0f / (width * height);
      if (height > 1) {
        // The inverse undoes the passes in reverse, columns before rows, and overwrites between,
        // which is no longer needed.
        EXPECT_TRUE(RunPass("ifft_cols", form, out, &between, height, between.size.w, 2, 1));
        EXPECT_TRUE(RunPass("ifft_rows", form, between, &back, width, height, 2, scale));
      } else {
        EXPECT_TRUE(RunPass("ifft_rows", form, out, &back, width, 1, 2, scale));
      }
      EXPECT_TRUE(SameTensors(source, back, form, 5e-5)) << form.name;
    }
  }
}

}  // namespace
