#include "image/upscale.h"

#include <algorithm>

#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

TEST(ScaleCopyPlane, EnlargesASmallRamp) {
  constexpr uint8_t kSource[] = {0, 40, 80, 100, 140, 180, 200, 240, 255};
  constexpr int kColumn0[] = {0, 0, 0, 0, 0, 25, 50, 75, 200, 200, 200, 200};
  constexpr int kRow0[] = {0, 10, 20, 30, 40, 50, 60, 70, 70, 70, 70, 70};
  TestPlane<uint8_t> dst(12, 12);
  ScaleCopyPlane(dst.data(), 12, 12, dst.pitch(), kSource, 3, 3, 3, nullptr, 2);
  for (int i = 0; i < 12; ++i) {
    EXPECT_EQ(dst.at(0, i), kColumn0[i]) << i;
    EXPECT_EQ(dst.at(i, 0), kRow0[i]) << i;
  }
  EXPECT_TRUE(dst.GuardsIntact());
}

// One pixel by the rule, rows first lagging, then stopping at the last one.
int Enlarged(const TestPlane<uint8_t>& src, int x, int y, int s) {
  if (s == 0) return src.at(x, y);
  x = std::min(x, ((src.width() - 1) << s) - 1);
  const int kx = x >> s, fx = x - (kx << s), ky = y >> s, fy = y - (ky << s);
  const bool last = ky >= src.height() - 1;
  const int upper = last ? src.height() - 1 : std::max(ky - 1, 0);
  const int lower = last ? src.height() - 1 : ky;
  const auto along = [&](int row) {
    return (src.at(kx, row) << s) + (src.at(kx + 1, row) - src.at(kx, row)) * fx;
  };
  return ((along(upper) << s) + (along(lower) - along(upper)) * fy) >> (2 * s);
}

TEST(ScaleCopyPlane, FollowsTheRuleInsideTheRectangleOnly) {
  TestPlane<uint8_t> src(41, 7);
  src.FillNoise(1, 256);
  for (int s = 0; s <= 5; ++s) {
    SCOPED_TRACE(s);
    const int width = 41 << s, height = 7 << s;
    const Rect rects[] = {{0, 0, width, height},
                          {width / 3 | 1, height / 5, width - 5, height - 1},
                          {width - 1, 0, width, 2}};
    for (const Rect& rect : rects) {
      TestPlane<uint8_t> dst(width, height), expected(width, height);
      expected.Fill([&](int x, int y) { return Holds(rect, x, y) ? Enlarged(src, x, y, s) : 0; });
      ScaleCopyPlane(dst.data(), width, height, dst.pitch(), src.data(), 41, 7, src.pitch(), &rect,
                     s);
      EXPECT_TRUE(SamePixels(expected, dst));
    }
  }
}

TEST(ResizeNearestU8, PicksByTheShiftedCentre) {
  const struct {
    int from, to;
    std::vector<int> picked;
  } kCases[] = {
      {4, 8, {0, 1, 1, 2, 2, 3, 3, 3}},
      {8, 4, {1, 3, 5, 7}},
      {4, 4, {1, 2, 3, 3}},
  };
  for (const auto& sizes : kCases) {
    TestPlane<uint8_t> src(sizes.from, sizes.from), dst(sizes.to, sizes.to),
        expected(sizes.to, sizes.to);
    src.Fill([](int x, int y) { return x + 10 * y; });
    expected.Fill([&](int x, int y) { return sizes.picked[x] + 10 * sizes.picked[y]; });
    EXPECT_EQ(ResizeNearestU8(src.data(), sizes.from, sizes.from, src.pitch(), dst.data(), sizes.to,
                              sizes.to, dst.pitch()),
              QHDR_OK);
    EXPECT_TRUE(SamePixels(expected, dst));
  }
}

TEST(ResizeNearestU8, WritesNothingWithoutMemory) {
  TestPlane<uint8_t> src(4, 4), dst(8, 8), untouched(8, 8);
  src.FillNoise(1, 256);
  const int64_t blocks = LiveBlockCount();
  for (int failing : {1, 2}) {
    FailAllocation(failing);
    EXPECT_EQ(ResizeNearestU8(src.data(), 4, 4, src.pitch(), dst.data(), 8, 8, dst.pitch()),
              QHDR_ERR_NO_MEMORY);
  }
  EXPECT_EQ(LiveBlockCount(), blocks);
  EXPECT_TRUE(SamePixels(untouched, dst));
}

}  // namespace
