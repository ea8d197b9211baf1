#include "registration/patch_flow.h"

#include <gtest/gtest.h>

#include "image/histogram.h"
#include "platform/workers.h"
#include "registration/flow_check.h"
#include "registration/motion_warp.h"

namespace {

TEST(PatchFlow, FindsTheMotionOfATexture) {
  struct {
    int width, height, dx, dy, robust;
  } const cases[] = {
      {1280, 960, 6, 4, 1},  {1280, 960, 6, 4, 0},
      {1001, 903, -9, 5, 1},  // odd halves, and blocks that belong to no patch
      {640, 480, 5, -7, 1},   // too small for seven levels
      {640, 480, 5, -7, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << " x " << c.height << ", robust " << c.robust);
    TestImage reference(c.width, c.height, QVL_PAF_GRAY), moved(c.width, c.height, QVL_PAF_GRAY);
    DrawTexture(&reference, 0, 0);
    DrawTexture(&moved, c.dx, c.dy);
    ResultMap found(c.width, c.height), still(c.width, c.height), onOneThread(c.width, c.height);
    const auto align = [&](TestImage& first, TestImage& second, ResultMap* map) {
      return CalcPatchFlow(first.get(), second.get(), map, c.robust, 7);
    };
    ASSERT_EQ(align(reference, moved, &found), QHDR_OK);
    EXPECT_GT(found.ShareNear(c.dx, c.dy), 0.95);
    EXPECT_EQ(found.Count(ResultMap::kUntouched), 0);
    ASSERT_EQ(align(moved, moved, &still), QHDR_OK);
    EXPECT_TRUE(still.AllEqual(0));

    SetWorkerCount(1);
    EXPECT_EQ(align(reference, moved, &onOneThread), QHDR_OK);
    SetWorkerCount(0);
    EXPECT_TRUE(onOneThread.Equals(found));
  }
}

TEST(PatchFlow, MapsBringTheFrameOntoTheReference) {
  constexpr int kWidth = 1280, kHeight = 960;
  TestImage reference(kWidth, kHeight, QVL_PAF_NV12), moved(kWidth, kHeight, QVL_PAF_NV12);
  DrawTexture(&reference, 0, 0);
  DrawTexture(&moved, 6, 4);
  ResultMap map(kWidth, kHeight);
  ASSERT_EQ(CalcPatchFlow(reference.get(), moved.get(), &map, 1, 7), QHDR_OK);
  ASSERT_EQ(WarpByMotionField(moved.get(), nullptr, map, nullptr), QHDR_OK);
  int64_t error = 0;
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      error += std::abs(reference.bytes(0).at(x, y) - moved.bytes(0).at(x, y));
    }
  }
  EXPECT_LT(static_cast<double>(error) / (kWidth * kHeight), 2);
}

TEST(PatchFlow, RefusesOtherBlocksAndTinyFrames) {
  TestImage frame(64, 64, QVL_PAF_GRAY), tiny(64, 28, QVL_PAF_GRAY);
  const auto refuses = [](TestImage& image, int blockSize) {
    ResultMap map(64, 64, blockSize);
    return CalcPatchFlow(image.get(), image.get(), &map, 1, 7) == QHDR_ERR_UNSUPPORTED &&
           map.AllEqual(ResultMap::kUntouched);
  };
  EXPECT_TRUE(refuses(frame, 8));
  EXPECT_TRUE(refuses(frame, 32));
  EXPECT_TRUE(refuses(tiny, 16));
  EXPECT_FALSE(refuses(frame, 16));
}

class LocalAlign : public testing::Test {
 protected:
  struct Frame {
    TestImage image{640, 480, QVL_PAF_GRAY};
    uint32_t histogram[256];
    int mean = 0;

    void Measure() {
      mean = CalcMeanLuma(image->plane[0], 640, 480, image->pitch[0], histogram, 1);
    }
  };

  LocalAlign() {
    DrawTexture(&normal.image, 0, 0);
    normal.Measure();
    dark.image.Fill([](int, int x, int y) { return TextureAt(x - 6, y - 4) * 2 / 5; });
    dark.Measure();
  }

  static int Align(Frame& reference, Frame& frame, ResultMap* map) {
    return LocalAlignTask(reference.image.get(), frame.image.get(),
                          {reference.mean, reference.histogram}, {frame.mean, frame.histogram},
                          map);
  }

  Frame normal, dark;
};

TEST_F(LocalAlign, MatchesTheExposuresFirst) {
  ResultMap map(640, 480);
  ASSERT_EQ(Align(normal, dark, &map), QHDR_OK);
  EXPECT_GT(map.ShareNear(6, 4), 0.95);
  ASSERT_EQ(Align(dark, normal, &map), QHDR_OK);
  EXPECT_GT(map.ShareNear(-6, -4), 0.95);
  ASSERT_EQ(Align(dark, dark, &map), QHDR_OK);
  EXPECT_TRUE(map.AllEqual(0));
}

// The map still holds the motion that the frame was warped by; it must not be
// applied twice.
TEST_F(LocalAlign, LeavesNoMotionWhenMemoryRunsOut) {
  ExpectCleanAllocationFailures(640, 480, 0,
                                [&](ResultMap* map) { return Align(normal, dark, map); });
}

}  // namespace
