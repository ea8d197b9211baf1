#include "image/box_filter.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/memory_testing.h"
#include "platform/workers.h"
#include "support/test_plane.h"

namespace {

// Pixels outside the rectangle keep the value they have in `before`.
template <typename T>
TestPlane<T> Reference(const TestPlane<T>& src, const TestPlane<T>& before, int r, const Rect& area,
                       int gain, int highest) {
  const int64_t pixels = (2 * r + 1) * (2 * r + 1);
  const int64_t factor = (pixels + 131072) * gain / (2 * pixels);
  TestPlane<T> out = before;
  for (int y = area.top; y < area.bottom; ++y) {
    for (int x = area.left; x < area.right; ++x) {
      int64_t sum = 0;
      for (int v = y - r; v <= y + r; ++v) {
        for (int u = x - r; u <= x + r; ++u) {
          sum += src.at(std::clamp(u, area.left, area.right - 1),
                        std::clamp(v, area.top, area.bottom - 1));
        }
      }
      out.at(x, y) = static_cast<T>(std::clamp<int64_t>(sum * factor >> 16, 0, highest));
    }
  }
  return out;
}

struct BoxCase {
  const char* name;
  int r;
  Rect area;
  int gain;
};

class BoxFilterTest : public testing::TestWithParam<BoxCase> {
 protected:
  static constexpr int kWidth = 45, kHeight = 1500;  // several bands
};

TEST_P(BoxFilterTest, AveragesInsideTheRectangle) {
  const BoxCase& c = GetParam();
  TestPlane<uint8_t> src(kWidth, kHeight, 3);
  TestPlane<int16_t> wide(kWidth, kHeight, 3);
  src.FillNoise(1, 256);
  Noise noise(2);
  wide.Fill([&](int, int) { return noise.Below(1400) - 300; });
  const TestPlane<uint8_t> blank(kWidth, kHeight);
  const TestPlane<int16_t> wideBlank(kWidth, kHeight);
  const auto expected = Reference(src, blank, c.r, c.area, c.gain, 255);
  const auto wideExpected = Reference(wide, wideBlank, c.r, c.area, c.gain, 1024);
  for (const int workers : {1, 8}) {
    SetWorkerCount(workers);
    auto dst = blank;
    ASSERT_EQ(BoxFilterU8(src.data(), dst.data(), kWidth, kHeight, src.pitch(), dst.pitch(), c.r,
                          &c.area, c.gain),
              QHDR_OK);
    EXPECT_TRUE(SamePixels(expected, dst)) << workers << " workers";
    auto wideDst = wideBlank;
    ASSERT_EQ(BoxFilterU16(wide.data(), wideDst.data(), kWidth, kHeight, wide.pitch(),
                           wideDst.pitch(), c.r, &c.area, 10, c.gain),
              QHDR_OK);
    EXPECT_TRUE(SamePixels(wideExpected, wideDst)) << workers << " workers";
  }
  SetWorkerCount(0);

  const auto inPlace = Reference(src, src, c.r, c.area, c.gain, 255);
  ASSERT_EQ(BoxFilterU8(src.data(), nullptr, kWidth, kHeight, src.pitch(), 0, c.r, &c.area, c.gain),
            QHDR_OK);
  EXPECT_TRUE(SamePixels(inPlace, src)) << "in place";
}

INSTANTIATE_TEST_SUITE_P(, BoxFilterTest,
                         testing::Values(BoxCase{"Copy", 0, {0, 0, 45, 1500}, 1},
                                         BoxCase{"Whole", 3, {0, 0, 45, 1500}, 1},
                                         BoxCase{"Part", 2, {5, 3, 42, 1490}, 2},
                                         BoxCase{"WindowBeyondArea", 8, {7, 9, 12, 13}, 1},
                                         BoxCase{"NoRows", 1, {0, 20, 45, 20}, 1}),
                         [](const auto& test) { return test.param.name; });

TEST(BoxFilter, KeepsTheBiasOfItsFactor) {
  const struct {
    int r, level, expected;
  } cases[] = {{1, 255, 255},  {2, 255, 254}, {12, 255, 255}, {24, 255, 252},
               {64, 255, 255}, {2, 250, 249}, {32, 250, 255}, {64, 250, 253}};
  for (const auto& c : cases) {
    TestImage image(9, 7, QVL_PAF_GRAY);
    image.Fill([&](int, int, int) { return c.level; });
    ASSERT_EQ(BoxFilter(image.get(), nullptr, c.r, nullptr), QHDR_OK);
    EXPECT_EQ(image.bytes(0).at(4, 3), c.expected) << "radius " << c.r << " of " << c.level;
  }
}

TEST(BoxFilter, ReportsMissingMemoryAndWritesNothing) {
  TestImage image(9, 7, QVL_PAF_GRAY), before(9, 7, QVL_PAF_GRAY);
  image.FillNoise(1, 256);
  before.FillNoise(1, 256);
  const int64_t blocks = LiveBlockCount();
  for (int n = 1; n <= 3; ++n) {
    FailAllocation(n);
    EXPECT_EQ(BoxFilter(image.get(), image.get(), 1, nullptr), QHDR_ERR_NO_MEMORY);
  }
  EXPECT_TRUE(SameImages(before, image));
  EXPECT_EQ(LiveBlockCount(), blocks);
}

}  // namespace
