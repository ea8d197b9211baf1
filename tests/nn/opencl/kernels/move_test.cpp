// Kernels that move elements, against a rule for where each comes from.
#include <gtest/gtest.h>

#include <array>

#include "support/kernel_run.h"

namespace {

// Checks kernels that reorder, cut, join or index elements. The reference is a rule that takes the
// coordinates of an output element and returns the source element, or constant, that belongs
// there; only scattering is written the other way round, from updates to targets. ExpectMove
// covers kernels with one source and one shape block, and the other tests set up their own runs.
// Blocks are put together with operator+ inside the callback, because they need the pitches of the
// target. Extents list their axes as N, C, D, H, W, while several blocks and axis numbers use
// another order.
constexpr Extents kSize{.n = 2, .c = 3, .d = 2, .h = 5, .w = 6};

// Checks a kernel with one source and one shape block.
void ExpectMove(const std::string& kernel, const Tensor& source, Extents size,
                const std::function<double(int n, int c, int d, int y, int x)>& value,
                const std::function<std::vector<int>(const Tensor& target)>& shape, size_t words) {
  // Names the kernel in a failure, as one test may check several of them.
  SCOPED_TRACE(kernel);
  ExpectInEveryForm(Computed(size, value), [&](const TensorForm& form, Tensor* actual) {
    return KernelRun(kernel, form)
        .Image(source)
        .Image(actual)
        .Shape(shape(*actual), words)
        .Run(size);
  });
}

// Seven words from the innermost axis outwards, the reverse of Extents, and then the pitches.
std::vector<int> Geometry(const Tensor& t) {
  return {t.size.w, t.size.h, t.size.d, t.size.c, t.size.n, t.row(), t.plane()};
}
// Appends b to a, so a sum of lists below is a longer list and not a sum of elements.
std::vector<int> operator+(std::vector<int> a, const std::vector<int>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}
std::vector<int> Pitches(const Tensor& t) { return {t.row(), t.plane()}; }

TEST(Moves, PermuteAxes) {
  const struct {
    // Entry i names the source axis that becomes output axis i; named tells how many entries
    // count, and the rest are zeros.
    std::array<int, 5> order;
    int named;
  } cases[] = {{{0, 2, 3, 1}, 4}, {{0, 3, 1, 2}, 4}, {{0, 1, 3, 2}, 4},
               {{3, 1, 2, 0}, 4}, {{0, 2}, 2},       {{0, 2, 4, 1, 3}, 5}};
  for (const auto& p : cases) {
    const bool volumes = p.named == 5;
    const Tensor source = NoiseTensor({.n = 2, .c = 3, .d = volumes ? 2 : 1, .h = 5, .w = 6});
    // Extents by axis number: with five axes depth is number 2, with four it is left out and
    // height takes that number.
    const std::array<int, 5> extents =
        volumes ? std::array{2, 3, 2, 5, 6} : std::array{2, 3, 5, 6, 1};
    std::array<int, 5> order = p.order;
    // The remaining axes follow in ascending order. The kernel still receives the short list {0,
    // 2} with named = 2 and has to complete it by itself.
    if (p.named == 2) order = {0, 2, 1, 3};
    const auto extent = [&](int axis) { return extents[order[axis]]; };
    const Extents size = volumes ? Extents{extent(0), extent(1), extent(2), extent(3), extent(4)}
                                 : Extents{extent(0), extent(1), 1, extent(2), extent(3)};
    ExpectMove(
        "permute", source, size,
        [&](int n, int c, int d, int y, int x) {
          const std::array<int, 5> to =
              volumes ? std::array{n, c, d, y, x} : std::array{n, c, y, x, 0};
          std::array<int, 5> from = {};
          // Turns the order round to find the source. With {0, 2, 3, 1}, output (1, 4, 5, 2) sets
          // from[0] = 1, from[2] = 4, from[3] = 5 and from[1] = 2, which is image 1, channel 2,
          // row 4, column 5.
          for (int i = 0; i < (volumes ? 5 : 4); ++i) from[order[i]] = to[i];
          return volumes ? source.at(from[0], from[1], from[2], from[3], from[4])
                         : source.at(from[0], from[1], 0, from[2], from[3]);
        },
        [&](const Tensor& to) {
          return std::vector<int>{source.size.d, 3} + Pitches(source) +
                 std::vector<int>{size.d, size.c} + Pitches(to) +
                 std::vector<int>(p.order.begin(), p.order.end()) + std::vector<int>{p.named, 2};
        },
        16);
  }
}

TEST(Moves, Transpose) {
  const Tensor source = NoiseTensor(kSize);
  ExpectMove(
      "transpose_axis_hw", source, {2, 3, 2, 6, 5},
      [&](int n, int c, int d, int y, int x) { return source.at(n, c, d, x, y); },
      [&](const Tensor& to) {
        return Pitches(source) + Pitches(to) + std::vector<int>{6, 5};
      },
      8);
  // Channels trade places with depth, not with an axis of the plane: 3 channels of depth 2 become
  // 2 channels of depth 3.
  ExpectMove(
      "transpose_axis_c", source, {2, 2, 3, 5, 6},
      [&](int n, int c, int d, int y, int x) { return source.at(n, d, c, y, x); },
      [&](const Tensor& to) {
        return Pitches(source) + Pitches(to) + std::vector<int>{2, 3};
      },
      8);
}

TEST(Moves, ReshapeInBothOrders) {
  const Tensor source = NoiseTensor(kSize);
  const Extents size{.n = 2, .c = 9, .h = 2, .w = 10};
  for (const bool channels_last : {false, true}) {
    // Both shapes have 360 elements: 2 * 3 * 2 * 5 * 6 and 2 * 9 * 2 * 10. The list holds the
    // source in reading order, so the output can look up its own running number.
    std::vector<float> in_order(360);
    for (int i = 0; i < 360; ++i) {
      int at = i;
      // Splits off the fastest axis still left in at. Each call changes at, so the calls must go
      // from the innermost axis outwards.
      const auto digit = [&](int extent) {
        const int result = at % extent;
        at /= extent;
        return result;
      };
      // The initializers run from left to right, and what remains in at afterwards is the image.
      // With channels first, i = 100 gives x = 4, y = 1, d = 1, c = 1, image 0; with channels last
      // it gives c = 1, x = 3, y = 0, d = 1, image 0.
      const int c_last = channels_last ? digit(3) : 0, x = digit(6), y = digit(5), d = digit(2);
      const int c = channels_last ? c_last : digit(3);
      in_order[i] = source.at(at, c, d, y, x);
    }
    ExpectMove(
        channels_last ? "reshape_hwc" : "reshape_chw", source, size,
        [&](int n, int c, int, int y, int x) {
          // The running number of the output element, with channels either innermost or just
          // inside the images.
          return in_order[channels_last ? ((n * 2 + y) * 10 + x) * 9 + c
                                        : ((n * 9 + c) * 2 + y) * 10 + x];
        },
        [&](const Tensor& to) { return Geometry(source) + Geometry(to); }, 16);
  }
}

TEST(Moves, Tile) {
  const Tensor source = NoiseTensor({.n = 1, .c = 3, .d = 2, .h = 2, .w = 3});
  const struct {
    const char* kernel;
    Extents size;
  } cases[] = {{"tile_axis_hw", {1, 3, 2, 4, 9}},
               {"tile_axis_c", {1, 6, 2, 2, 3}},
               {"tile_common", {2, 6, 4, 4, 6}}};
  for (const auto& c : cases) {
    // The remainders by the source extents repeat it along each axis. The image is ignored, as the
    // source has only one, and the c inside the rule is the channel, not the case.
    ExpectMove(
        c.kernel, source, c.size,
        [&](int, int c, int d, int y, int x) { return source.at(0, c % 3, d % 2, y % 2, x % 3); },
        [&](const Tensor& to) {
          return Geometry(source) + std::vector<int>{to.size.d, to.size.c} + Pitches(to);
        },
        16);
  }
}

TEST(Moves, BetweenDepthAndSpace) {
  for (const int side : {2, 3}) {
    for (const int order : {0, 1, 2}) {  // only 1 keeps a channel's values together
      const Extents deep{.n = 2, .c = 3 * side * side, .h = 2, .w = 3};
      const Extents wide{.n = 2, .c = 3, .h = 2 * side, .w = 3 * side};
      // The deep channel that holds one place of a side x side block, with part counted row by
      // row. For side 2, channel 1 and part 3 this is 1 * 4 + 3 = 7 in order 1, and 3 * 3 + 1 = 10
      // in orders 0 and 2.
      const auto channel = [&](int c, int part) {
        return order == 1 ? c * side * side + part : part * 3 + c;
      };
      const Tensor source = NoiseTensor(wide), packed = NoiseTensor(deep);
      // Blocks of 2 have kernels of their own; other sides use the general ones.
      const std::string ending = side == 2 ? "" : "_common";
      // Returns the callback that ExpectMove wants, with the source already filled in, so both
      // directions share one layout of the block.
      const auto shape = [&](const Tensor& from) {
        return [&](const Tensor& to) {
          return std::vector<int>{from.size.c} + Pitches(from) + std::vector<int>{to.size.c} +
                 Pitches(to) + std::vector<int>{order, side};
        };
      };
      ExpectMove(
          "space2depth" + ending, source, deep,
          [&](int n, int c, int, int y, int x) {
            // The reverse of channel(): for side 2, deep channel 7 is part 3 of channel 1 in order
            // 1, but part 2 of channel 1 in the other orders.
            const int part = order == 1 ? c % (side * side) : c / 3;
            return source.at(n, order == 1 ? c / (side * side) : c % 3, 0, y * side + part / side,
                             x * side + part % side);
          },
          shape(source), 8);
      ExpectMove(
          "depth2space" + ending, packed, wide,
          [&](int n, int c, int, int y, int x) {
            return packed.at(n, channel(c, y % side * side + x % side), 0, y / side, x / side);
          },
          shape(packed), 8);
    }
  }
}

TEST(Moves, ShuffleChannels) {
  const Tensor source = NoiseTensor({.n = 2, .c = 6, .h = 2, .w = 5});
  ExpectMove(
      "shuffle_channel", source, source.size,
      [&](int n, int c, int, int y, int x) { return source.at(n, c % 2 * 3 + c / 2, 0, y, x); },
      [&](const Tensor& to) {
        return Pitches(source) + Pitches(to) + std::vector<int>{3, 2};
      },
      8);
}

TEST(Moves, Rotate) {
  const Tensor source = NoiseTensor({.n = 2, .c = 3, .h = 4, .w = 8});
  for (int turns = 0; turns < 4; ++turns) {
    // An odd number of quarter turns swaps height and width.
    const Extents size = turns % 2 ? Extents{2, 3, 1, 8, 4} : source.size;
    ExpectMove(
        "rotate", source, size,
        [&](int n, int c, int, int y, int x) {
          // Row and column in the source for each number of turns, with 3 and 7 as its last row
          // and column. One turn is clockwise: output (0, 0) comes from (3, 0), the lower left
          // corner. Only the entry for turns is used; the others may lie outside the source.
          const int from[4][2] = {{y, x}, {3 - x, y}, {3 - y, 7 - x}, {x, 7 - y}};
          return source.at(n, c, 0, from[turns][0], from[turns][1]);
        },
        [&](const Tensor& to) {
          return std::vector<int>{8, 4} + Pitches(source) + std::vector<int>{size.w, size.h} +
                 Pitches(to) + std::vector<int>{turns};
        },
        16);
  }
}

TEST(Moves, UnfoldWindows) {
  const Tensor source = NoiseTensor({.n = 2, .c = 2, .h = 5, .w = 6});
  // 3 x 2 taps, 2 rows apart, every second column; a pad of 1 at the top and the left.
  const int rows = 2, columns = 3;
  ExpectMove(
      "unfold", source, {2, 12, 1, rows * columns, 1},
      [&](int n, int c, int, int window, int) {
        // An output channel is a source channel times 6 plus the tap, and the output row is the
        // window. Channel 9 of window 4 is source channel 1, tap row 1 and tap column 1, so y = 1
        // + 2 - 1 = 2 and x = 2 + 1 - 1 = 2.
        const int y = window / columns + c % 6 / 2 * 2 - 1, x = window % columns * 2 + c % 2 - 1;
        // Taps on the padding read as zero, such as (-1, -1) for the first tap of the first
        // window.
        return y < 0 || x < 0 || y > 4 || x > 5 ? 0 : source.at(n, c / 6, 0, y, x);
      },
      [&](const Tensor& to) {
        return std::vector<int>{6, 5, 2} + Pitches(source) + std::vector<int>{columns} +
               Pitches(to) + std::vector<int>{1, 1, 3, 2, 1, 2, 2, 1};
      },
      16);
}

TEST(Moves, SliceWithSteps) {
  const Tensor source = NoiseTensor(kSize);
  // Depth comes last here, unlike in Extents. The width has step -1 and starts at its last column,
  // so the five outputs read columns 5 down to 1.
  const std::vector<int> start = {1, 0, 1, 5, 1}, step = {1, 2, 2, -1, 1};  // N, C, H, W, D
  const Extents size{1, 2, 1, 2, 5};
  ExpectInEveryForm(Computed(size, [&](int, int c, int, int y,
                                       int x) { return source.at(1, 2 * c, 1, 1 + 2 * y, 5 - x); }),
                    [&](const TensorForm& form, Tensor* actual) {
                      return KernelRun("strided_slice", form)
                          .Image(source)
                          .Image(actual)
                          .Shape(std::vector<int>{2, 3} + Pitches(source) + std::vector<int>{1, 2} +
                                     Pitches(*actual),
                                 8)
                          .Shape(start + step, 16)
                          .Run(size);
                    });
}

// Cuts a tensor into three along one axis as the operator does.
TEST(Slices, CutEveryAxis) {
  for (int axis = 0; axis < 5; ++axis) {
    for (const std::array<int, 3>& parts : {std::array{6, 5, 3}, std::array{1, 1, 2}}) {
      // Gives access to the extent of the current axis. The array holds pointers into size, so the
      // reference stays valid after the array is gone.
      const auto along = [&](Extents& size) -> int& {
        return *std::array{&size.n, &size.c, &size.d, &size.h, &size.w}[axis];
      };
      Extents whole{2, 3, 2, 3, 5};
      along(whole) = parts[0] + parts[1] + parts[2];
      const Tensor source = NoiseTensor(whole);
      for (const TensorForm& form : kTensorForms) {
        std::vector<Tensor> outputs;
        for (int extent : parts) {
          Extents size = whole;
          along(size) = extent;
          outputs.emplace_back(size, 77);
        }
        Extents offset{0, 0, 0, 0, 0}, run = whole;
        along(offset) = parts[0];
        // Each run takes the first output and one other. For parts 6, 5, 3 the first run has
        // offset 6 and covers 11 elements, which fills outputs 0 and 1; the second has offset 11
        // and covers the 3 of output 2. The last word, i - 1, tells the two apart.
        for (int i = 1; i < 3; ++i) {
          along(run) = parts[i] + (i == 1 ? parts[0] : 0);
          const Extents& to = outputs[i].size;
          // Cuts along the width have their own kernel; the other four axes share one.
          EXPECT_TRUE(
              KernelRun(axis == 4 ? "slice_axis_w" : "slice_common", form)
                  .Image(source)
                  .Image(&outputs[0])
                  .Image(&outputs[i])
                  .Shape(Geometry(outputs[0]) + std::vector<int>{whole.d, whole.c} +
                             Pitches(source) + std::vector<int>{to.d, to.c} + Pitches(outputs[i]),
                         16)
                  .Shape({offset.w, offset.h, offset.d, offset.c, offset.n, run.d, run.c, i - 1}, 8)
                  .Run(run));
          // Only after the run, because the offset is where part i itself begins.
          along(offset) += parts[i];
        }
        // The outputs are compared after both runs, since the first one is bound in the second run
        // as well and must come through unchanged.
        int start = 0;
        for (int i = 0; i < 3; ++i) {
          const Tensor expected = Computed(outputs[i].size, [&](int n, int c, int d, int y, int x) {
            // Extents serve as coordinates here, so that along() can shift the right one by the
            // start of the part.
            Extents at{n, c, d, y, x};
            along(at) += start;
            return source.at(at.n, at.c, at.d, at.h, at.w);
          });
          EXPECT_TRUE(SameTensors(expected, outputs[i], form))
              << form.name << ", axis " << axis << ", part " << i;
          start += parts[i];
        }
      }
    }
  }
}

TEST(Joins, TakeChannelsInTurn) {
  const Extents half{.n = 1, .c = 3, .h = 2, .w = 5}, size{.n = 1, .c = 6, .h = 2, .w = 5};
  const Tensor a = NoiseTensor(half, 1), b = NoiseTensor(half, 2);
  const std::vector<float> slope = {0, 1, 2, 0.5, 0.25, 3};
  ExpectInEveryForm(
      Computed(size,
               [&](int, int c, int, int y, int x) {
                 // Even outputs come from a and odd ones from b: a0, b0, a1, b1, a2, b2. The slope
                 // goes by the output channel, not by that of the operand.
                 return Activated((c % 2 ? b : a).at(c / 2, y, x), slope[c], 1.5);
               }),
      [&](const TensorForm& form, Tensor* actual) {
        return KernelRun("shuffle_channel_concat", form)
            .Image(a)
            .Image(b)
            .Image(actual)
            .Buffer(slope)
            .Value(1.5f)
            .Shape(Pitches(a) + Pitches(b) + Pitches(*actual) + std::vector<int>{1, 1}, 8)
            .Run(size);
      });
}

TEST(Joins, AddConstantChannels) {
  const Tensor source = NoiseTensor({.n = 2, .c = 2, .d = 2, .h = 3, .w = 5});
  const Extents size{2, 5, 2, 3, 5};
  // The first two channels are copied and the three added ones hold the constant everywhere.
  ExpectInEveryForm(Computed(size, [&](int n, int c, int d, int y,
                                       int x) { return c < 2 ? source.at(n, c, d, y, x) : 0.75; }),
                    [&](const TensorForm& form, Tensor* actual) {
                      return KernelRun("constexpand_axis_c", form)
                          .Image(source)
                          .Image(actual)
                          .Value(0.75f)
                          .Shape(std::vector<int>{2, 2} + Pitches(source) + std::vector<int>{2, 5} +
                                     Pitches(*actual),
                                 8)
                          .Run(size);
                    });
}

TEST(Indexes, Gather) {
  const Tensor source = NoiseTensor({.n = 2, .c = 3, .h = 5, .w = 6});
  const int extents[4] = {2, 3, 5, 6};
  for (int axis = 0; axis < 4; ++axis) {
    // One index for each element of the output, some of them outside.
    const Extents size{2, 3, 1, 4, 5};
    const Tensor indexes = Computed(size, [&](int n, int c, int, int y, int x) {
      // Runs from -1 up to the extent, so both ends fall outside: for an extent of 2 the indexes
      // are -1, 0, 1 and 2.
      return (n + 2 * c + 3 * y + x) % (extents[axis] + 2) - 1;
    });
    // Reads the source with the coordinate of the gathered axis exchanged for index; an index
    // outside gives 0 and must not touch the source.
    const auto replaced = [&](std::array<int, 4> at, int index) -> double {
      at[axis] = index;
      return index < 0 || index >= extents[axis] ? 0 : source.at(at[0], at[1], 0, at[2], at[3]);
    };
    const auto run = [&](const TensorForm& form, const Tensor& list, Tensor* actual, int turned,
                         int is_list) {
      return KernelRun("gather", form)
          .Buffer(source.values)
          .Buffer(list.values)
          .Buffer(&actual->values)
          .Shape(std::vector<int>{1, 3} + Pitches(source) + std::vector<int>{1, list.size.c} +
                     Pitches(list) + std::vector<int>{1, actual->size.c} + Pitches(*actual) +
                     std::vector<int>{turned, 1, axis, is_list},
                 16)
          .Value(extents[axis])
          .Run(actual->size);
    };
    ExpectInEveryForm(
        Computed(size,
                 [&](int n, int c, int, int y, int x) {
                   return replaced({n, c, y, x}, int(indexes.at(n, c, 0, y, x)));
                 }),
        [&](const TensorForm& form, Tensor* actual) { return run(form, indexes, actual, 0, 0); });

    // A list of two, whose result may be stored as W, C, H.
    Extents list_size;
    *std::array{&list_size.n, &list_size.c, &list_size.h, &list_size.w}[axis] = 2;
    // Only one axis of the list is longer than 1, so its values are 1 and 0 and the two gathered
    // slices come out in reverse order.
    const Tensor list =
        Computed(list_size, [](int n, int c, int, int y, int x) { return 1 - (n + c + y + x); });
    std::array<int, 4> to = {2, 3, 5, 6};
    to[axis] = 2;
    for (const int turned : {0, 1}) {
      // Turned, the channels of the result run over the source's W, its rows over C and its
      // columns over H. For axis 3 the extents 2, 3, 5, 2 become 2 images, 2 channels, 3 rows and
      // 5 columns.
      const Extents result =
          turned ? Extents{to[0], to[3], 1, to[1], to[2]} : Extents{to[0], to[1], 1, to[2], to[3]};
      ExpectInEveryForm(Computed(result,
                                 [&](int n, int c, int, int y, int x) {
                                   const std::array<int, 4> at =
                                       turned ? std::array{n, y, x, c} : std::array{n, c, y, x};
                                   return replaced(at, 1 - at[axis]);
                                 }),
                        [&](const TensorForm& form, Tensor* actual) {
                          return run(form, list, actual, turned, 1);
                        });
    }
  }
}

TEST(Indexes, ScatterTheLastEntryWins) {
  const Extents size{2, 3, 2, 5, 6}, part{2, 2, 2, 4, 5};
  const Tensor source = NoiseTensor(size), updates = NoiseTensor(part, 4);
  for (int axis = 0; axis < 5; ++axis) {
    const auto along = [&](Extents& e) -> int& {
      // Depth is axis 4 here and comes after the width, unlike in the slices above.
      return *std::array{&e.n, &e.c, &e.h, &e.w, &e.d}[axis];
    };
    Extents whole = size;
    const Tensor indexes = Computed(part, [&](int n, int c, int d, int y, int x) {
      // Gives 0 up to the extent itself. An index equal to the extent lies outside, and its update
      // has to be dropped.
      return (n + c + d + y + 2 * x) % (along(whole) + 1);  // some outside
    });
    // Places that no index names keep the source value, so the reference starts as a copy.
    Tensor expected = source;
    for (int z = 0; z < updates.planes(); ++z) {
      for (int y = 0; y < part.h; ++y) {
        for (int x = 0; x < part.w; ++x) {
          // Splits the plane of the updates into image, channel and depth, each of extent 2: plane
          // 5 is image 1, channel 0, depth 1.
          Extents at{z / 4, z / 2 % 2, z % 2, y, x};
          along(at) = int(indexes.at(z, y, x));
          if (along(at) < along(whole)) {
            // The target has 3 channels of depth 2, so its planes are counted differently: plane 5
            // of the updates goes to (1 * 3 + 0) * 2 + 1 = 7 unless the axis changes it.
            expected.at((at.n * 3 + at.c) * 2 + at.d, at.h, at.w) = updates.at(z, y, x);
          }
        }
      }
    }
    ExpectInEveryForm(expected, [&](const TensorForm& form, Tensor* actual) {
      actual->values = source.values;  // what the operator copies first
      // The range is that of the whole target, while the block begins with the smaller extents of
      // the updates.
      return KernelRun("scatter_elements", form)
          .Buffer(source.values)
          .Buffer(indexes.values)
          .Buffer(updates.values)
          .Buffer(&actual->values)
          .Shape(std::vector<int>{part.n, part.c, part.d, part.h, part.w, part.c, part.d, 3, 2} +
                     Pitches(indexes) + Pitches(updates) + Pitches(*actual) +
                     std::vector<int>{axis},
                 16)
          .Value(1)
          .Run(size);
    });
  }
}

}  // namespace
