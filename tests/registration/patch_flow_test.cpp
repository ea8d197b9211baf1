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
    const auto align = [&](TestImage& first, TestImage& second) {
      OffsetMaps maps(c.width, c.height);
      EXPECT_EQ(
          CalcPatchFlow(first.get(), second.get(), maps.x.data(), maps.y.data(), 16, c.robust, 7),
          QHDR_OK);
      return maps;
    };
    const OffsetMaps maps = align(reference, moved);
    EXPECT_GT(maps.ShareNear(c.dx, c.dy), 0.95);
    EXPECT_EQ(maps.Count(OffsetMaps::kUntouched), 0);
    EXPECT_TRUE(align(moved, moved).AllEqual(0));

    SetWorkerCount(1);
    EXPECT_EQ(align(reference, moved), maps) << "on one thread";
    SetWorkerCount(0);
  }
}

TEST(PatchFlow, MapsBringTheFrameOntoTheReference) {
  constexpr int kWidth = 1280, kHeight = 960;
  TestImage reference(kWidth, kHeight, QVL_PAF_NV12), moved(kWidth, kHeight, QVL_PAF_NV12);
  DrawTexture(&reference, 0, 0);
  DrawTexture(&moved, 6, 4);
  OffsetMaps maps(kWidth, kHeight);
  ASSERT_EQ(CalcPatchFlow(reference.get(), moved.get(), maps.x.data(), maps.y.data(), 16, 1, 7),
            QHDR_OK);
  ASSERT_EQ(WarpByMotionField(moved.get(), nullptr, maps.x.data(), maps.y.data(), 16, nullptr),
            QHDR_OK);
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
  OffsetMaps maps(64, 64);
  const auto align = [&](TestImage& image, int blockSize) {
    return CalcPatchFlow(image.get(), image.get(), maps.x.data(), maps.y.data(), blockSize, 1, 7);
  };
  EXPECT_EQ(align(frame, 8), QHDR_ERR_UNSUPPORTED);
  EXPECT_EQ(align(frame, 32), QHDR_ERR_UNSUPPORTED);
  EXPECT_EQ(align(tiny, 16), QHDR_ERR_UNSUPPORTED);
  EXPECT_TRUE(maps.AllEqual(OffsetMaps::kUntouched));
  EXPECT_EQ(align(frame, 16), QHDR_OK);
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

  static int Align(Frame& reference, Frame& frame, OffsetMaps* maps) {
    return LocalAlignTask(reference.image.get(), frame.image.get(),
                          {reference.mean, reference.histogram}, {frame.mean, frame.histogram},
                          maps->x.data(), maps->y.data());
  }

  Frame normal, dark;
};

TEST_F(LocalAlign, MatchesTheExposuresFirst) {
  OffsetMaps maps(640, 480);
  ASSERT_EQ(Align(normal, dark, &maps), QHDR_OK);
  EXPECT_GT(maps.ShareNear(6, 4), 0.95);
  ASSERT_EQ(Align(dark, normal, &maps), QHDR_OK);
  EXPECT_GT(maps.ShareNear(-6, -4), 0.95);
  ASSERT_EQ(Align(dark, dark, &maps), QHDR_OK);
  EXPECT_TRUE(maps.AllEqual(0));
}

// The maps still hold the motion that the frame was warped by; it must not be
// applied twice.
TEST_F(LocalAlign, LeavesNoMotionWhenMemoryRunsOut) {
  ExpectCleanAllocationFailures(640, 480, 0,
                                [&](OffsetMaps* maps) { return Align(normal, dark, maps); });
}

}  // namespace
