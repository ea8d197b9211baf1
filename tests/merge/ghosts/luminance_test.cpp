#include "merge/ghosts/luminance.h"

#include "support/test_plane.h"

namespace {

// How many pixels have one level in the normal and one in the low exposure.
struct Levels {
  int normal, low, pixels;
};

TEST(CalcLumTorrent, FindsWhereTheExposuresCanBeCompared) {
  const struct {
    const char* name;
    std::initializer_list<Levels> levels;
    LumTorrent expected;
  } cases[] = {
      {"shadows and highlights",
       {{3, 3, 64},
        {12, 7, 64},
        {18, 12, 128},
        {250, 255, 60},
        {255, 254, 30},
        {248, 253, 10},
        {240, 253, 28}},
       {20, 12, 248, 253}},
      {"as many bright pixels as clipped ones",
       {{18, 12, 64}, {250, 255, 60}, {255, 254, 4}},
       {20, 12, 248, 12}},
      {"bright shadows", {{3, 8, 64}, {12, 40, 64}}, {12, 16, 248, 40}},
      {"low exposure black", {{30, 8, 64}, {200, 0, 64}}, {1, 2, 248, 8}},
      {"normal exposure clipped", {{248, 100, 128}}, {252, 16, 248, -1}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // What lies outside the rectangle would change every value.
    TestImage normal(72, 9, QVL_PAF_GRAY), low(72, 9, QVL_PAF_GRAY);
    normal.Fill([](int, int, int) { return 255; });
    low.Fill([](int, int, int) { return 90; });
    int pixel = 0;
    for (const Levels& levels : c.levels) {
      for (int i = 0; i < levels.pixels; ++i, ++pixel) {
        normal.bytes(0).at(8 + pixel % 64, pixel / 64) = static_cast<uint8_t>(levels.normal);
        low.bytes(0).at(8 + pixel % 64, pixel / 64) = static_cast<uint8_t>(levels.low);
      }
    }
    const Rect rect = {8, 0, 72, pixel / 64};
    LumTorrent lum = {1, 2, 3, 4};
    ASSERT_EQ(CalcLumTorrent(normal.get(), low.get(), &lum, 8, &rect), QHDR_OK);
    EXPECT_EQ(lum.darkLevel, c.expected.darkLevel);
    EXPECT_EQ(lum.darkMean, c.expected.darkMean);
    EXPECT_EQ(lum.highLevel, c.expected.highLevel);
    EXPECT_EQ(lum.highMatch, c.expected.highMatch);
  }
}

TEST(CalcBinnedDiffMap, LeavesOutWhatClips) {
  const struct {
    int a, b, matched, difference, mask;
  } cases[] = {
      {0, 10, 8, 8, 0},  // the limit grows with brightness, from 8 ...
      {0, 10, 9, 9, 255},
      {255, 0, 216, 39, 0},  // ... to 39
      {255, 0, 215, 40, 255},
      {255, 200, 0, 0, 0},  // in the top bin only what is darker than the bin below counts
      {255, 199, 0, 255, 255},
      {244, 251, 0, 0, 0},  // b clips as often as a reaches this level
      {100, 251, 0, 100, 255},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.a << ", " << c.b << ", " << c.matched);
    TestImage a(30, 20, QVL_PAF_GRAY), b(30, 20, QVL_PAF_GRAY), matched(30, 20, QVL_PAF_GRAY),
        out(30, 20, QVL_PAF_GRAY);
    a.Fill([&](int, int x, int y) { return x + y == 0 ? c.a : y < 10 ? 100 : 244; });
    b.Fill([&](int, int x, int y) { return x + y == 0 ? c.b : y < 10 ? 150 : 200; });
    matched.Fill([&](int, int x, int y) { return x + y == 0 ? c.matched : 100; });
    ASSERT_EQ(
        CalcBinnedDiffMap(a.get(), b.get(), matched.get(), out.get(), BinnedDiff::kDifference),
        QHDR_OK);
    EXPECT_EQ(out.bytes(0).at(0, 0), c.difference);
    EXPECT_EQ(out.bytes(0).at(1, 0), 0);
    ASSERT_EQ(CalcBinnedDiffMap(a.get(), b.get(), matched.get(), out.get(), BinnedDiff::kMask),
              QHDR_OK);
    EXPECT_EQ(out.bytes(0).at(0, 0), c.mask);
    EXPECT_TRUE(out.bytes(0).GuardsIntact());
  }
}

}  // namespace
