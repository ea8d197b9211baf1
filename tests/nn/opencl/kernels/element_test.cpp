// Kernels that work element by element.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "support/kernel_run.h"

namespace {

// Compares elementwise kernels, and one that looks across channels, with references worked out in
// double on the host. A test builds its sources, lets Computed call a lambda for each coordinate
// of the expected tensor, and hands ExpectInEveryForm a callback that binds arguments to a
// KernelRun and returns the result of Run. The order of binding differs between kernels: compare
// takes its target before the second operand, where takes it after all three sources. A slope,
// limit or other constant goes both into the reference and into the run, so the two have to change
// together.
constexpr Extents kSize{.n = 2, .c = 3, .d = 2, .h = 3, .w = 6};

// Four words in this order; a caller with more parameters appends them, as math_function does with
// its code.
std::vector<int> Pitches(const Tensor& source, const Tensor& target) {
  return {source.row(), source.plane(), target.row(), target.plane()};
}

// The reference is a plain function pointer, so the lambdas in the table cannot capture anything
// and have to spell out parameters such as elu's 0.5.
struct Function {
  const char* kernel;
  double (*value)(double);
};

TEST(Functions, MatchTheLibrary) {
  const Function functions[] = {
      {"sigmoid", [](double v) { return 1 / (1 + std::exp(-v)); }},
      {"tanh", [](double v) { return std::tanh(v); }},
      {"softplus", [](double v) { return std::log1p(std::exp(v)); }},
      {"hardswish", [](double v) { return v * std::clamp(v + 3, 0.0, 6.0) / 6; }},
      {"gelu", [](double v) { return v / 2 * (1 + std::erf(v / std::sqrt(2))); }},
      {"gelu_tanh",
       [](double v) {
         // Gelu with the error function replaced by the tanh of a cubic, hence a kernel of its
         // own: at v = 1 this gives about 0.8412, the entry above about 0.8413.
         return v / 2 * (1 + std::tanh(std::sqrt(2 / M_PI) * (v + 0.044715 * v * v * v)));
       }},
      {"elu", [](double v) { return v < 0 ? 0.5 * std::expm1(v) : v; }},
      {"hardsigmoid", [](double v) { return std::clamp(0.5 * v + 0.25, 0.0, 1.0); }}};
  const Tensor source = NoiseTensor(kSize);
  for (const Function& f : functions) {
    // A std::string, so that the comparisons below look at the text and not at the pointer.
    const std::string name = f.kernel;
    const Tensor expected = Computed(kSize, [&](int n, int c, int d, int y, int x) {
      return f.value(source.at(n, c, d, y, x));
    });
    ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
      KernelRun run(name, form);
      run.Image(source).Image(actual);
      // The factor of elu is bound before the shape block, the two values of hardsigmoid after it.
      if (name == "elu") run.Value(0.5f);
      run.Shape(Pitches(source, *actual), 4);
      if (name == "hardsigmoid") run.Value(0.5f).Value(0.25f);
      return run.Run(kSize);
    });
  }
}

TEST(Functions, OfTheMathLayerGoByCode) {
  // The position in this table is the code passed to the kernel, so the entries cannot be
  // reordered: 0 is exp, 1 log, 2 negation, 3 square root, 4 absolute value, 5 reciprocal.
  double (*const functions[])(double) = {std::exp,  std::log,  [](double v) { return -v; },
                                         std::sqrt, std::fabs, [](double v) { return 1 / v; }};
  // Runs from 0.25 to 0.25 + 2 + 1 + 0.625 = 3.875. The values must stay above zero for the
  // logarithm, the root and the reciprocal to be finite.
  const Tensor source =
      Computed(kSize, [](int, int c, int, int y, int x) { return 0.25 + c + y * 0.5 + x * 0.125; });
  for (int code = 0; code < 6; ++code) {
    const Tensor expected = Computed(kSize, [&](int n, int c, int d, int y, int x) {
      return functions[code](source.at(n, c, d, y, x));
    });
    ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
      std::vector<int> shape = Pitches(source, *actual);
      shape.push_back(code);
      return KernelRun("math_function", form)
          .Image(source)
          .Image(actual)
          .Value(-1.0f)
          .Shape(shape, 8)
          .Run(kSize);
    });
  }
}

