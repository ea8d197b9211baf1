/*
 * Checks turns of planes and of chroma pairs, and the conversion of semi-planar images to BGR. The
 * expected results come from mappings of result pixel to source pixel, written out as formulas or
 * as a small table. The conversion test goes on to calls that must be refused and leave the
 * earlier result intact.
 */
#include "image/rotate.h"

#include <algorithm>

#include "support/test_plane.h"

namespace {

// 70 rows, so that more than one group of rows is turned.
TEST(RotatePlane, TurnsClockwise) {
  constexpr int kWidth = 13, kHeight = 70;
  TestPlane<uint8_t> src(kWidth, kHeight);
  src.FillNoise(1, 256);
  for (int angle : {0, 45, 90, 180, 270, -90}) {
    SCOPED_TRACE(angle);
    const bool turned = angle == 90 || angle == 270;
    const int width = turned ? kHeight : kWidth, height = turned ? kWidth : kHeight;
    TestPlane<uint8_t> dst(width, height), expected(width, height);
    // Angles other than 90, 180 and 270 must give zeros; even 0 does not copy. At 90 the top left
    // pixel comes from the bottom left one, src.at(0, 69).
    expected.Fill([&](int x, int y) -> int {
      if (angle == 90) return src.at(y, kHeight - 1 - x);
      if (angle == 180) return src.at(kWidth - 1 - x, kHeight - 1 - y);
      if (angle == 270) return src.at(kWidth - 1 - y, x);
      return 0;
    });
    RotatePlane(angle, src.data(), src.pitch(), kWidth, kHeight, dst.data(), dst.pitch(), width,
                height);
    EXPECT_TRUE(SamePixels(expected, dst));
  }
}

TEST(RotateUVPlane, KeepsPairsTogether) {
  // The width counts bytes, so a row has two pairs: 1 2 and 3 4 above 5 6 and 7 8. Pairs move, but
  // their two bytes keep their order.
  const struct {
    int angle, width, height;
    std::vector<uint8_t> turned;
  } kCases[] = {
      {90, 4, 2, {5, 6, 1, 2, 7, 8, 3, 4}},
      {180, 4, 2, {7, 8, 5, 6, 3, 4, 1, 2}},
      {270, 4, 2, {3, 4, 7, 8, 1, 2, 5, 6}},
  };
  TestPlane<uint8_t> src(4, 2);
  src.Fill([](int x, int y) { return 4 * y + x + 1; });
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.angle);
    TestPlane<uint8_t> dst(4, 2), expected(4, 2);
    expected.Fill([&](int x, int y) { return test.turned[4 * y + x]; });
    RotateUVPlane(test.angle, src.data(), src.pitch(), 4, 2, dst.data(), dst.pitch(), 4, 2);
    EXPECT_TRUE(SamePixels(expected, dst));
  }
}

TEST(BGR24Q5, ConvertsWhole2x2Blocks) {
  for (uint32_t format : {QVL_PAF_NV12, QVL_PAF_NV21}) {
    SCOPED_TRACE(format);
    TestImage src(46, 8, format), dst(45, 7, QVL_PAF_BGR24), expected(45, 7, QVL_PAF_BGR24);
    src.FillNoise(1, 256);
    expected.Fill([&](int, int i, int y) {
      const int x = i / 3, vFirst = format == QVL_PAF_NV21;
      // A 45 x 7 result holds 22 x 3 whole blocks; its last column and row stay 0.
      if (x == 44 || y == 6) return 0;
      // Factors are in 32nds, and the 16 rounds to nearest: luma 100 with u = 10 and v = 0 gives
      // blue (3216 + 570) >> 5 = 118.
      const int luma = 32 * src.bytes(0).at(x, y) + 16;
      const int u = src.bytes(1).at((x & ~1) + vFirst, y / 2) - 128;
      const int v = src.bytes(1).at((x & ~1) + 1 - vFirst, y / 2) - 128;
      const int sums[] = {luma + 57 * u, luma - (11 * u + 23 * v), luma + 45 * v};
      return std::clamp(sums[i % 3] >> 5, 0, 255);
    });
    const auto convert = format == QVL_PAF_NV12 ? NV12ToBGR24Q5 : NV21ToBGR24Q5;
    const auto other = format == QVL_PAF_NV12 ? NV21ToBGR24Q5 : NV12ToBGR24Q5;
    EXPECT_EQ(convert(src.get(), dst.get()), 0);
    EXPECT_TRUE(SameImages(expected, dst));

    EXPECT_EQ(other(src.get(), dst.get()), -2);
    EXPECT_EQ(convert(src.get(), nullptr), -1);
    src->height = 1;
    EXPECT_EQ(convert(src.get(), dst.get()), -2);
    EXPECT_TRUE(SameImages(expected, dst));
  }
}

}  // namespace
