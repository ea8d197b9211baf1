// The steps of a dense alignment, on grids and patches small enough to follow.
#include <gtest/gtest.h>

#include <initializer_list>

#include "registration/patch_flow_grid.h"
#include "registration/patch_flow_pyramid.h"
#include "registration/patch_flow_regularise.h"
#include "registration/patch_flow_search.h"
#include "support/test_plane.h"

namespace {

TEST(PatchFlowSteps, HalvingCountsTheLastOddRowAndColumnTwice) {
  const uint8_t source[] = {10, 20, 30,  //
                            40, 52, 61,  //
                            70, 81, 99};
  uint8_t half[4];
  PyrDownHalf({source, 3, 3, 3}, half, 2, 2, 2);
  EXPECT_EQ(half[0], (10 + 20 + 40 + 52 + 2) / 4);
  EXPECT_EQ(half[1], (30 + 61 + 1) / 2);
  EXPECT_EQ(half[2], (70 + 81 + 1) / 2);
  EXPECT_EQ(half[3], 99);
}

TEST(PatchFlowSteps, HalvingTakesSamplesThroughATable) {
  uint8_t lut[256];
  for (int i = 0; i < 256; ++i) lut[i] = static_cast<uint8_t>(37 * i);
  for (const int width : {3, 1024, 1025, 2050}) {
    TestPlane<uint8_t> source(width, 3), mapped(width, 3);
    source.FillNoise(1, 256);
    mapped.Fill([&](int x, int y) { return lut[source.at(x, y)]; });
    TestPlane<uint8_t> expected((width + 1) / 2, 2), half((width + 1) / 2, 2);
    PyrDownHalf({mapped.data(), width, 3, mapped.pitch()}, expected.data(), expected.width(), 2,
                expected.pitch());
    PyrDownHalf({source.data(), width, 3, source.pitch()}, half.data(), half.width(), 2,
                half.pitch(), lut);
    EXPECT_TRUE(SamePixels(expected, half)) << width;
  }
}

TEST(PatchFlowSteps, PatchesAreShiftedTowardsTheMeanOfTheReference) {
  struct {
    const char* name;
    int first, second;  // levels of the two halves
    int target, limit;
    int newFirst, newSecond;
  } const cases[] = {
      {"one shift", 90, 90, 6400, 30, 100, 100},
      {"too far", 50, 50, 6400, 30, 50, 50},
      {"samples stop at 255", 250, 10, 8960, 42, 255, 24},
      {"samples stop at 0", 5, 205, 5120, 60, 0, 163},
  };
  for (const auto& c : cases) {
    Patch patch;
    for (int i = 0; i < kPatchSamples; ++i) patch.samples[i] = i < 32 ? c.first : c.second;
    MatchPatchMean(c.limit, c.target, &patch);
    EXPECT_EQ(patch.samples[0], c.newFirst) << c.name;
    EXPECT_EQ(patch.samples[63], c.newSecond) << c.name;
  }
}

class FlowSteps : public testing::Test {
 protected:
  void Fill(int width, int height, std::initializer_list<Flow> flows) {
    ASSERT_EQ(grid.Create(width, height), QHDR_OK);
    auto flow = flows.begin();
    for (int i = 0; i < width * height; ++i) grid.Set(i % width, i / width, *flow++);
  }
  FlowGrid grid;
};

TEST_F(FlowSteps, SmoothingStopsAtStepsOfTheGuide) {
  const uint8_t even[] = {10, 10, 10}, stepped[] = {10, 10, 50};
  Fill(3, 1, {{0, 0}, {0, 0}, {3, -3}});
  SmoothFlowByGuide(stepped, &grid);
  EXPECT_EQ(grid.at(1, 0), (Flow{0, 0}));
  EXPECT_EQ(grid.at(2, 0), (Flow{3, -3}));
  SmoothFlowByGuide(even, &grid);
  EXPECT_FLOAT_EQ(grid.at(0, 0).x, 4.0f / 9);
  EXPECT_FLOAT_EQ(grid.at(1, 0).y, -2.0f / 3);
  EXPECT_FLOAT_EQ(grid.at(2, 0).x, 1);
}

TEST_F(FlowSteps, SmoothingBySimilarityKeepsDifferentFlowsApart) {
  Fill(1, 4, {{1, 0}, {1, 0.25f}, {1, 0.75f}, {1.5f, 0.75f}});
  SmoothFlowBySimilarity(&grid, 0.5f);
  // The first two mix with weight 1.5 downwards, then again upwards.
  EXPECT_FLOAT_EQ(grid.at(0, 1).y, 0.1f);
  EXPECT_GT(grid.at(0, 0).y, 0);
  EXPECT_EQ(grid.at(0, 2), (Flow{1, 0.75f}));
  EXPECT_EQ(grid.at(0, 3), (Flow{1.5f, 0.75f}));
}

TEST_F(FlowSteps, UpsamplingRepeatsTheLastWholeBlock) {
  FlowGrid fine;
  Fill(2, 1, {{1.5f, -2}, {7, 7}});
  ASSERT_EQ(fine.Create(3, 3), QHDR_OK);
  UpsampleFlow2x(grid, &fine);
  for (int i = 0; i < 9; ++i) EXPECT_EQ(fine.at(i % 3, i / 3), (Flow{3, -4}));
  ASSERT_EQ(fine.Create(1, 1), QHDR_OK);
  UpsampleFlow2x(grid, &fine);
  EXPECT_EQ(fine.at(0, 0), (Flow{3, -4}));
}

// Whatever motion was found in areas without texture is chance.
TEST(PatchFlowSteps, ClippedAndFlatAreasStandStill) {
  constexpr int kCells = 24;
  FlowLevel level;
  ASSERT_EQ(level.ref.Create(8 * kCells, 8 * kCells), QHDR_OK);
  ASSERT_EQ(level.cur.Create(8 * kCells, 8 * kCells), QHDR_OK);
  ASSERT_EQ(level.flow.Create(kCells, kCells), QHDR_OK);
  level.origin = level.cur.at(0, 0);
  for (int y = 0; y < 8 * kCells; ++y) {
    for (int x = 0; x < 8 * kCells; ++x) {
      const int texture = (x / 3 * 7 + y / 3 * 5) % 40;
      *level.ref.at(x, y) = x < 64 ? 255 : x < 128 ? 100 : 100 + texture;
      *level.cur.at(x, y) = 100 + texture;
    }
  }
  level.ref.RepeatEdges();
  level.cur.RepeatEdges();
  for (int i = 0; i < kCells * kCells; ++i) level.flow.Set(i % kCells, i / kCells, {2, 1});
  ASSERT_EQ(FinishFinestFlow(&level), QHDR_OK);
  EXPECT_EQ(level.flow.at(3, 12), (Flow{0, 0}));
  EXPECT_EQ(level.flow.at(11, 12), (Flow{0, 0}));
  EXPECT_EQ(level.flow.at(20, 12), (Flow{2, 1}));
}

}  // namespace
