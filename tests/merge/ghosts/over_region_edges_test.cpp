#include "merge/ghosts/over_region.h"
#include "support/test_plane.h"

namespace {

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
