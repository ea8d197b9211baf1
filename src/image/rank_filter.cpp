#include "image/rank_filter.h"

#include <algorithm>

#include "image/extremum_filter.h"
#include "image/result.h"
#include "image/row_bands.h"
#include "image/vector_loop.h"
#include "platform/memory.h"

namespace {

// Sorts by exchanges without branches. With all loops over the window unrolled, those
// over pixels become vector code.
template <int kSize, typename T>
void Sort(T (&values)[kSize]) {
#pragma GCC unroll 8
  for (int end = kSize - 1; end > 0; --end) {
#pragma GCC unroll 8
    for (int i = 0; i < end; ++i) {
      const T a = values[i];
      const T b = values[i + 1];
      values[i] = b < a ? b : a;
      values[i + 1] = b < a ? a : b;
    }
  }
}

// Sorts the rows of the window, then takes from their smallest values the largest,
// from the next ones the second largest, and so on to the smallest of the largest
// values: the middle one of these is the median of 3x3 values exactly, and close to
// that of 5x5.
template <int kSize, typename T>
T MedianOfRows(const T* corner, int pitch) {
  T rows[kSize][kSize];
#pragma GCC unroll 8
  for (int i = 0; i < kSize; ++i) {
    for (int k = 0; k < kSize; ++k) rows[i][k] = corner[i * pitch + k];
    Sort(rows[i]);
  }
  T candidates[kSize];
#pragma GCC unroll 8
  for (int k = 0; k < kSize; ++k) {
    T column[kSize];
    for (int i = 0; i < kSize; ++i) column[i] = rows[i][k];
    Sort(column);
    candidates[k] = column[kSize - 1 - k];
  }
  Sort(candidates);
  return candidates[kSize / 2];
}

template <int kSize, typename T>
void MedianRow(const T* window, int windowPitch, T* out, int width) {
  QHDR_VECTOR_LOOP
  for (int x = 0; x < width; ++x) out[x] = MedianOfRows<kSize>(window + x, windowPitch);
}

template <int kSize, typename T>
int FilterMedian(const T* src, T* dst, int width, int height, int pitch, int nThreads) {
  constexpr int kBorder = kSize / 2;
  if (width < 1 || height < 1) return QHDR_OK;
  const int paddedWidth = width + 2 * kBorder;
  const Scratch<T> padded(size_t(paddedWidth) * (height + 2 * kBorder));
  if (!padded) return QHDR_ERR_NO_MEMORY;
  for (int y = 0; y < height + 2 * kBorder; ++y) {
    const T* in = src + int64_t{std::clamp(y - kBorder, 0, height - 1)} * pitch;
    T* out = padded.get() + int64_t{y} * paddedWidth;
    std::fill_n(out, kBorder, in[0]);
    std::copy_n(in, width, out + kBorder);
    std::fill_n(out + kBorder + width, kBorder, in[width - 1]);
  }
  ForRowBands(
      height, RowsPerBand(width),
      [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
          MedianRow<kSize>(padded.get() + int64_t{y} * paddedWidth, paddedWidth,
                           dst + int64_t{y} * pitch, width);
        }
      },
      nThreads);
  return QHDR_OK;
}

}  // namespace

int medianfilter_3x3(const uint8_t* src, uint8_t* dst, int width, int height, int pitch,
                     int nThreads) {
  return FilterMedian<3>(src, dst, width, height, pitch, nThreads);
}

int medianfilter_3x3(const float* src, float* dst, int width, int height, int pitch, int nThreads) {
  return FilterMedian<3>(src, dst, width, height, pitch, nThreads);
}

int medianfilter_5x5(const float* src, float* dst, int width, int height, int pitch, int nThreads) {
  return FilterMedian<5>(src, dst, width, height, pitch, nThreads);
}

int maxfilter_3x3(const uint8_t* src, uint8_t* dst, int width, int height, int pitch,
                  int nThreads) {
  return FilterExtremum(Extremum::kMax, src, dst, width, height, pitch, 1, nThreads);
}

int minfilter_3x3(const uint8_t* src, uint8_t* dst, int width, int height, int pitch,
                  int nThreads) {
  return FilterExtremum(Extremum::kMin, src, dst, width, height, pitch, 1, nThreads);
}
