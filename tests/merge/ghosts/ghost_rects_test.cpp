#include "merge/ghosts/ghost_rects.h"

#include "support/test_plane.h"

static bool operator==(const Rect& a, const Rect& b) {
  return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}
static void PrintTo(const Rect& rect, std::ostream* out) {
  *out << '(' << rect.left << ", " << rect.top << ", " << rect.right << ", " << rect.bottom << ')';
}

namespace {

using Rects = std::vector<Rect>;

Rects List(const GhostRectList& list) { return {list.rects, list.rects + list.count}; }

GhostRectList MakeList(const Rects& rects) {
  GhostRectList list = {};
  for (const Rect& rect : rects) list.rects[list.count++] = rect;
  return list;
}

void Paint(TestImage& image, const Rect& rect, int value) {
  for (int y = rect.top; y < rect.bottom; ++y) {
    for (int x = rect.left; x < rect.right; ++x) {
      image.bytes(0).at(x, y) = static_cast<uint8_t>(value);
    }
  }
}

TEST(GhostRectCollector, StaysAtTheWholeImageOnceItIsFull) {
  GhostRectList list = MakeList({{9, 9, 9, 9}});
  GhostRectCollector collector(&list, 100, 80);
  for (int i = 0; i < 15; ++i) collector.Add({i, 0, i + 1, 1});
  EXPECT_EQ(list.count, 15);
  EXPECT_EQ(list.rects[14], (Rect{14, 0, 15, 1}));
  for (int i = 0; i < 3; ++i) {
    collector.Add({50, 50, 60, 60});
    EXPECT_EQ(List(list), Rects({{0, 0, 100, 80}}));
  }
}

TEST(ScaleDiffImg, SortsGhostsByWhatIsBehindThem) {
  TestImage mask(400, 320, QVL_PAF_GRAY), norm(400, 320, QVL_PAF_YUV444P);
  norm.Fill([](int plane, int x, int) { return plane ? 128 : x < 200 ? 255 : 90; });
  Paint(mask, {40, 40, 120, 120}, 255);
  Paint(mask, {240, 200, 320, 280}, 255);
  Paint(mask, {360, 10, 364, 14}, 255);  // too small
  GhostRectList bright = {}, others = {};
  int64_t flag = 0;
  ASSERT_EQ(ScaleDiffImg(mask.get(), norm.get(), &bright, &others, &flag), QHDR_OK);
  EXPECT_EQ(List(bright), Rects({{40, 40, 120, 120}}));
  EXPECT_EQ(List(others), Rects({{240, 200, 320, 280}}));
  EXPECT_EQ(flag, 1);
}

TEST(SplitRectsByMaskCount, MovesRectanglesThatHoldMoreThan128Pixels) {
  TestImage mask(200, 20, QVL_PAF_GRAY);
  Paint(mask, {0, 0, 43, 3}, 1);     // 129
  Paint(mask, {50, 0, 66, 8}, 255);  // 128
  Paint(mask, {100, 0, 120, 20}, 255);
  const Rect many = {0, 0, 50, 10}, few = {50, 0, 100, 20}, all = {100, 0, 150, 20},
             none = {150, 0, 200, 20};
  GhostRectList rects = MakeList({many, few, all, none}), out = MakeList({none});
  SplitRectsByMaskCount(mask.get(), &rects, &out);
  EXPECT_EQ(List(out), Rects({many, all}));
  EXPECT_EQ(List(rects), Rects({few, none}));
}

TEST(GhostRectsFromMask, SortsByOverlap) {
  const Rect region = {5, 5, 11, 11};
  const struct {
    Rects reference;
    bool overlaps;
  } cases[] = {{{{9, 0, 20, 20}}, true},
               {{{10, 0, 20, 20}}, false},  // shares one column only
               {{{0, 10, 20, 20}}, false},
               {{{30, 30, 40, 40}, {0, 0, 50, 50}}, true},
               {{}, false}};
  TestImage mask(60, 60, QVL_PAF_GRAY);
  Paint(mask, region, 255);
  for (const auto& c : cases) {
    GhostRectList separate = {}, overlapping = {};
    ASSERT_EQ(GhostRectsFromMask(mask.get(), &separate, &overlapping, MakeList(c.reference)),
              QHDR_OK);
    EXPECT_EQ(List(overlapping), c.overlaps ? Rects({region}) : Rects());
    EXPECT_EQ(List(separate), c.overlaps ? Rects() : Rects({region}));
  }
}

TEST(GhostRectsFromMask, StartsOverWhenTheListIsFull) {
  TestImage mask(100, 10, QVL_PAF_GRAY);
  for (int i = 0; i < 17; ++i) Paint(mask, {4 * i, 2, 4 * i + 2, 4}, 255);
  GhostRectList separate = {}, overlapping = {};
  ASSERT_EQ(GhostRectsFromMask(mask.get(), &separate, &overlapping, {}), QHDR_OK);
  // Regions come from right to left.
  EXPECT_EQ(List(separate), Rects({{0, 0, 100, 10}, {0, 2, 2, 4}}));
}

TEST(ScaleGhostRects, GrowsToTheGrid) {
  const struct {
    Rect rect;
    int scale;
    bool widen;
    Rect expected;
  } cases[] = {{{10, 10, 20, 20}, 4, true, {0, 0, 96, 96}},
               {{20, 20, 30, 30}, 4, true, {32, 32, 160, 160}},
               {{20, 16, 30, 30}, 4, false, {32, 32, 128, 128}},
               {{15, 15, 990, 740}, 4, false, {0, 0, 3968, 2976}},
               {{100, 100, 1000, 750}, 4, true, {352, 352, 4000, 3000}},
               {{7, 7, 9, 9}, 16, true, {64, 64, 160, 160}},
               {{4, 4, 5, 5}, 32, true, {96, 96, 160, 160}},
               {{4, 4, 5, 5}, 0, true, {0, 0, 0, 0}}};
  for (const auto& c : cases) {
    GhostRectList rects = MakeList({c.rect});
    ScaleGhostRects(&rects, 4000, 3000, c.scale, c.widen);
    EXPECT_EQ(List(rects), Rects({c.expected}));
  }
}

}  // namespace
