#include "image/rescale.h"

#include "image/image.h"
#include "image/row_bands.h"
#include "platform/memory.h"

namespace {

// Where a destination index lies: between source samples `index` and `index` + 1.
struct Place {
  int index;
  int weight;  // of the first sample, 2^fractionBits for 1
};

void FillPlaces(Place* places, int dstLength, int srcLength, float offsetIn, float offsetOut,
                int fractionBits) {
  for (int i = 0; i < dstLength; ++i) {
    const float at = (static_cast<float>(i) + offsetIn) * static_cast<float>(srcLength) /
                         static_cast<float>(dstLength) -
                     offsetOut;
    int index = 0;
    float weight = 1;
    if (at >= static_cast<float>(srcLength - 1)) {
      index = srcLength - 2;
      weight = 0;
    } else if (at >= 0) {
      index = static_cast<int>(at);
      weight = 1 - (at - static_cast<float>(index));
    }
    places[i] = {index, static_cast<int>(weight * static_cast<float>(1 << fractionBits) + 0.5)};
  }
}

}  // namespace

int rescale_fixpoint(int16_t* dst, int dstWidth, int dstHeight, int dstPitch, const int16_t* src,
                     int srcWidth, int srcHeight, int srcPitch, float colOffsetIn,
                     float rowOffsetIn, float colOffsetOut, float rowOffsetOut, int bits) {
  const int fraction = (30 - bits) / 2;
  const int64_t half = int64_t{1} << (2 * fraction - 1);
  Scratch<Place> columns(dstWidth);
  Scratch<Place> rows(dstHeight);
  Scratch<int32_t> lines(size_t{kMaxWorkers} * srcWidth);
  if (!columns || !rows || !lines) return QHDR_ERR_NO_MEMORY;
  FillPlaces(columns.get(), dstWidth, srcWidth, colOffsetIn, colOffsetOut, fraction);
  FillPlaces(rows.get(), dstHeight, srcHeight, rowOffsetIn, rowOffsetOut, fraction);

  ForRowBands(dstHeight, RowsPerBand(dstWidth), [&](int top, int bottom, int worker) {
    int32_t* __restrict line = lines.get() + int64_t{worker} * srcWidth;
    for (int y = top; y < bottom; ++y) {
      const int16_t* upper = src + int64_t{rows[y].index} * srcPitch;
      const int16_t* lower = upper + srcPitch;
      const int weight = rows[y].weight;
      for (int x = 0; x < srcWidth; ++x) {
        line[x] = lower[x] * (1 << fraction) + (upper[x] - lower[x]) * weight;
      }
      int16_t* __restrict out = dst + int64_t{y} * dstPitch;
      for (int x = 0; x < dstWidth; ++x) {
        // 64 bits, as samples of 10 bits leave no room in 32 for the finest weights.
        const Place place = columns[x];
        const int64_t left = line[place.index];
        const int64_t right = line[place.index + 1];
        const int64_t sum = right * (1 << fraction) + (left - right) * place.weight;
        out[x] = static_cast<int16_t>((sum + half) >> (2 * fraction));
      }
    }
  });
  return QHDR_OK;
}
