#include "registration/perspective_warp.h"

#include <cmath>

#include "support/test_plane.h"

namespace {

GlobalTransform Shift(double x, double y) {
  GlobalTransform transform;
  transform.t[0] = x;
  transform.t[1] = y;
  return transform;
}

::testing::AssertionResult SameRect(const Rect& a, const Rect& b) {
  if (a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom) {
    return ::testing::AssertionSuccess();
  }
  return ::testing::AssertionFailure()
         << a.left << " " << a.top << " " << a.right << " " << a.bottom << " against " << b.left
         << " " << b.top << " " << b.right << " " << b.bottom;
}

// The first luma row of a 48 x 48 image whose samples are four times their column.
std::vector<int> WarpedRamp(const GlobalTransform& transform, int count) {
  TestImage src(48, 48, QVL_PAF_GRAY), dst(48, 48, QVL_PAF_GRAY);
  src.Fill([](int, int x, int) { return 4 * x; });
  WarpPerspectiveBlocks(src.get(), dst.get(), transform, nullptr, nullptr);
  return {dst.bytes(0).row(0), dst.bytes(0).row(0) + count};
}

TEST(WarpPerspectiveBlocks, SharesADisplacementBetweenTwoPixels) {
  // Blocks of 4. Odd pixels lie one pixel behind their even neighbour, not 1.25.
  GlobalTransform stretched;
  stretched.A[0][0] = 1.25;
  EXPECT_EQ(WarpedRamp(stretched, 8), (std::vector<int>{0, 4, 10, 14, 20, 24, 30, 34}));
  EXPECT_EQ(WarpedRamp(Shift(3.5, 0), 4), (std::vector<int>{14, 18, 22, 26}));
}

TEST(WarpPerspectiveBlocks, ReportsWhatTheSourceCovers) {
  TestImage src(100, 60, QVL_PAF_NV12), dst(100, 60, QVL_PAF_NV12);
  src.FillNoise(3, 256);
  Rect valid;
  WarpPerspectiveBlocks(src.get(), dst.get(), GlobalTransform{}, nullptr, &valid);
  EXPECT_TRUE(SameRect(valid, {0, 0, 99, 59}));
  for (int y = 0; y < 59; ++y) {
    for (int x = 0; x < 99; ++x) ASSERT_EQ(dst.bytes(0).at(x, y), src.bytes(0).at(x, y));
  }

  WarpPerspectiveBlocks(src.get(), dst.get(), Shift(-10, 7), nullptr, &valid);
  EXPECT_TRUE(SameRect(valid, {10, 0, 100, 52}));
  EXPECT_EQ(dst.bytes(0).at(30, 20), src.bytes(0).at(20, 27));
  WarpPerspectiveBlocks(src.get(), dst.get(), Shift(4, 0), nullptr, &valid);
  EXPECT_TRUE(SameRect(valid, {0, 0, 95, 59}));  // the end of a group of four is given up

  WarpPerspectiveBlocks(src.get(), dst.get(), Shift(500, 0), nullptr, &valid);
  EXPECT_LE(valid.right, valid.left);
}

TEST(WarpPerspectiveBlocks, KeepsToTheRegion) {
  TestImage src(64, 64, QVL_PAF_GRAY), dst(64, 64, QVL_PAF_GRAY);
  src.Fill([](int, int, int) { return 9; });
  const Rect region = {13, 22, 41, 23};
  WarpPerspectiveBlocks(src.get(), dst.get(), GlobalTransform{}, &region, nullptr);
  for (int y = 0; y < 64; ++y) {
    for (int x = 0; x < 64; ++x) {
      const bool inside = x >= 13 && x < 41 && y == 22;
      ASSERT_EQ(dst.bytes(0).at(x, y), inside ? 9 : 0) << x << " " << y;
    }
  }
}

struct WarpCase {
  const char* name;
  uint32_t format;
  int width, height;
};

class WarpFormats : public ::testing::TestWithParam<WarpCase> {};

// Against the transform itself, on a smooth picture; strange transforms only have to
// stay inside the planes, whose guard value no sample has.
TEST_P(WarpFormats, FollowsTheTransform) {
  const auto& [name, format, width, height] = GetParam();
  const auto light = [](double x, double y) {
    return 60 + 30 * std::sin(x * 0.05) + 30 * std::cos(y * 0.06);
  };
  TestImage src(width, height, format);
  src.Fill([&](int, int x, int y) { return std::lround(light(x, y)); });
  GlobalTransform turned = Shift(3.3, -2.2);
  turned.A[0][1] = -0.014;
  turned.A[1][0] = 0.014;
  turned.p[0] = 1e-5;
  GlobalTransform shrunk = Shift(-40, -9);
  shrunk.A[0][0] = 0.2;
  shrunk.A[1][1] = 3;
  shrunk.p[0] = -0.03;
  GlobalTransform behind = turned;
  behind.p[0] = 0.02;
  for (const GlobalTransform& transform : {turned, shrunk, behind}) {
    TestImage dst(width, height, format);
    Rect valid;
    WarpPerspectiveBlocks(src.get(), dst.get(), transform, nullptr, &valid);
    for (int plane = 0; plane < 3 && dst->plane[plane]; ++plane) {
      EXPECT_TRUE(dst.bytes(plane).GuardsIntact());
      for (int y = 0; y < dst.bytes(plane).height(); ++y) {
        for (int x = 0; x < width; ++x) ASSERT_LE(dst.bytes(plane).at(x, y), 120);
      }
    }
  }

  TestImage dst(width, height, format);
  Rect valid;
  WarpPerspectiveBlocks(src.get(), dst.get(), turned, nullptr, &valid);
  ASSERT_GT(Width(valid), width * 8 / 10);
  ASSERT_GT(Height(valid), height * 8 / 10);
  const int fullPlanes = format == QVL_PAF_YUV444P ? 3 : 1;
  for (int y = valid.top; y < valid.bottom; ++y) {
    for (int x = valid.left; x < valid.right; ++x) {
      const auto from = turned.Map(x, y, turned.Depth(x, y));
      for (int plane = 0; plane < fullPlanes; ++plane) {
        ASSERT_NEAR(dst.bytes(plane).at(x, y), light(from.x, from.y), 2) << x << " " << y;
      }
      if (fullPlanes == 1 && format != QVL_PAF_GRAY && y % 2 == 1 && x < width - 1) {
        // Here a chroma row is as long as a luma row and half as many.
        ASSERT_NEAR(dst.bytes(1).at(x, y / 2), light(from.x, from.y / 2), 5) << x << " " << y;
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, WarpFormats,
                         ::testing::Values(WarpCase{"Gray", QVL_PAF_GRAY, 150, 100},
                                           WarpCase{"Planar", QVL_PAF_YUV444P, 90, 121},
                                           WarpCase{"NV12", QVL_PAF_NV12, 150, 100},
                                           WarpCase{"NV21OddSize", QVL_PAF_NV21, 151, 101}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
