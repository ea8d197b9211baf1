/*
 * Compares the sliding minimum and maximum filters with a brute-force reference that scans each
 * pixel's window directly. The parameterized test runs the maximum out of place with one and eight
 * workers, then the minimum in place. The remaining tests cover windows that do not fit, failed
 * allocations and tiny planes.
 */
#include "image/extremum_filter.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "image/plane_ops.h"
#include "platform/memory_testing.h"
#include "platform/workers.h"
#include "support/test_plane.h"

namespace {

// The window is cut off at the plane's edges, so no sample from outside takes part. Starting from
// the centre pixel is valid for both directions because the window contains it.
TestPlane<uint8_t> Reference(const TestPlane<uint8_t>& src, int r, bool max) {
  TestPlane<uint8_t> out(src.width(), src.height());
  out.Fill([&](int x, int y) {
    int best = src.at(x, y);
    for (int v = std::max(y - r, 0); v <= std::min(y + r, src.height() - 1); ++v) {
      for (int u = std::max(x - r, 0); u <= std::min(x + r, src.width() - 1); ++u) {
        best = max ? std::max<int>(best, src.at(u, v)) : std::min<int>(best, src.at(u, v));
      }
    }
    return best;
  });
  return out;
}

struct SizeCase {
  const char* name;
  int width, height, r;
};

class RadiusFilter : public testing::TestWithParam<SizeCase> {};

TEST_P(RadiusFilter, FindsTheExtremumOfTheClippedWindow) {
  const auto [name, width, height, r] = GetParam();
  TestPlane<uint8_t> src(width, height), dst(width, height);
  src.FillNoise(width, 256);
  for (const int workers : {1, 8}) {
    SetWorkerCount(workers);
    EXPECT_EQ(maxfilter_radius(src.data(), dst.data(), width, height, src.pitch(), r), 0);
    EXPECT_TRUE(SamePixels(Reference(src, r, true), dst)) << workers << " workers";
  }
  SetWorkerCount(0);
  // Taken before the next call, which overwrites its own source.
  const auto minimum = Reference(src, r, false);
  EXPECT_EQ(minfilter_radius(src.data(), src.data(), width, height, src.pitch(), r), 0);
  EXPECT_TRUE(SamePixels(minimum, src)) << "in place";
}

// WindowOfPlaneSize has 2 * 7 + 1 = 15, exactly the plane's side. In ShortLastBlock the window is
// 17, and neither 40 nor 33 is a multiple of it.
INSTANTIATE_TEST_SUITE_P(, RadiusFilter,
                         testing::Values(SizeCase{"Copy", 11, 7, 0}, SizeCase{"Window3", 11, 13, 1},
                                         SizeCase{"WindowOfPlaneSize", 15, 15, 7},
                                         SizeCase{"ShortLastBlock", 40, 33, 8},
                                         SizeCase{"SeveralBands", 1100, 65, 12}),
                         [](const auto& test) { return test.param.name; });

TEST(RadiusFilterLimits, LeavesTheDestinationWhenTheWindowIsLargerOrMemoryIsMissing) {
  TestPlane<uint8_t> src(15, 20), dst(15, 20), untouched(15, 20);
  src.FillNoise(1, 255);
  // Radius 8 needs 17 columns and the plane has 15, so the call reports 0 yet must leave dst
  // alone.
  EXPECT_EQ(maxfilter_radius(src.data(), dst.data(), 15, 20, src.pitch(), 8), 0);
  for (int n = 1; n <= 3; ++n) {
    FailAllocation(n);
    EXPECT_EQ(maxfilter_radius(src.data(), dst.data(), 15, 20, src.pitch(), 1), 4);
  }
  EXPECT_TRUE(SamePixels(untouched, dst));
}

TEST(Filter3x3InPlace, WorksOnPlanesSmallerThanItsWindow) {
  for (const int size : {1, 2, 9}) {
    TestPlane<uint8_t> plane(size, size);
    plane.FillNoise(size, 256);
    auto expected = Reference(plane, 1, false);
    EXPECT_EQ(MinFilter3x3InPlace(plane.data(), size, size, plane.pitch()), 0);
    EXPECT_TRUE(SamePixels(expected, plane));
    // The plane now holds the minimum, which becomes the input of the maximum.
    expected = Reference(plane, 1, true);
    EXPECT_EQ(MaxFilter3x3InPlace(plane.data(), size, size, plane.pitch()), 0);
    EXPECT_TRUE(SamePixels(expected, plane));
  }
}

}  // namespace