TEST(ChannelConstants, ActOnTheirChannels) {
  const Tensor source = NoiseTensor(kSize);
  // For clamp these are the upper and the lower bounds, and std::clamp needs second[c] <= first[c]
  // in each channel. For relu, second holds the slopes.
  const std::vector<float> first = {1, 0.5, 1.5}, second = {-0.5, 0, -1};
  // Runs one kernel: value gets the element, its channel and its plane counted over images,
  // channels and depth, and arguments binds whatever follows the two images. Element n = 1, c = 2,
  // d = 1 lies in plane (1 * 3 + 2) * 2 + 1 = 11.
  const auto expect = [&](const char* kernel, auto value, auto arguments) {
    const Tensor expected = Computed(kSize, [&](int n, int c, int d, int y, int x) {
      return value(source.at(n, c, d, y, x), c, (n * kSize.c + c) * kSize.d + d);
    });
    ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
      KernelRun run(kernel, form);
      run.Image(source).Image(actual);
      arguments(run, *actual);
      return run.Run(kSize);
    });
  };
  const auto shape = [&](const Tensor& actual) {
    return std::vector<int>{source.row(), source.plane(), kSize.d, kSize.c,
                            actual.row(), actual.plane(), 1,       1};
  };
  expect(
      "relu", [&](double v, int c, int) { return Activated(v, second[c], 1.25); },
      [&](KernelRun& run, const Tensor& actual) {
        run.Buffer(second).Value(1.25f).Shape(shape(actual), 8);
      });
  expect(
      "clamp", [&](double v, int c, int) { return std::clamp<double>(v, second[c], first[c]); },
      [&](KernelRun& run, const Tensor& actual) {
        // The upper bounds are bound first, the reverse of the order in std::clamp.
        run.Buffer(first).Buffer(second).Shape(shape(actual), 8);
      });
  // Volumes' planes are channels of their own.
  std::vector<float> factors, offsets;
  // Six constants, one for each pair of channel and depth (3 * 2). The second image starts again
  // at the first constant, so plane 11 uses entry 5: v * 0.375 - 1.25.
  for (int i = 0; i < 6; ++i) {
    factors.push_back(1 - i * 0.125f);
    offsets.push_back(i * 0.25f);
  }
  expect(
      "gman", [&](double v, int, int plane) { return v * factors[plane % 6] - offsets[plane % 6]; },
      [&](KernelRun& run, const Tensor& actual) {
        std::vector<int> shape = Pitches(source, actual);
        shape.insert(shape.end(), {1, 1, kSize.n});
        run.Buffer(factors).Buffer(offsets).Shape(shape, 8);
      });
}

TEST(Scale, TakesConstantsOfAnyShape) {
  const Tensor source = NoiseTensor(kSize);
  const std::vector<float> slope = {0.5, 0, 2};
  // One constant for each channel, one for each element, and a single plane repeated over images,
  // channels and depth.
  for (const Extents& shape : {Extents{.c = 3}, kSize, Extents{.h = 3, .w = 6}}) {
    const Tensor factors = NoiseTensor(shape, 2), bias = NoiseTensor(shape, 3);
    // The constants of the channels are packed without gaps, so their pitches are 1; the other
    // shapes are passed in the tensor's own storage and need its pitches.
    const int row = shape.w > 1 ? factors.row() : 1, plane = shape.w > 1 ? factors.plane() : 1;
    const auto packed = [&](const Tensor& tensor) {
      if (shape.w > 1) return tensor.values;
      return std::vector<float>{tensor.at(0, 0, 0), tensor.at(1, 0, 0), tensor.at(2, 0, 0)};
    };
    // 0 multiplies and then adds, 1 only multiplies, 2 and 3 only add. The activation comes last
    // in all four.
    for (int operands = 0; operands < 4; ++operands) {
      const auto constant = [&](const Tensor& t, int n, int c, int d, int y, int x) {
        // The remainder repeats an axis of extent 1, as n % 1 is 0, and leaves a full axis as it
        // is.
        return t.at(n % shape.n, c % shape.c, d % shape.d, y % shape.h, x % shape.w);
      };
      const Tensor expected = Computed(kSize, [&](int n, int c, int d, int y, int x) {
        double v = source.at(n, c, d, y, x);
        if (operands < 2) v *= constant(factors, n, c, d, y, x);
        if (operands != 1) v += constant(bias, n, c, d, y, x);
        return Activated(v, slope[c], 1.5);
      });
      ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
        // The first block is full with 16 words, so the five extents of the factors are split: n
        // and c end it, and d, h and w open the second block, followed by the extents of the bias
        // and of the output.
        return KernelRun("scale", form)
            .Image(source)
            .Image(actual)
            .Buffer(packed(factors))
            .Buffer(packed(bias))
            .Buffer(slope)
            .Value(1.5f)
            .Shape({source.row(), source.plane(), kSize.d, kSize.c, actual->row(), actual->plane(),
                    row, plane, row, plane, 1, 1, 1, shape.w > 1, shape.n, shape.c},
                   16)
            .Shape({shape.d, shape.h, shape.w, shape.n, shape.c, shape.d, shape.h, shape.w, kSize.n,
                    kSize.c, kSize.d, kSize.h, kSize.w, operands},
                   16)
            .Run(kSize);
      });
    }
  }
}

