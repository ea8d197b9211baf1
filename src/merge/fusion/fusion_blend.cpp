#include "merge/fusion/fusion_blend.h"

#include <algorithm>

#include "image/row_bands.h"

namespace {

// Columns handled at a time, so that the rows between the steps stay in the
// fastest cache.
constexpr int kStrip = 512;

// Writes `count` columns of row y of the plane enlarged twice, from column `left`
// (even) on. Unlike PyrUpStrip it rounds or truncates only once. `out` has room for an
// even count.
template <bool kRound>
void ExpandRow(const PlaneView<int16_t>& plane, int y, int left, int count,
               int16_t* __restrict out) {
  const int16_t* above = plane.nearestRow(y / 2 - 1);
  const int16_t* here = plane.nearestRow(y / 2);
  const int16_t* below = plane.nearestRow(y / 2 + 1);
  const bool even = y % 2 == 0;
  int sums[kStrip / 2 + 3];  // vertical ones; sums[i + 1] belongs to column left / 2 + i
  const int start = left / 2 - 1;
  const int length = (count + 1) / 2 + 2;
  if (even) {
    FillColumns(sums, start, length, plane.width,
                [&](int column) { return above[column] + 6 * here[column] + below[column]; });
  } else {
    FillColumns(sums, start, length, plane.width,
                [&](int column) { return here[column] + below[column]; });
  }

  // The weights add up to 64, 16 or 4.
  const int evenShift = even ? 6 : 4;
  const int oddShift = evenShift - 2;
  const int evenHalf = kRound ? 1 << (evenShift - 1) : 0;
  const int oddHalf = kRound ? 1 << (oddShift - 1) : 0;
  for (int i = 0; i < (count + 1) / 2; ++i) {
    out[2 * i] =
        static_cast<int16_t>((sums[i] + 6 * sums[i + 1] + sums[i + 2] + evenHalf) >> evenShift);
    out[2 * i + 1] = static_cast<int16_t>((sums[i + 1] + sums[i + 2] + oddHalf) >> oddShift);
  }
}

void AddWeighted(const int16_t* __restrict value, const int16_t* __restrict weight,
                 int16_t* __restrict sum, int count) {
  for (int x = 0; x < count; ++x) {
    sum[x] = static_cast<int16_t>(sum[x] + ((value[x] * weight[x] + 2048) >> 12));
  }
}

}  // namespace

void BlendRow(const BlendLevel& coarse, int y, int left, int count, const int16_t* const* luma,
              const int16_t* const* weight, int16_t* out) {
  int16_t sum[kStrip];
  int16_t detail[kStrip];
  for (int x = 0; x < count; x += kStrip) {
    const int strip = std::min(count - x, kStrip);
    ExpandRow<false>(coarse.Blended(), y, left + x, strip, sum);
    for (int i = 0; i < coarse.count; ++i) {
      ExpandRow<true>(coarse.Luma(i), y, left + x, strip, detail);
      const int16_t* frame = luma[i] + x;
      for (int k = 0; k < strip; ++k) detail[k] = static_cast<int16_t>(frame[k] - detail[k]);
      AddWeighted(detail, weight[i] + x, sum, strip);
    }
    std::copy_n(sum, strip, out + x);
  }
}

void BlendOnto(const BlendLevel& coarse, const BlendLevel& level) {
  ForRowBands(level.height, RowsPerBand(level.width), [&](int top, int bottom) {
    for (int y = top; y < bottom; ++y) {
      const int16_t* luma[kMaxFusionFrames];
      const int16_t* weight[kMaxFusionFrames];
      for (int i = 0; i < level.count; ++i) {
        luma[i] = level.Luma(i).row(y);
        weight[i] = level.Weight(i).row(y);
      }
      BlendRow(coarse, y, 0, level.width, luma, weight, level.Blended().row(y));
    }
  });
}

void BlendCoarsest(const BlendLevel& level) {
  for (int y = 0; y < level.height; ++y) {
    int16_t* out = level.Blended().row(y);
    for (int x = 0; x < level.width; ++x) {
      int sum = 0;
      for (int i = 0; i < level.count; ++i) {
        sum += (level.Luma(i).row(y)[x] * level.Weight(i).row(y)[x] + 2048) >> 12;
      }
      out[x] = static_cast<int16_t>(sum);
    }
  }
}
