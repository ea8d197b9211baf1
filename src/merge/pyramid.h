// Halving a plane, the pyramid step that all fusions share. Coordinates outside
// the source take the nearest sample. Pitches count samples.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

template <typename Sample>
using PyramidSum = std::conditional_t<std::is_floating_point_v<Sample>, float, int>;

// The weighted sum at(-1) to at(1) or at(-2) to at(2): 1 6 1 or 1 4 6 4 1.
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
  if constexpr (std::is_floating_point_v<Sum>) return sum * (kTaps == 3 ? 1.0f / 64 : 1.0f / 256);
  if constexpr (kTaps == 3) return sum >> 6;
  return (sum + 128) >> 8;
}

// Makes out[0] to out[count - 1] from the kTaps source rows around them. out[i]
// is centred on source column first + 2 * i.
template <int kTaps, typename Sample>
void ReduceRow(const Sample* const* rows, int srcWidth, int first, Sample* __restrict out,
               int count) {
  constexpr int kReach = kTaps / 2;
  constexpr int kStrip = 256;
  const Sample* row[kTaps];
  std::copy_n(rows, kTaps, row);

  for (int x = 0; x < count; x += kStrip) {
    const int strip = std::min(count - x, kStrip);
    // Vertical sums; sums[i] belongs to source column start + i.
    PyramidSum<Sample> sums[2 * kStrip + kTaps];
    const int start = first + 2 * x - kReach;
    const int length = 2 * strip + 2 * kReach - 1;
    const int from = std::clamp(-start, 0, length - 1);
    const int to = std::clamp(srcWidth - start, from + 1, length);
    for (int i = from; i < to; ++i) {
      sums[i] =
          SumTaps<kTaps>([&](int k) { return PyramidSum<Sample>(row[k + kReach][start + i]); });
    }
    std::fill(sums, sums + from, sums[from]);
    std::fill(sums + to, sums + length, sums[to - 1]);

    for (int i = 0; i < strip; ++i) {
      const auto sum = SumTaps<kTaps>([&](int k) { return sums[2 * i + kReach + k]; });
      out[x + i] = static_cast<Sample>(ScaleTaps<kTaps>(sum));
    }
  }
}

// One plane of a pyramid.
template <typename Sample>
struct LevelPlane {
  Sample* data;
  int width;
  int height;
  int pitch;

  Sample* Row(int y) const { return data + int64_t{std::clamp(y, 0, height - 1)} * pitch; }
};

template <int kTaps, typename Sample>
void ReduceRows(const LevelPlane<Sample>& src, const LevelPlane<Sample>& dst, int top, int bottom) {
  for (int y = top; y < bottom; ++y) {
    const Sample* rows[kTaps];
    for (int k = 0; k < kTaps; ++k) rows[k] = src.Row(2 * y + k - kTaps / 2);
    ReduceRow<kTaps>(rows, src.width, 0, dst.Row(y), dst.width);
  }
}

// Makes rows `top` to `bottom` - 1 of a level's plane from the level above: the two
// finest reductions take three taps, the others five.
template <typename Sample>
void ReduceToLevel(int level, const LevelPlane<Sample>& src, const LevelPlane<Sample>& dst, int top,
                   int bottom) {
  const auto reduce = level <= 2 ? ReduceRows<3, Sample> : ReduceRows<5, Sample>;
  reduce(src, dst, top, bottom);
}