TEST(Selection, ChoosesByCondition) {
  const Tensor a = NoiseTensor(kSize, 1), b = NoiseTensor(kSize, 2);
  Tensor condition = Computed(kSize, [](int, int c, int, int y, int x) { return (c + y + x) % 2; });
  // With single set, the first element of b stands in for the whole tensor, though b is still
  // bound with all its elements and pitches.
  for (const int single : {0, 1}) {
    const Tensor expected = Computed(kSize, [&](int n, int c, int d, int y, int x) {
      const double other = single ? b.at(0, 0, 0) : b.at(n, c, d, y, x);
      return condition.at(n, c, d, y, x) ? a.at(n, c, d, y, x) : other;
    });
    ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
      return KernelRun("where", form)
          .Image(condition)
          .Image(a)
          .Image(b)
          .Image(actual)
          .Shape({a.row(), a.plane(), a.row(), a.plane(), a.row(), a.plane(), actual->row(),
                  actual->plane(), 0, 0, single},
                 16)
          .Run(kSize);
    });
  }
}

TEST(Selection, KeepsWhatIsEqual) {
  const Tensor a = NoiseTensor(kSize, 1);
  // Equal to a where x + y is even and larger by 1 elsewhere. The kept elements are the same in
  // both tensors, so the reference can read them from a.
  const Tensor b = Computed(
      kSize, [&](int n, int c, int d, int y, int x) { return a.at(n, c, d, y, x) + (x + y) % 2; });
  const Tensor expected = Computed(kSize, [&](int n, int c, int d, int y, int x) {
    return (x + y) % 2 ? 0 : a.at(n, c, d, y, x);
  });
  ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
    return KernelRun("equal_select", form)
        .Image(a)
        .Image(b)
        .Image(b)
        .Image(actual)
        .Shape({a.row(), a.plane(), a.row(), a.plane(), a.row(), a.plane(), actual->row(),
                actual->plane()},
               8)
        .Run(kSize);
  });
}

TEST(Selection, ComparesWithATensorOrANumber) {
  // Both operands hold only 0, 1 and 2, which are exact in half precision too, and equal pairs
  // come up often enough to tell < from <=.
  const Tensor a = Computed(kSize, [](int, int c, int, int y, int x) { return (c + y * x) % 3; });
  const Tensor b = Computed(kSize, [](int n, int, int, int y, int x) { return (n + y + x) % 3; });
  for (int code = 0; code < 6; ++code) {
    // Odd codes compare with the single number b.at(0, 0, 0), which is 0, and even codes with the
    // whole tensor.
    const int single = code % 2;
    const Tensor expected = Computed(kSize, [&](int n, int c, int d, int y, int x) {
      const float p = a.at(n, c, d, y, x), q = single ? b.at(0, 0, 0) : b.at(n, c, d, y, x);
      // Indexed by code, so the order is the numbering the kernel has to follow; the chosen bool
      // becomes 1 or 0 in the tensor.
      const bool holds[] = {p == q, p != q, p<q, p <= q, p> q, p >= q};
      return holds[code];
    });
    ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
      return KernelRun("compare", form)
          .Image(a)
          .Image(actual)
          .Image(b)
          .Shape({a.row(), a.plane(), actual->row(), actual->plane(), b.row(), b.plane(), single,
                  code},
                 8)
          .Run(kSize);
    });
  }
}

TEST(Selection, MarksTheLargestChannel) {
  const Extents size{.c = 5, .h = 3, .w = 6};
  // The product is taken before the remainder, so ties occur: for x + y = 2 the channels hold 0,
  // 2, 0, 2, 0 and both 1 and 3 are marked, for x + y = 0 all five are.
  const Tensor source =
      Computed(size, [](int, int c, int, int y, int x) { return c * (x + y) % 4; });
  const Tensor expected = Computed(size, [&](int, int c, int, int y, int x) {
    // Zero is a valid start because no source value is negative.
    float largest = 0;
    for (int i = 0; i < size.c; ++i) largest = std::max(largest, source.at(i, y, x));
    return source.at(c, y, x) == largest;
  });
  ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
    return KernelRun("max_select", form)
        .Image(source)
        .Image(actual)
        .Shape(Pitches(source, *actual), 4)
        .Run(size);
  });
}

}  // namespace
