/*
 * Checks fixed-point rescaling of signed 16-bit planes: values between pixel centres, equal sizes
 * and failing allocations. The Rescale helper passes one offset for all four offset arguments.
 */
#include "image/rescale.h"

#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

int Rescale(TestPlane<int16_t>* dst, TestPlane<int16_t>* src, float offset = 0.5f) {
  return rescale_fixpoint(dst->data(), dst->width(), dst->height(), dst->pitch(), src->data(),
                          src->width(), src->height(), src->pitch(), offset, offset, offset, offset,
                          8);
}

TEST(Rescale, InterpolatesBetweenCentres) {
  TestPlane<int16_t> src(2, 2), dst(4, 4), expected(4, 4);
  src.Fill([](int x, int y) { return 100 * x + 200 * y; });
  // Column x lies at (x + 0.5) / 2 - 0.5 in the source, that is -0.25, 0.25, 0.75 and 1.25.
  // Clamped to 0..1 and times 100, this gives 0, 25, 75 and 100.
  const int levels[4][4] = {
      {0, 25, 75, 100}, {50, 75, 125, 150}, {150, 175, 225, 250}, {200, 225, 275, 300}};
  expected.Fill([&](int x, int y) { return levels[y][x]; });
  ASSERT_EQ(Rescale(&dst, &src), QHDR_OK);
  EXPECT_TRUE(SamePixels(expected, dst));
}

TEST(Rescale, EqualSizesCopyFullRange) {
  TestPlane<int16_t> src(37, 2100), dst(37, 2100);
  // Each new sample depends on its own old value alone, so src can be shifted to -1023..1023 in
  // place.
  src.FillNoise(1, 2047).Fill([&](int x, int y) { return src.at(x, y) - 1023; });
  ASSERT_EQ(Rescale(&dst, &src), QHDR_OK);
  EXPECT_TRUE(SamePixels(src, dst));
}

TEST(Rescale, NoMemoryLeavesDestination) {
  const int64_t blocks = LiveBlockCount();
  TestPlane<int16_t> src(8, 8), dst(16, 16), untouched(16, 16);
  src.FillNoise(1, 1000);
  // A different allocation fails each time, and blocks taken before it must be freed.
  for (int n = 1; n <= 3; ++n) {
    FailAllocation(n);
    EXPECT_EQ(Rescale(&dst, &src), QHDR_ERR_NO_MEMORY);
  }
  EXPECT_TRUE(SamePixels(untouched, dst));
  EXPECT_EQ(LiveBlockCount(), blocks);
}

}  // namespace
