#include "merge/fusion/multires_fusion.h"
#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

struct Planes {
  explicit Planes(int width = 37, int height = 29)
      : base(width, height), other(width, height), map(width, height) {}
  int Fuse() {
    return MultiResolutionFusion16(base.data(), other.data(), map.data(), base.width(),
                                   base.height(), base.pitch(), 12);
  }
  TestPlane<int16_t> base, other, map;
};

TEST(MultiResolutionFusion16, TakesHalfOfTheBetterExposedPlane) {
  const struct {
    int base, other, map, expected;
  } cases[] = {
      {1000, 3072, 255, 2027},  // 255/512 of the way to the blend
      {1000, 3072, 0, 1000},
      {3000, 1000, 255, 3000},  // the base is nearer to the ideal
      {3000, 3144, 255, 3000},  // as near
  };
  for (const auto& c : cases) {
    Planes planes;
    planes.base.Fill([&](int, int) { return c.base; });
    planes.other.Fill([&](int, int) { return c.other; });
    planes.map.Fill([&](int, int) { return c.map; });
    ASSERT_EQ(planes.Fuse(), QHDR_OK);
    TestPlane<int16_t> expected(37, 29);
    expected.Fill([&](int, int) { return c.expected; });
    EXPECT_TRUE(SamePixels(expected, planes.base, 1));
  }
}

TEST(MultiResolutionFusion16, TakesPlanesOfAnySize) {
  for (const auto& [width, height] : {std::pair{1, 1}, {2, 9}, {9, 5}, {5, 40}, {40, 1}}) {
    Planes planes(width, height);
    planes.base.Fill([](int, int) { return 1000; });
    planes.other.Fill([](int, int) { return 3072; });
    planes.map.Fill([](int, int) { return 255; });
    ASSERT_EQ(planes.Fuse(), QHDR_OK);
    TestPlane<int16_t> expected(width, height);
    expected.Fill([](int, int) { return 2027; });
    EXPECT_TRUE(SamePixels(expected, planes.base, 1)) << width << " x " << height;
  }
}

TEST(MultiResolutionFusion16, NoMemoryLeavesBaseAndMap) {
  const int64_t blocks = LiveBlockCount();
  Planes planes;
  planes.base.FillNoise(1, 4096);
  planes.other.FillNoise(2, 4096);
  planes.map.FillNoise(3, 257);
  const TestPlane<int16_t> base = planes.base;
  const TestPlane<int16_t> map = planes.map;
  for (int n = 1;; ++n) {
    FailAllocation(n);
    const int code = planes.Fuse();
    if (FailAllocation(0)) break;
    ASSERT_EQ(code, QHDR_ERR_NO_MEMORY) << "allocation " << n;
    ASSERT_TRUE(SamePixels(base, planes.base));
    ASSERT_TRUE(SamePixels(map, planes.map));
  }
  EXPECT_FALSE(SamePixels(base, planes.base));
  EXPECT_EQ(LiveBlockCount(), blocks);
}

}  // namespace
