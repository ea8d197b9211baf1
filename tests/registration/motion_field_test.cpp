#include "registration/motion_field.h"

#include <gtest/gtest.h>

#include "registration/flow_check.h"

namespace {

TEST(MotionField, FindsTheMotionInsideARectangle) {
  constexpr int kWidth = 500, kHeight = 330;
  TestImage reference(kWidth, kHeight, QVL_PAF_GRAY), moved(kWidth, kHeight, QVL_PAF_GRAY);
  DrawTexture(&reference, 0, 0);
  DrawTexture(&moved, 5, -3);
  struct {
    const char* name;
    Rect rect;
    int finestLevel;
  } const cases[] = {
      {"whole frame", {0, 0, kWidth, kHeight}, 1},  {"odd place and size", {101, 53, 382, 200}, 1},
      {"32 to 63 pixels", {200, 100, 290, 163}, 1}, {"every sample", {100, 50, 240, 160}, 0},
      {"quarter size", {60, 20, 440, 310}, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const int blockSize = 8 << c.finestLevel;
    ResultMap map(Width(c.rect), Height(c.rect), blockSize);
    ASSERT_EQ(CalcMotionField(reference.get(), moved.get(), &map, &c.rect, 0, c.finestLevel, 16),
              QHDR_OK);
    EXPECT_GT(map.ShareNear(5, -3), 0.95);
    EXPECT_EQ(map.Count(ResultMap::kUntouched), 0);
  }
}

// Outside the frames their edges count, so a uniform frame never shows motion.
TEST(MotionField, ReadsRectanglesThatLeaveTheFrame) {
  TestImage frame(100, 70, QVL_PAF_GRAY);
  frame.Fill([](int, int, int) { return 90; });
  for (const Rect& rect : {Rect{-40, -30, 60, 50}, {60, 40, 180, 120}, {300, -200, 380, -90}}) {
    ResultMap map(Width(rect), Height(rect));
    EXPECT_EQ(CalcMotionField(frame.get(), frame.get(), &map, &rect, 0, 1, 16), QHDR_OK);
    EXPECT_TRUE(map.AllEqual(0));
  }
}

TEST(MotionField, FailsWithTheMapsUntouched) {
  TestImage frame(160, 140, QVL_PAF_GRAY);
  DrawTexture(&frame, 0, 0);
  const auto align = [&](ResultMap* map, const Rect* rect) {
    return CalcMotionField(frame.get(), frame.get(), map, rect, 0, 1, 16);
  };
  const Rect empty = {20, 20, 20, 90};
  ResultMap map(160, 140);
  ResultMap coarse(160, 140, 32);
  EXPECT_EQ(align(&coarse, nullptr), QHDR_ERR_UNSUPPORTED);
  EXPECT_TRUE(coarse.AllEqual(ResultMap::kUntouched));
  EXPECT_EQ(align(&map, &empty), QHDR_ERR_INVALID_PARAM);
  EXPECT_TRUE(map.AllEqual(ResultMap::kUntouched));

  ExpectCleanAllocationFailures(160, 140, ResultMap::kUntouched,
                                [&](ResultMap* map) { return align(map, nullptr); });
}

}  // namespace
