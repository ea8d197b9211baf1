// Sums over the (2r + 1) x (2r + 1) window around each pixel, at a cost that
// doesn't depend on r. The box and guided filters run on them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "image/result.h"
#include "image/row_bands.h"
#include "image/vector_loop.h"
#include "platform/memory.h"

// Which row or column of 0 to size - 1 counts for one outside. Reflecting doesn't
// repeat the edge; where a small plane ends before the reflection does, its far edge counts.
inline int RepeatEdge(int i, int size) { return std::clamp(i, 0, size - 1); }
inline int ReflectAtEdge(int i, int size) {
  return RepeatEdge(i < 0 ? -i : i < size ? i : 2 * (size - 1) - i, size);
}

// The sums of each column over the rows of the window, with r more columns on
// either side. The loops take their bounds by value: they write integers, which
// could otherwise be the bounds themselves.
template <int kCount>
struct ColumnSums {
  ColumnSums(int32_t* scratch, int width, int r) : width(width), r(r) {
    for (int q = 0; q < kCount; ++q) {
      sums[q] = scratch + int64_t{q} * Length(width, r);
      std::fill_n(sums[q], Length(width, r), 0);
    }
  }

  // The last entry is only read, behind the end of a row.
  static int Length(int width, int r) { return width + 2 * r + 1; }

  template <typename Terms>
  void Add(Terms added) {
    Replace(added, [](int) { return std::array<int, kCount>{}; });
  }

  template <typename Added, typename Removed>
  void Replace(Added added, Removed removed) {
    int32_t* column[kCount];
    for (int q = 0; q < kCount; ++q) column[q] = sums[q] + r;
    const int count = width;
    QHDR_VECTOR_LOOP
    for (int x = 0; x < count; ++x) {
      const auto in = added(x);
      const auto out = removed(x);
      for (int q = 0; q < kCount; ++q) column[q][x] += in[q] - out[q];
    }
  }

  // Adds up the columns of each window of the row.
  template <typename Sum>
  void Slide(int (*border)(int, int), Sum* const (&window)[kCount]) {
    Sum sum[kCount] = {};
    Sum* out[kCount];
    const int count = width;
    for (int q = 0; q < kCount; ++q) {
      int32_t* column = sums[q] + r;
      for (int i = 1; i <= r; ++i) {
        column[-i] = column[border(-i, width)];
        column[width - 1 + i] = column[border(width - 1 + i, width)];
      }
      for (int i = -r; i <= r; ++i) sum[q] += column[i];
      // The steps from window to window first: the sums then wait for one addition
      // each, not for two.
      const int32_t* entering = column + r + 1;
      const int32_t* leaving = column - r;
      out[q] = window[q];
      for (int x = 0; x < count; ++x) out[q][x] = entering[x] - leaving[x];
    }
    for (int x = 0; x < count; ++x) {
      for (int q = 0; q < kCount; ++q) {
        const Sum step = out[q][x];
        out[q][x] = sum[q];
        sum[q] += step;
      }
    }
  }

  int32_t* sums[kCount];
  int width;
  int r;
};

// For each row y of a width x height area, calls emit(y, sums) with kCount arrays:
// sums[q][x] adds up quantity q over the window of pixel (x, y). terms(y) returns a
// function of x that gives the pixel's kCount quantities as a std::array<int>. The
// sum of a quantity over 2r + 1 rows must fit 32 bits, over the window a Sum.
// Rows are emitted in bands on several threads. Returns 0, or 4 before any call.
template <int kCount, typename Sum, typename Terms, typename Emit>
[[nodiscard]] int ForWindowSums(int width, int height, int r, int (*border)(int, int), Terms terms,
                                Emit emit) {
  if (width < 1 || height < 1) return QHDR_OK;
  const size_t columnCount = size_t{kCount} * ColumnSums<kCount>::Length(width, r);
  const size_t windowCount = size_t{kCount} * width;
  const Scratch<int32_t> columnScratch(kMaxWorkers * columnCount);
  const Scratch<Sum> windowScratch(kMaxWorkers * windowCount);
  if (!columnScratch || !windowScratch) return QHDR_ERR_NO_MEMORY;

  // Each band starts by adding up 2r + 1 rows, so there are no more than needed.
  const int chunk = std::max(RowsPerBand(width), (height - 1) / WorkerCount() + 1);
  ForRowBands(height, chunk, [&](int top, int bottom, int worker) {
    ColumnSums<kCount> columns(columnScratch.get() + worker * columnCount, width, r);
    Sum* window[kCount];
    for (int q = 0; q < kCount; ++q) {
      window[q] = windowScratch.get() + worker * windowCount + int64_t{q} * width;
    }
    for (int y = top - r; y <= top + r; ++y) columns.Add(terms(border(y, height)));
    for (int y = top; y < bottom; ++y) {
      if (y > top) columns.Replace(terms(border(y + r, height)), terms(border(y - r - 1, height)));
      columns.Slide(border, window);
      emit(y, window);
    }
  });
  return QHDR_OK;
}
