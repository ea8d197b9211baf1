/*
 * Checks how a crop rectangle is fitted to the shape of an image and how that part is scaled to
 * fill the destination. The resize call writes the fitted rectangle back through its pointer, and
 * ExpectScaled goes on with it. Luma is held against ResizeImageMT, chroma against a formula that
 * picks whole pairs. Further tests cover the two 10-bit layouts, a full-frame copy and refusals
 * that must not write.
 */
#include "image/rect_resize.h"

#include "image/crop_resize.h"
#include "platform/memory_testing.h"
#include "platform/workers.h"
#include "support/test_plane.h"

namespace {

TEST(FitCropRect, ClampsAndKeepsTheShape) {
  // The rectangle is clamped to the image, then its right or bottom edge moves in until the shape
  // fits. In the last case 2900 * 4000 / 3000 allows a width of 3866, which becomes 3864, a
  // multiple of 8, so right is 3964.
  const struct {
    int width, height;
    Rect rect, fitted;
  } kCases[] = {
      {1000, 1000, {-3, -8, 1005, 1000}, {0, 0, 1000, 1000}},
      {1000, 1000, {0, 0, 1000, 500}, {0, 0, 496, 500}},
      {1000, 1000, {0, 0, 998, 1000}, {0, 0, 998, 998}},
      {4000, 3000, {100, 0, 4000, 2900}, {100, 0, 3964, 2900}},
  };
  for (const auto& test : kCases) {
    const Image image = {QVL_PAF_NV12, test.width, test.height, {}, {}};
    Rect rect = test.rect;
    FitCropRect(image, image, &rect);
    EXPECT_EQ(std::memcmp(&rect, &test.fitted, sizeof rect), 0)
        << rect.right << ", " << rect.bottom;
  }
}

template <typename Sample>
void ExpectScaled(uint32_t format) {
  TestImage src(80, 61, format), dst(80, 61, format);
  src.FillNoise(1, 256);
  // Pairs differ in their first and second member, which must not mix.
  for (int y = 0; y < 30; ++y) {
    for (int x = 0; x < 80; x += 2) {
      Row<Sample>(*src, 1, y)[x] = static_cast<Sample>(x + y);
      Row<Sample>(*src, 1, y)[x + 1] = static_cast<Sample>(x + y + 1);
    }
  }
  Rect rect = {6, 5, 71, 50};
  ASSERT_EQ(ImageResizeBasedRect(src.get(), dst.get(), &rect), QHDR_OK);
  // 45 rows allow 45 * 80 / 61 = 59 columns, rounded down to 56.
  ASSERT_EQ(rect.right, 6 + 56);

  TestImage luma(80, 61, format);
  if (format != QVL_PAF_P010_MSB) {
    ASSERT_EQ(ResizeImageMT(src.get(), luma.get(), &rect, 1), QHDR_OK);
    EXPECT_TRUE(SamePixels(luma.bytes(0), dst.bytes(0)));
  }
  for (int y = 0; y < 30; ++y) {
    // First and last rows of the part map to those of the result, hence 44 / 60 for 45 and 61
    // rows. Chroma row y follows luma row 2 * y + 1: y = 0 gives 5.73, cut to 5, and so chroma row
    // 2.
    const int row = static_cast<int>(5 + (2 * y + 1) * 44 / 60.0f) / 2;
    for (int x = 0; x < 80; ++x) {
      // Both members follow the even column, and an odd position rounds up to the next pair: x = 2
      // gives 7.39, cut to 7, and (7 + 1) / 2 = 4.
      const int pair = (static_cast<int>(6 + (x & ~1) * 55 / 79.0f) + 1) / 2;
      const Sample expected = Row<Sample>(*src, 1, row)[2 * pair + x % 2];
      ASSERT_EQ(Row<Sample>(*dst, 1, y)[x], expected) << x << ", " << y;
    }
  }
  EXPECT_TRUE(dst.bytes(1).GuardsIntact());
}

TEST(ImageResizeBasedRect, ScalesLumaAndPicksChromaPairs) {
  for (int workers : {1, 8}) {
    SetWorkerCount(workers);
    ExpectScaled<uint8_t>(QVL_PAF_NV21);
    ExpectScaled<uint16_t>(QVL_PAF_P010_LSB);
  }
  SetWorkerCount(0);
}

// The same picture in both layouts gives the same result.
TEST(ImageResizeBasedRect, HighBitsAreScaledLikeLowOnes) {
  TestImage low(40, 30, QVL_PAF_P010_LSB), lowDst(40, 30, QVL_PAF_P010_LSB),
      high(40, 30, QVL_PAF_P010_MSB), highDst(40, 30, QVL_PAF_P010_MSB),
      expected(40, 30, QVL_PAF_P010_MSB);
  low.FillNoise(2, 1024);
  high.Fill([&](int plane, int x, int y) { return Row<uint16_t>(*low, plane, y)[x] << 6; });
  // The calls can write to their rectangle, so each gets its own copy.
  Rect rect = {4, 4, 36, 28}, sameRect = rect;
  EXPECT_EQ(ImageResizeBasedRect(low.get(), lowDst.get(), &rect), QHDR_OK);
  EXPECT_EQ(ImageResizeBasedRect(high.get(), highDst.get(), &sameRect), QHDR_OK);
  expected.Fill([&](int plane, int x, int y) { return Row<uint16_t>(*lowDst, plane, y)[x] << 6; });
  EXPECT_TRUE(SameImages(expected, highDst));
}

TEST(ImageResizeBasedRect, CopiesAWholeFrame) {
  TestImage src(40, 31, QVL_PAF_NV12), dst(40, 31, QVL_PAF_NV12);
  src.FillNoise(3, 256);
  // Clamping leaves exactly the 40 x 31 frame, which already has the right shape.
  Rect rect = {-2, 0, 44, 31};
  EXPECT_EQ(ImageResizeBasedRect(src.get(), dst.get(), &rect), QHDR_OK);
  EXPECT_TRUE(SameImages(src, dst));
}

TEST(ImageResizeBasedRect, RefusesWithoutWriting) {
  const int64_t blocks = LiveBlockCount();
  for (uint32_t format : {QVL_PAF_GRAY, QVL_PAF_YUV444P, QVL_PAF_YUV422SP}) {
    TestImage src(40, 30, format), dst(40, 30, format), untouched(40, 30, format);
    src.FillNoise(4, 256);
    Rect rect = {4, 4, 36, 28};
    EXPECT_EQ(ImageResizeBasedRect(src.get(), dst.get(), &rect), QHDR_ERR_UNSUPPORTED);
    EXPECT_TRUE(SameImages(untouched, dst));
  }
  TestImage src(40, 30, QVL_PAF_NV12), dst(40, 30, QVL_PAF_NV12), untouched(40, 30, QVL_PAF_NV12);
  src.FillNoise(4, 256);
  Rect narrow = {4, 4, 8, 28};
  EXPECT_EQ(ImageResizeBasedRect(src.get(), dst.get(), &narrow), QHDR_ERR_INVALID_PARAM);
  // With the second allocation failing, the first block has to be given back for the count at the
  // end to match.
  FailAllocation(2);
  Rect rect = {4, 4, 36, 28};
  EXPECT_EQ(ImageResizeBasedRect(src.get(), dst.get(), &rect), QHDR_ERR_NO_MEMORY);
  EXPECT_TRUE(SameImages(untouched, dst));
  EXPECT_EQ(LiveBlockCount(), blocks);
}

}  // namespace
