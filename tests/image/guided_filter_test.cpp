/*
 * Checks the guided filter for 8-bit images and 16-bit planes against a slow implementation of its
 * definition. ReferenceMeans fits a line from guide to source in each window and averages the
 * coefficients; the tests turn these into expected pixels and compare exactly. Pixels outside the
 * area must keep their values, so the expected planes start as copies of the source. The in-place
 * calls come last because they destroy that source.
 */
#include "image/guided_filter.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/memory_testing.h"
#include "platform/workers.h"
#include "support/test_plane.h"

namespace {

// Reflects about the edge sample without repeating it: for the range 0 to 5, -1 becomes 1 and 5
// becomes 3. It reflects once, so the radius must be smaller than the range's length.
int Mirror(int i, int first, int end) {
  return i < first ? 2 * first - i : i >= end ? 2 * end - 2 - i : i;
}

// Fixed-point coefficients: a is scaled by 1024 and b by 4.
struct Means {
  TestPlane<int> a, b;
};

// The mean coefficients of the definition, window by window.
template <typename T>
Means ReferenceMeans(const TestPlane<T>& guide, const TestPlane<T>& src, int r, const Rect& area,
                     int eps) {
  const int width = src.width(), height = src.height();
  const int n = (2 * r + 1) * (2 * r + 1);
  const auto forWindow = [&](int x, int y, auto add) {
    for (int v = y - r; v <= y + r; ++v) {
      for (int u = x - r; u <= x + r; ++u) {
        add(Mirror(u, area.left, area.right), Mirror(v, area.top, area.bottom));
      }
    }
  };
  // A NaN is the one value unequal to itself. It comes from 0 / 0, when a flat guide window meets
  // an eps of 0; infinities are caught by the clamp.
  const auto orZero = [](double value, double limit) {
    return value != value ? 0 : std::clamp(value, -limit, limit);
  };
  Means fit = {{width, height}, {width, height}};
  Means means = fit;
  for (int y = area.top; y < area.bottom; ++y) {
    for (int x = area.left; x < area.right; ++x) {
      int64_t p = 0, i = 0, ip = 0, ii = 0;
      forWindow(x, y, [&](int u, int v) {
        const int64_t s = src.at(u, v), g = guide.at(u, v);
        p += s, i += g, ip += g * s, ii += g * g;
      });
      // An entirely black or white 8-bit window skips the fit: a keeps its initial value and b
      // becomes four times the mean. White gives 4 * 255 = 1020, and 1020 * 256 >> 10 is 255
      // again.
      if (sizeof(T) == 1 && (p <= 0 || p >= 255 * n)) {
        fit.b.at(x, y) = static_cast<int>(4 * p / n);
        continue;
      }
      const double share = 1.0 / n, meanI = share * i, meanP = share * p;
      // Covariance of guide and source over the guide's variance plus eps, the least-squares slope
      // with eps damping it in flat windows.
      const double a =
          (share * ip - meanI * meanP) / (share * ii - meanI * meanI + static_cast<double>(eps));
      const double b = meanP - meanI * a;
      fit.a.at(x, y) = static_cast<int>(orZero(a, 32) * 1024);
      fit.b.at(x, y) = static_cast<int>(orZero(b, sizeof(T) == 1 ? 2048 : 524288) * 4);
    }
  }
  // A second pass is needed because each mean also uses fits to the right of and below its pixel.
  // The integer divisions round toward zero.
  for (int y = area.top; y < area.bottom; ++y) {
    for (int x = area.left; x < area.right; ++x) {
      int a = 0, b = 0;
      forWindow(x, y, [&](int u, int v) { a += fit.a.at(u, v), b += fit.b.at(u, v); });
      means.a.at(x, y) = a / n;
      means.b.at(x, y) = b / n;
    }
  }
  return means;
}

struct GuidedCase {
  const char* name;
  int r;
  double eps;
  Rect area;
};

class GuidedFilterTest : public testing::TestWithParam<GuidedCase> {
 protected:
  static constexpr int kWidth = 37, kHeight = 61;
};

TEST_P(GuidedFilterTest, AgreesWithItsDefinition) {
  const GuidedCase& c = GetParam();
  TestImage guide(kWidth, kHeight, QVL_PAF_GRAY), src(kWidth, kHeight, QVL_PAF_GRAY);
  guide.FillNoise(1, 256);
  // Black and white areas with noise between them.
  Noise noise(2);
  // With radius 8, windows centred at columns 0 to 3 are wholly black and those from 34 on wholly
  // white, so the shortcut for such windows is exercised as well as the fit.
  src.Fill([&](int, int x, int) { return x < 12 ? 0 : x > 25 ? 255 : noise.Below(256); });
  const Means means = ReferenceMeans(guide.bytes(0), src.bytes(0), c.r, c.area, int(c.eps));
  TestPlane<uint8_t> expected = src.bytes(0);
  for (int y = c.area.top; y < c.area.bottom; ++y) {
    for (int x = c.area.left; x < c.area.right; ++x) {
      // Multiplying b by 256 lifts its scale of 4 to the 1024 of a, and the shift removes both.
      // For a = 1024 and b = 0 the result is the guide's pixel.
      const int value = means.a.at(x, y) * guide.bytes(0).at(x, y) + means.b.at(x, y) * 256;
      expected.at(x, y) = static_cast<uint8_t>(std::clamp(value >> 10, 0, 255));
    }
  }
  for (const int workers : {1, 8}) {
    SetWorkerCount(workers);
    TestImage dst(kWidth, kHeight, QVL_PAF_GRAY, 20);
    // The destination starts as the source so that pixels outside the area can be compared too.
    CopyPlane(dst->plane[0], dst->pitch[0], src->plane[0], src->pitch[0], kWidth, kHeight);
    ASSERT_EQ(GuidedFilter(guide.get(), src.get(), dst.get(), c.r, &c.area, c.eps), QHDR_OK);
    EXPECT_TRUE(SamePixels(expected, dst.bytes(0))) << workers << " workers";
  }
  SetWorkerCount(0);
  ASSERT_EQ(GuidedFilter(guide.get(), src.get(), src.get(), c.r, &c.area, c.eps), QHDR_OK);
  EXPECT_TRUE(SamePixels(expected, src.bytes(0))) << "in place";
}

TEST_P(GuidedFilterTest, Gives16BitResultsAndCoefficients) {
  const GuidedCase& c = GetParam();
  TestPlane<int16_t> guide(kWidth, kHeight, 3), src(kWidth, kHeight, 9);
  Noise noise(3);
  // The constant columns give windows without variance, which matters most when eps is 0.
  guide.Fill([&](int x, int) { return x < 10 ? 4095 : noise.Below(4096); });
  src.Fill([&](int, int) { return noise.Below(2001) - 1000; });
  const Means means = ReferenceMeans(guide, src, c.r, c.area, int(c.eps));
  TestPlane<int16_t> a(kWidth, kHeight, 0), b(kWidth, kHeight, 0), expectedA = a, expectedB = b;
  TestPlane<int16_t> expected = src;
  for (int y = c.area.top; y < c.area.bottom; ++y) {
    for (int x = c.area.left; x < c.area.right; ++x) {
      expectedA.at(x, y) = static_cast<int16_t>(means.a.at(x, y));
      expectedB.at(x, y) = static_cast<int16_t>(means.b.at(x, y));
      const int value = means.a.at(x, y) * guide.at(x, y) + means.b.at(x, y) * 256;
      // Unlike the 8-bit result, this one is not clamped to 0..255, and negative values are
      // expected.
      expected.at(x, y) = static_cast<int16_t>(value >> 10);
    }
  }
  ASSERT_EQ(GuidedFilter16AB(guide.data(), src.data(), a.data(), b.data(), kWidth, kHeight,
                             guide.pitch(), src.pitch(), 0, 0, c.r, &c.area, c.eps),
            QHDR_OK);
  EXPECT_TRUE(SamePixels(expectedA, a));
  EXPECT_TRUE(SamePixels(expectedB, b));
  // Runs after the coefficient call because it overwrites src, from which all the expectations
  // were derived.
  ASSERT_EQ(GuidedFilter16(guide.data(), src.data(), src.data(), kWidth, kHeight, guide.pitch(),
                           src.pitch(), src.pitch(), c.r, &c.area, c.eps),
            QHDR_OK);
  EXPECT_TRUE(SamePixels(expected, src));
}

// The reference truncates eps, so 0.9 has to behave as 0. SmallestArea is 3 x 3, just the window
// of radius 1. Empty has equal top and bottom, so nothing may change.
INSTANTIATE_TEST_SUITE_P(, GuidedFilterTest,
                         testing::Values(GuidedCase{"Whole", 8, 4, {0, 0, 37, 61}},
                                         GuidedCase{"WithoutEps", 1, 0.9, {0, 0, 37, 61}},
                                         GuidedCase{"SmallestArea", 1, 1, {9, 20, 12, 23}},
                                         GuidedCase{"Empty", 8, 1, {5, 30, 30, 30}}),
                         [](const auto& test) { return test.param.name; });

TEST(GuidedFilter, ReportsMissingMemoryAndWritesNothing) {
  TestImage image(9, 7, QVL_PAF_GRAY), before(9, 7, QVL_PAF_GRAY);
  image.FillNoise(1, 256);
  before.FillNoise(1, 256);
  const int64_t blocks = LiveBlockCount();
  // Fails each of the first six allocations in turn. One image serves as guide, source and
  // destination, so a partial write would show against its twin made from the same seed.
  for (int n = 1; n <= 6; ++n) {
    FailAllocation(n);
    EXPECT_EQ(GuidedFilter(image.get(), image.get(), image.get(), 1, nullptr, 1),
              QHDR_ERR_NO_MEMORY);
  }
  EXPECT_TRUE(SameImages(before, image));
  EXPECT_EQ(LiveBlockCount(), blocks);
}

}  // namespace
