/*
 * Checks 3 x 3 median, minimum and maximum filters and a 5 x 5 median against a slow reference.
 * Reference gathers the window around each pixel and leaves the choice to a rule. ExpectFilter
 * compares a filter with it for several sizes, first into another plane with eight workers, then
 * in place. The last test checks that a failed allocation leaves the destination alone.
 */
#include "image/rank_filter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "platform/memory_testing.h"
#include "platform/workers.h"
#include "support/test_plane.h"

namespace {

// Calls rule with the size x size samples around each pixel, row by row.
template <typename T>
TestPlane<T> Reference(const TestPlane<T>& src, int size, std::function<T(std::vector<T>)> rule) {
  TestPlane<T> out(src.width(), src.height());
  return out.Fill([&](int x, int y) {
    std::vector<T> window;
    // Coordinates are clamped, so border pixels repeat outside the image. For size 3, i = 5 is the
    // pixel to the right in the same row.
    for (int i = 0; i < size * size; ++i) {
      window.push_back(src.at(std::clamp(x + i % size - size / 2, 0, src.width() - 1),
                              std::clamp(y + i / size - size / 2, 0, src.height() - 1)));
    }
    return rule(window);
  });
}

template <typename T>
T Median(std::vector<T> values) {
  std::sort(values.begin(), values.end());
  return values[values.size() / 2];
}

template <typename T>
T Lowest(std::vector<T> values) {
  return *std::min_element(values.begin(), values.end());
}

template <typename T>
T Highest(std::vector<T> values) {
  return *std::max_element(values.begin(), values.end());
}

template <typename T>
using Filter = int (*)(const T*, T*, int, int, int, int);

template <typename T>
void ExpectFilter(Filter<T> filter, int size, std::function<T(std::vector<T>)> rule) {
  // In the 1 x 1 plane the window reaches past all four edges at once.
  const int sizes[][2] = {{1, 1}, {2, 3}, {41, 29}, {700, 95}};
  for (const auto& [width, height] : sizes) {
    TestPlane<T> src(width, height), dst(width, height);
    src.FillNoise(width, 200);
    const auto expected = Reference(src, size, rule);
    SetWorkerCount(8);
    EXPECT_EQ(filter(src.data(), dst.data(), width, height, src.pitch(), 0), 0);
    SetWorkerCount(0);
    EXPECT_TRUE(SamePixels(expected, dst)) << width << " x " << height;
    // Comes last because it overwrites src, the input of the run above.
    EXPECT_EQ(filter(src.data(), src.data(), width, height, src.pitch(), 1), 0);
    EXPECT_TRUE(SamePixels(expected, src)) << width << " x " << height << " in place";
  }
}

TEST(RankFilter, FindsMedianMinimumAndMaximumOf3x3) {
  ExpectFilter<uint8_t>(medianfilter_3x3, 3, Median<uint8_t>);
  ExpectFilter<float>(medianfilter_3x3, 3, Median<float>);
  ExpectFilter<uint8_t>(minfilter_3x3, 3, Lowest<uint8_t>);
  ExpectFilter<uint8_t>(maxfilter_3x3, 3, Highest<uint8_t>);
}

float MedianBySortedRows(std::vector<float> window) {
  for (int i = 0; i < 25; i += 5) std::sort(window.begin() + i, window.begin() + i + 5);
  std::vector<float> candidates;
  // Column k of the sorted rows gives its (5 - k)-th smallest value: the largest of the row
  // minima, the middle of the row medians, the smallest of the row maxima. The first window in the
  // test below gives 7, 9, 12, 16 and 19, so the result is 12, not the true median 13.
  for (int k = 0; k < 5; ++k) {
    std::vector<float> column;
    for (int i = 0; i < 5; ++i) column.push_back(window[5 * i + k]);
    std::sort(column.begin(), column.end());
    candidates.push_back(column[4 - k]);
  }
  return Median(candidates);
}

TEST(RankFilter, Takes5x5MedianFromSortedRows) {
  ExpectFilter<float>(medianfilter_5x5, 5, MedianBySortedRows);

  // Sorting columns first would give 13 in the second window; so would the true
  // median in the first.
  const float windows[][25] = {
      {11, 5, 13, 21, 2, 3, 18, 4, 12, 22, 15, 9, 19, 1, 16, 7, 10, 25, 8, 17, 24, 23, 6, 20, 14},
      {13, 14, 17, 6, 18, 22, 8, 19, 1, 20, 16, 3, 24, 9, 12, 15, 11, 25, 4, 7, 5, 21, 10, 2, 23}};
  for (const float* window : windows) {
    float out[25];
    EXPECT_EQ(medianfilter_5x5(window, out, 5, 5, 5, 1), 0);
    // Pixel 12 is the centre, whose window is the whole array without repeated borders.
    EXPECT_EQ(out[12], 12);
  }
}

TEST(RankFilter, LeavesTheDestinationWithoutMemory) {
  TestPlane<uint8_t> src(9, 7), dst(9, 7), untouched(9, 7);
  src.Fill([](int, int) { return 5; });
  FailAllocation(1);
  EXPECT_EQ(medianfilter_3x3(src.data(), dst.data(), 9, 7, src.pitch(), 1), 4);
  EXPECT_TRUE(SamePixels(untouched, dst));
}

}  // namespace
