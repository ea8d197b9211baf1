// The pyramid steps that the fusions share: halving a plane, and doubling it smoothly.
// Coordinates outside a plane take its nearest sample. Pitches count samples.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "image/plane_view.h"

template <typename Sample>
using PyramidSum = std::conditional_t<std::is_floating_point_v<Sample>, float, int>;

// Fills values[i] with at(start + i), a function of the columns 0 to width - 1.
template <typename Value, typename At>
void FillColumns(Value* __restrict values, int start, int length, int width, At&& at) {
  const int from = std::clamp(-start, 0, length - 1);
  const int to = std::clamp(width - start, from + 1, length);
  for (int i = from; i < to; ++i) values[i] = at(start + i);
  std::fill(values, values + from, values[from]);
  std::fill(values + to, values + length, values[to - 1]);
}

// The weighted sum of at(-1) to at(1) or at(-2) to at(2): 1 6 1 or 1 4 6 4 1.
template <int kTaps, typename At>
auto SumTaps(At&& at) {
  static_assert(kTaps == 3 || kTaps == 5);
  if constexpr (kTaps == 3) {
    return at(-1) + 6 * at(0) + at(1);
  } else {
    return at(-2) + 4 * at(-1) + 6 * at(0) + 4 * at(1) + at(2);
  }
}

// Three taps truncate, five round.
template <int kTaps, typename Sum>
Sum ScaleTaps(Sum sum) {
  if constexpr (std::is_floating_point_v<Sum>) {
    return sum * (kTaps == 3 ? 1.0f / 64 : 1.0f / 256);
  } else {
    return kTaps == 3 ? sum >> 6 : (sum + 128) >> 8;
  }
}

// Makes out[0] to out[count - 1] from kTaps source rows. out[i] is centred on source
// column first + 2 * i of the middle one.
template <int kTaps, typename Sample>
void PyrDownRow(const Sample* const* rows, int srcWidth, int first, Sample* __restrict out,
                int count) {
  constexpr int kReach = kTaps / 2;
  constexpr int kStrip = 256;
  const Sample* row[kTaps];
  std::copy_n(rows, kTaps, row);
  for (int x = 0; x < count; x += kStrip) {
    const int strip = std::min(count - x, kStrip);
    PyramidSum<Sample> sums[2 * kStrip + kTaps];
    FillColumns(
        sums, first + 2 * x - kReach, 2 * strip + 2 * kReach - 1, srcWidth, [&](int column) {
          return SumTaps<kTaps>([&](int k) { return PyramidSum<Sample>(row[kReach + k][column]); });
        });
    for (int i = 0; i < strip; ++i) {
      const auto sum = SumTaps<kTaps>([&](int k) { return sums[2 * i + kReach + k]; });
      out[x + i] = static_cast<Sample>(ScaleTaps<kTaps>(sum));
    }
  }
}

// Makes rows `top` to `bottom` - 1 of the next coarser level.
template <int kTaps, typename Sample>
void PyrDownRows(const PlaneView<Sample>& src, const PlaneView<Sample>& dst, int top, int bottom) {
  for (int y = top; y < bottom; ++y) {
    const Sample* rows[kTaps];
    for (int k = 0; k < kTaps; ++k) rows[k] = src.nearestRow(2 * y + k - kTaps / 2);
    PyrDownRow<kTaps>(rows, src.width, 0, dst.row(y), dst.width);
  }
}

// The same for a level by number: the two finest reductions take three taps, the others
// five.
template <typename Sample>
void PyrDownToLevel(int level, const PlaneView<Sample>& src, const PlaneView<Sample>& dst, int top,
                    int bottom) {
  const auto reduce = level <= 2 ? PyrDownRows<3, Sample> : PyrDownRows<5, Sample>;
  reduce(src, dst, top, bottom);
}

// Columns that PyrUpStrip makes at most.
constexpr int kPyrUpStrip = 512;

// Writes `count` columns of row y of the doubled plane, from column `left` (even) on.
// Integers are rounded in each direction.
template <typename Sample>
void PyrUpStrip(const PlaneView<Sample>& src, int y, int left, int count, Sample* __restrict out) {
  using Sum = PyramidSum<Sample>;
  constexpr int kHalf = kPyrUpStrip / 2;
  const auto onSample = [](Sum before, Sum here, Sum after) {
    const Sum sum = before + 6 * here + after;
    if constexpr (std::is_floating_point_v<Sum>)
      return sum * 0.125f;
    else
      return (sum + 4) >> 3;
  };
  const auto between = [](Sum before, Sum after) {
    if constexpr (std::is_floating_point_v<Sum>)
      return (before + after) * 0.5f;
    else
      return (before + after) >> 1;
  };

  const int cells = (count + 1) / 2;
  const bool evenRow = y % 2 == 0;
  Sum even[3][kHalf];
  Sum odd[3][kHalf];
  for (int r = evenRow ? 0 : 1; r < 3; ++r) {
    const Sample* row = src.nearestRow(y / 2 - 1 + r);
    Sum around[kHalf + 2];
    FillColumns(around, left / 2 - 1, cells + 2, src.width,
                [&](int column) { return Sum(row[column]); });
    for (int i = 0; i < cells; ++i) {
      even[r][i] = onSample(around[i], around[i + 1], around[i + 2]);
      odd[r][i] = between(around[i + 1], around[i + 2]);
    }
  }
  for (int x = 0; x < count; ++x) {
    const auto& column = x % 2 == 0 ? even : odd;
    const int i = x / 2;
    out[x] = static_cast<Sample>(evenRow ? onSample(column[0][i], column[1][i], column[2][i])
                                         : between(column[1][i], column[2][i]));
  }
}
