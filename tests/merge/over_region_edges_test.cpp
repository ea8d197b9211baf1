#include <algorithm>

#include "merge/over_region.h"
#include "support/test_plane.h"

namespace {

TEST(GhostMap, WeakensAMaskWhereTheFramesAgree) {
  // Level of the image, of the other one, mask before and after.
  constexpr int kCases[][4] = {{100, 108, 200, 200}, {100, 109, 200, 124}, {100, 140, 200, 0},
                               {100, 141, 200, 0},   {100, 109, 0, 0},     {254, 190, 200, 200},
                               {248, 218, 200, 56}};
  constexpr int kCount = std::size(kCases);
  TestImage image(kCount, 1, QVL_PAF_GRAY), other(kCount, 1, QVL_PAF_GRAY),
      mask(kCount, 1, QVL_PAF_GRAY), expected(kCount, 1, QVL_PAF_GRAY);
  image.Fill([&](int, int x, int) { return kCases[x][0]; });
  other.Fill([&](int, int x, int) { return kCases[x][1]; });
  mask.Fill([&](int, int x, int) { return kCases[x][2]; });
  expected.Fill([&](int, int x, int) { return kCases[x][3]; });
  uint32_t hist[256];
  std::fill_n(hist, 256, 100);  // equal histograms: levels are compared as they are
  GhostMap(image.get(), other.get(), mask.get(), hist, hist);
  EXPECT_TRUE(SameImages(expected, mask));
}

TEST(OverEdge, RingsLargeBrightAreas) {
  TestImage image(100, 80, QVL_PAF_GRAY), out(100, 80, QVL_PAF_GRAY);
  image.Fill([](int, int x, int y) {
    const bool large = x >= 20 && x < 60 && y >= 20 && y < 60;
    const bool small = x >= 80 && x < 84 && y >= 40 && y < 44;  // w * h / 500 pixels
    return large || small ? 240 : 239;
  });
  ASSERT_EQ(OverEdge(image.get(), out.get()), QHDR_OK);
  for (const auto& [x, expected] : {std::pair{17, 0},
                                    {18, 255},
                                    {21, 255},
                                    {22, 0},
                                    {40, 0},
                                    {57, 0},
                                    {58, 255},
                                    {61, 255},
                                    {62, 0},
                                    {82, 0}}) {
    EXPECT_EQ(out.bytes(0).at(x, 42), expected) << x;
  }
}

TEST(ZigzagMask, MarksEdgesWithTheBrightestLumaAround) {
  TestImage frame(256, 192, QVL_PAF_NV12), small(64, 48, QVL_PAF_YUV444P),
      out(256, 192, QVL_PAF_GRAY), scratch(256, 192, QVL_PAF_NV12);
  frame.Fill([](int plane, int x, int y) {
    return !plane && x >= 64 && x < 192 && y >= 64 && y < 160 ? 250 : 100;
  });
  ASSERT_EQ(ZigzagMask(frame.get(), small.get(), 2, out.get(), scratch.get()), QHDR_OK);
  EXPECT_EQ(out.bytes(0).at(68, 112), 250);
  EXPECT_EQ(out.bytes(0).at(63, 112), 250);
  EXPECT_EQ(out.bytes(0).at(60, 112), 100);
  EXPECT_EQ(out.bytes(0).at(128, 112), 0);
  EXPECT_EQ(out.bytes(0).at(20, 112), 0);
}

}  // namespace
