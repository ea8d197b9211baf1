#include "merge/fusion/color_enhance.h"

#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

// Grey but for a patch of one colour in the middle.
void FillPatch(TestImage* frame, int luma, int u, int v) {
  frame->Fill([&](int plane, int x, int y) {
    const bool patch =
        x >= 200 && x < 400 && (plane == 0 ? y : 2 * y) >= 100 && (plane == 0 ? y : 2 * y) < 300;
    if (plane == 0) return patch ? luma : 400;
    return !patch ? 512 : x % 2 == 0 ? u : v;
  });
}

TEST(EnhanceBlueSky, BringsBrightColoursBackIntoRange) {
  const struct {
    const char* name;
    int luma, u, v, ref, expected;
  } cases[] = {
      // Blue is 900 + 1.772 * 150 = 1165; 1023 / 1165 of the luma keeps it at the top.
      {"blue sky", 900, 662, 470, 500, 790},
      {"in range", 700, 662, 470, 500, 700},
      {"red", 900, 500, 662, 500, 900},
      // Half of the way that blue needs (131), half of that to the darker frame (41).
      {"bright in the darker frame", 1000, 612, 500, 959, 914},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    TestImage frame(640, 480, QVL_PAF_P010_LSB);
    TestImage before(640, 480, QVL_PAF_P010_LSB);
    TestImage ref(640, 480, QVL_PAF_P010_LSB);
    FillPatch(&frame, c.luma, c.u, c.v);
    FillPatch(&before, c.luma, c.u, c.v);
    ref.Fill([&](int, int, int) { return c.ref; });
    ASSERT_EQ(EnhanceBlueSky(frame.get(), ref.get(), 10), QHDR_OK);
    EXPECT_NEAR(Row<uint16_t>(*frame, 0, 200)[300], c.expected, 2);
    EXPECT_NEAR(Row<uint16_t>(*frame, 0, 50)[50], 400, 1);
    EXPECT_TRUE(SamePixels(before.bytes(1), frame.bytes(1)));
  }
}

TEST(EnhanceBlueSky, NoMemoryLeavesTheFrame) {
  const int64_t blocks = LiveBlockCount();
  TestImage frame(64, 48, QVL_PAF_P010_LSB);
  TestImage before(64, 48, QVL_PAF_P010_LSB);
  for (TestImage* image : {&frame, &before}) {
    image->Fill([](int plane, int x, int) { return plane == 0 ? 900 : x % 2 == 0 ? 662 : 470; });
  }
  for (int n = 1;; ++n) {
    FailAllocation(n);
    const int code = EnhanceBlueSky(frame.get(), before.get(), 10);
    if (FailAllocation(0)) break;
    ASSERT_EQ(code, QHDR_ERR_NO_MEMORY) << "allocation " << n;
    ASSERT_TRUE(SameImages(before, frame));
  }
  EXPECT_FALSE(SameImages(before, frame));
  EXPECT_EQ(LiveBlockCount(), blocks);
}

TEST(CalcHighlightDelta, SceneTypeChoosesTheColours) {
  const struct {
    const char* name;
    int u, v, ref, sceneType, expected;
  } cases[] = {
      // Blue is 296: 220 / 255 of the luma are kept, 32 of 225 taken off.
      {"blue", 168, 120, 100, 0, 32},
      {"blue, bright in the darker frame", 168, 120, 240, 0, 14},
      {"blue is no matter of scene type 1", 168, 120, 100, 1, 1},
      {"red", 120, 168, 100, 1, 22},
      {"red is one of scene type 1 only", 120, 168, 100, 2, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    TestImage quarter(64, 48, QVL_PAF_YUV444P), ref(64, 48, QVL_PAF_GRAY),
        delta(64, 48, QVL_PAF_GRAY);
    quarter.Fill([&](int plane, int, int) { return plane == 0 ? 225 : plane == 1 ? c.u : c.v; });
    ref.Fill([&](int, int, int) { return c.ref; });
    bool needed = false;
    ASSERT_EQ(CalcHighlightDelta(quarter.get(), ref.get(), c.sceneType, delta.get(), &needed),
              QHDR_OK);
    EXPECT_TRUE(needed);
    EXPECT_EQ(delta->plane[0][0], c.expected);
  }
}

TEST(CalcHighlightDelta, AFewPixelsDontCount) {
  TestImage quarter(64, 48, QVL_PAF_YUV444P), ref(64, 48, QVL_PAF_GRAY),
      delta(64, 48, QVL_PAF_GRAY);
  for (const int bright : {3, 4}) {
    quarter.Fill([&](int plane, int x, int y) {
      return plane == 0 ? 225 : plane == 1 && y == 0 && x < bright ? 168 : 128;
    });
    bool needed = false;
    ASSERT_EQ(CalcHighlightDelta(quarter.get(), ref.get(), 0, delta.get(), &needed), QHDR_OK);
    EXPECT_EQ(needed, bright == 4);
  }
}

TEST(CalcChannelWhitePoints, IgnoresFewOutliers) {
  // 1/4096 of the samples are two.
  constexpr int kWidth = 128;
  constexpr int kHeight = 64;
  std::vector<int16_t> two(kWidth * kHeight, 200), three(two), flat(two);
  for (int i = 0; i < 3; ++i) three[i] = 400;
  for (int i = 0; i < 2; ++i) two[i] = 400;
  int max[] = {400, 400, 200};
  ASSERT_EQ(CalcChannelWhitePoints(two.data(), three.data(), flat.data(), kWidth, kHeight, &max[0],
                                   &max[1], &max[2]),
            QHDR_OK);
  EXPECT_EQ(max[0], 200);
  EXPECT_EQ(max[1], 400);
  EXPECT_EQ(max[2], 200);
}

}  // namespace
