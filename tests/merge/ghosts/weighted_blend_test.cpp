#include "merge/ghosts/weighted_blend.h"

#include "support/test_plane.h"

namespace {

TEST(BlendByWeight, MixesBothPlanes) {
  TestImage a(34, 6, QVL_PAF_NV21), b(34, 6, QVL_PAF_NV21), expected(34, 6, QVL_PAF_NV21),
      weights(34, 6, QVL_PAF_GRAY);
  a.FillNoise(1, 256);
  b.FillNoise(2, 256);
  weights.FillNoise(3, 129);
  expected.Fill([&](int plane, int x, int y) {
    const int from = a.bytes(plane).at(x, y), to = b.bytes(plane).at(x, y);
    const int weight = plane ? weights.bytes(0).at(x & ~1, 2 * y) : weights.bytes(0).at(x, y);
    return ((128 - weight) * from + weight * to + 64) >> 7;
  });
  BlendByWeight(a.get(), b.get(), weights.get());
  EXPECT_TRUE(SameImages(expected, a));
}

TEST(DifferenceWeight, RisesFromNineToTwentyFour) {
  constexpr int kExpected[][2] = {{0, 0}, {8, 0}, {9, 8}, {23, 120}, {24, 128}, {255, 128}};
  for (const auto [difference, weight] : kExpected) EXPECT_EQ(DifferenceWeight(difference), weight);
}

}  // namespace
