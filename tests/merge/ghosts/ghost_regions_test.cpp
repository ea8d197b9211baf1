#include "merge/ghosts/ghost_regions.h"

#include "support/test_plane.h"

namespace {

constexpr int kWidth = 1000, kHeight = 750;

// One ghost on columns and rows 100 to 299, clipped in the normal frame.
class GhostRegions : public testing::Test {
 protected:
  static bool Inside(int x, int y) { return x >= 100 && x < 300 && y >= 100 && y < 300; }

  GhostRegions() {
    diffMap_.Fill([](int, int x, int y) { return Inside(x, y) ? 255 : 0; });
    norm_.Fill([](int plane, int x, int y) { return plane ? 128 : Inside(x, y) ? 255 : 120; });
    SetLow(180, 60);
    portrait_.Fill([](int, int, int) { return 255; });
    lowWeight_.Fill([](int, int, int) { return 128; });
  }
  void SetLow(int inside, int outside) {
    low_.Fill([=](int plane, int x, int y) {
      return plane ? 128 : Inside(x, y) ? inside : outside;
    });
  }
  void Run(uint32_t scene = 0) {
    ASSERT_EQ(
        SGR_BuildGhostMaps({norm_.get(), low_.get(), {4, 9, 248, 200}, int(scene)}, diffMap_.get(),
                           faces_.get(), portrait_.get(), lowWeight_.get(), &ghosts_),
        QHDR_OK);
  }
  static void ExpectGhost(const GhostRectList& list) {
    ASSERT_EQ(list.count, 1);
    EXPECT_EQ(list.rects[0].left, 96);
    EXPECT_EQ(list.rects[0].top, 96);
    EXPECT_EQ(list.rects[0].right, 304);
    EXPECT_EQ(list.rects[0].bottom, 304);
  }

  TestImage diffMap_{kWidth, kHeight, QVL_PAF_GRAY}, norm_{kWidth, kHeight, QVL_PAF_YUV444P},
      low_{kWidth, kHeight, QVL_PAF_YUV444P}, faces_{kWidth, kHeight, QVL_PAF_GRAY},
      portrait_{kWidth, kHeight, QVL_PAF_GRAY}, lowWeight_{kWidth, kHeight, QVL_PAF_GRAY};
  PairGhosts ghosts_;
};

TEST_F(GhostRegions, LowFrameRepairsAHighlight) {
  Run();
  ExpectGhost(ghosts_.bright);
  EXPECT_EQ(ghosts_.others.count, 0);
  EXPECT_EQ(portrait_.bytes(0).at(200, 200), 1);
  EXPECT_EQ(portrait_.bytes(0).at(400, 200), 255);
  EXPECT_EQ(lowWeight_.bytes(0).at(200, 200), 128);
}

TEST_F(GhostRegions, DarkLowFrameIsLeftOut) {
  SetLow(60, 60);
  Run();
  EXPECT_EQ(ghosts_.bright.count, 0);
  ExpectGhost(ghosts_.others);
  EXPECT_EQ(lowWeight_.bytes(0).at(200, 200), 0);
  EXPECT_EQ(lowWeight_.bytes(0).at(50, 50), 128);
  EXPECT_EQ(portrait_.bytes(0).at(200, 200), 255);
  // Level 64 is light enough to stay.
  lowWeight_.Fill([](int, int, int) { return 128; });
  SetLow(64, 64);
  Run();
  EXPECT_EQ(lowWeight_.bytes(0).at(200, 200), 128);
}

TEST_F(GhostRegions, LeavesTheWeightsOfFacesAndBlackHoles) {
  const auto cover = [&](int pixels) {
    faces_.Fill([=](int, int x, int y) {
      return Inside(x, y) && y >= 200 && (y - 200) * 100 + x - 150 < pixels && x >= 150 && x < 250;
    });
  };
  cover(384);
  Run();
  ExpectGhost(ghosts_.bright);
  cover(385);
  Run();
  EXPECT_EQ(ghosts_.bright.count, 0);
  ExpectGhost(ghosts_.others);

  cover(0);
  SetLow(5, 60);
  Run();
  ExpectGhost(ghosts_.others);
  EXPECT_EQ(lowWeight_.bytes(0).at(200, 200), 128);
}

TEST_F(GhostRegions, ColourCountsByScene) {
  // Bright and colourful: a highlight in scene 1 only.
  norm_.Fill([](int plane, int x, int y) {
    return plane ? 128 + 20 * plane : Inside(x, y) ? 215 : 120;
  });
  Run();
  EXPECT_EQ(ghosts_.bright.count, 0);
  ExpectGhost(ghosts_.others);
  Run(1);
  ExpectGhost(ghosts_.bright);
}

TEST_F(GhostRegions, NothingToDoWithoutDifferences) {
  diffMap_.Fill([](int, int, int) { return 254; });
  Run();
  EXPECT_EQ(ghosts_.bright.count + ghosts_.others.count, 0);
  EXPECT_EQ(portrait_.bytes(0).at(200, 200), 255);
  EXPECT_EQ(lowWeight_.bytes(0).at(200, 200), 128);
}

}  // namespace
