#include "registration/transform.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/test_offsets.h"

namespace {

// The offsets of a picture of 4 x 2 blocks.
struct Offsets {
  explicit Offsets(const GlobalTransform& transform, int blockSize = 16) {
    TestOffsets map(4 * blockSize, 2 * blockSize, blockSize);
    TransformToBlockOffsets(transform, &map);
    x.assign(map.xs().begin(), map.xs().end());
    y.assign(map.ys().begin(), map.ys().end());
  }
  std::vector<int32_t> x, y;
};

TEST(TransformToBlockOffsets, RoundsHalfAwayFromZero) {
  const std::vector<int32_t> none(8, 0);
  const Offsets still{GlobalTransform{}};
  EXPECT_EQ(still.x, none);
  EXPECT_EQ(still.y, none);

  GlobalTransform shift;
  shift.t[0] = 2.5;
  shift.t[1] = -2.5;
  const Offsets moved(shift);
  EXPECT_EQ(moved.x, std::vector<int32_t>(8, 3));
  EXPECT_EQ(moved.y, std::vector<int32_t>(8, -3));
}

TEST(TransformToBlockOffsets, MeasuresAtBlockCentres) {
  GlobalTransform doubled;
  doubled.A[0][0] = 2;
  doubled.A[1][1] = 3;
  const Offsets odd(doubled, 15);
  EXPECT_EQ(odd.x, (std::vector<int32_t>{7, 22, 37, 52, 7, 22, 37, 52}));
  EXPECT_EQ(odd.y, (std::vector<int32_t>{14, 14, 14, 14, 44, 44, 44, 44}));
}

TEST(TransformToBlockOffsets, SurvivesAVanishingPoint) {
  GlobalTransform tilted;
  tilted.p[0] = 1.0 / 8;  // the first centre is infinitely far away
  const Offsets offsets(tilted);
  EXPECT_EQ(offsets.x[0], INT32_MAX);
  EXPECT_EQ(offsets.y[0], INT32_MAX);
}

TEST(ScaleUpTransform, MapsTheSamePointOfTheLargerImage) {
  GlobalTransform small;
  small.A[0][1] = 0.02;
  small.t[0] = 9.25;
  small.t[1] = -5;
  small.p[0] = 1e-5;
  small.p[1] = -2e-5;
  const GlobalTransform large = ScaleUpTransform(small, 4);
  const auto expected = small.Map(300, 200, small.Depth(300, 200));
  const auto actual = large.Map(1200, 800, large.Depth(1200, 800));
  EXPECT_NEAR(actual.x, 4 * expected.x, 1e-9);
  EXPECT_NEAR(actual.y, 4 * expected.y, 1e-9);
}

TEST(Chain, MapsThroughBoth) {
  const GlobalTransform first = {{{1.01, 0.02}, {-0.03, 0.98}}, {12, -7}, {1e-5, -2e-5}};
  const GlobalTransform second = {{{0.97, -0.01}, {0.04, 1.03}}, {-5, 9}, {-3e-5, 1e-5}};
  const auto map = [](const GlobalTransform& by, GlobalTransform::Point point) {
    return by.Map(point.x, point.y, by.Depth(point.x, point.y));
  };
  const GlobalTransform::Point expected = map(second, map(first, {640, 360}));
  const GlobalTransform::Point point = map(Chain(first, second), {640, 360});
  EXPECT_NEAR(point.x, expected.x, 1e-9);
  EXPECT_NEAR(point.y, expected.y, 1e-9);
}

}  // namespace
