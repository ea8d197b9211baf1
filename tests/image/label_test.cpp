/*
 * Tests connected-component labelling and the mask clean-up functions. Masks are drawn as text,
 * where the expected result can be read directly, and random masks are compared with a simple
 * flood fill. The clean-up cases share one table, which is run once normally and once with each
 * allocation failing in turn. In the second run the mask must stay as drawn until a case has all
 * the memory it needs.
 */
#include "image/label.h"

#include <algorithm>
#include <functional>
#include <string>

#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

using Picture = std::vector<std::string>;

// '#' is foreground.
TestPlane<uint8_t> Draw(const Picture& picture) {
  // The first row sets the width, so a picture needs at least one row and all its rows must be
  // equally long.
  TestPlane<uint8_t> mask(static_cast<int>(picture[0].size()), static_cast<int>(picture.size()));
  mask.Fill([&](int x, int y) { return picture[y][x] == '#' ? 255 : 0; });
  return mask;
}

struct Labelled {
  std::vector<LabelRegion> regions;
  std::vector<uint32_t> labels;
};

Labelled Label(TestPlane<uint8_t>& mask, int connectivity, int maxRegions) {
  LabelContext context;
  EXPECT_EQ(InitLabeler(&context, 0, 0, mask.width(), mask.height(), mask.pitch(), 0, maxRegions),
            QHDR_OK);
  LabelComponents(&context, mask.data(), connectivity, 255, true);
  // The results are copied because the arrays belong to the context, which is freed next. Labels
  // are stored row after row without padding, whatever the mask's pitch.
  Labelled result = {{context.regions, context.regions + context.regionCount},
                     {context.labels, context.labels + mask.width() * mask.height()}};
  FreeLabeler(&context);
  return result;
}

// In the expected labels a digit is the region's number and a dot is background, so a case can
// show at most nine regions.
struct Labelling {
  const char* name;
  Picture mask;
  int connectivity;
  int maxRegions;
  Picture labels;
};

// Numbers run from right to left within a row, as the second case with several arms shows too: the
// lone pixel on the right is 1. Arms that meet further down end with one common number. In
// OutOfLabels a limit of 4 yields three regions, and the remaining foreground gets label 0.
const Labelling kLabellings[] = {
    {"CornersJoin", {"#..", ".#."}, 8, 16, {"1..", ".1."}},
    {"CornersDoNotJoin", {"#..", ".#."}, 4, 16, {"1..", ".2."}},
    {"RightToLeftInARow", {"#.#.#", "....."}, 8, 16, {"3.2.1", "....."}},
    {"ArmsJoinBelow", {"#..#.#", "####.."}, 4, 16, {"2..2.1", "2222.."}},
    {"ThreeArms", {"#.#.#", "#.###", "###.."}, 8, 16, {"1.1.1", "1.111", "111.."}},
    {"Blank", {"...", "..."}, 8, 16, {"...", "..."}},
    {"OutOfLabels",
     {"#", ".", "#", ".", "#", ".", "#", "#"},
     8,
     4,
     {"1", ".", "2", ".", "3", ".", ".", "."}},
};

TEST(LabelComponents, NumbersRegions) {
  for (const Labelling& test : kLabellings) {
    SCOPED_TRACE(test.name);
    TestPlane<uint8_t> mask = Draw(test.mask);
    const Labelled actual = Label(mask, test.connectivity, test.maxRegions);
    std::string expected, labels;
    for (const std::string& row : test.labels) expected += row;
    for (uint32_t label : actual.labels) labels += label ? static_cast<char>('0' + label) : '.';
    EXPECT_EQ(labels, expected);
  }
}

// Every pixel spreads the smallest index of its region until nothing changes.
std::vector<int> FloodedRegions(const TestPlane<uint8_t>& mask) {
  const int width = mask.width(), height = mask.height();
  std::vector<int> region(width * height);
  for (int i = 0; i < width * height; ++i) region[i] = mask.at(i % width, i / width) ? i : -1;
  for (bool changed = true; changed;) {
    changed = false;
    for (int i = 0; i < width * height; ++i) {
      for (int dy = -1; dy <= 1 && region[i] >= 0; ++dy) {
        for (int dx = -1; dx <= 1; ++dx) {
          const int x = i % width + dx, y = i / width + dy;
          if (x < 0 || x >= width || y < 0 || y >= height) continue;
          const int other = region[y * width + x];
          // Indices only ever decrease, so the loop ends, with each region holding the index of
          // its first pixel in row order. Looking at all eight neighbours matches the connectivity
          // of 8 used below.
          if (other >= 0 && other < region[i]) region[i] = other, changed = true;
        }
      }
    }
  }
  return region;
}

TEST(LabelComponents, AgreesWithFloodFill) {
  for (int seed = 0; seed < 20; ++seed) {
    TestPlane<uint8_t> mask(37, 23);
    Noise noise(seed);
    // Foreground density grows with the seed, from 4 in 20 to 13 in 20, which covers scattered
    // specks as well as large merged regions.
    mask.Fill([&](int, int) { return noise.Below(20) < 4 + seed / 2 ? 255 : 0; });
    const std::vector<int> flooded = FloodedRegions(mask);
    // At most 19 * 12 = 228 separate regions fit into 37 x 23 pixels, so a limit of 400 leaves
    // room.
    const Labelled actual = Label(mask, 8, 400);
    std::vector<LabelRegion> measured(actual.regions.size());
    for (size_t i = 0; i < measured.size(); ++i) {
      // Left and top start at the largest value and right and bottom at 0, so the first pixel sets
      // all four. The right and bottom edges are inclusive.
      measured[i] = {0, static_cast<uint32_t>(i), UINT32_MAX, UINT32_MAX, 0, 0};
    }
    std::vector<int> regionOf(flooded.size(), 0);  // by the smallest index
    for (size_t i = 0; i < flooded.size(); ++i) {
      const uint32_t label = actual.labels[i];
      ASSERT_EQ(label != 0, flooded[i] >= 0);
      if (!label) continue;
      // The first pixel of a flooded region fixes its label, and all later ones must carry the
      // same.
      int& known = regionOf[flooded[i]];
      if (!known) known = static_cast<int>(label);
      ASSERT_EQ(known, static_cast<int>(label));
      LabelRegion& region = measured[label - 1];
      const uint32_t x = i % 37, y = i / 37;
      region = {region.area + 1,           region.index,
                std::min(region.left, x),  std::min(region.top, y),
                std::max(region.right, x), std::max(region.bottom, y)};
    }
    // Two flooded regions sharing a label would pass the loop above; comparing the number of
    // regions and then their measurements exposes that.
    const size_t roots = std::count_if(regionOf.begin(), regionOf.end(), [](int l) { return l; });
    ASSERT_EQ(roots, actual.regions.size());
    for (size_t i = 0; i < measured.size(); ++i) {
      EXPECT_EQ(std::memcmp(&measured[i], &actual.regions[i], sizeof(LabelRegion)), 0) << i;
    }
  }
}

struct Cleaning {
  const char* name;
  Picture before;
  // Receives the same pixels twice, as a plane and as an image, because some of the functions take
  // raw pointers and others an Image.
  std::function<int(TestPlane<uint8_t>&, Image*)> clean;
  Picture after;
};

const Cleaning kCleanings[] = {
    {"EraseSmallBlobs",
     {"#########.....", "..............", ".....###......", ".....###......", ".....###......",
      "..............", "..........#..."},
     [](auto& mask, Image*) {
       return EraseSmallBlobs(mask.data(), mask.width(), mask.height(), mask.pitch(), 1);
     },
     {"......#.......", "..............", ".....###......", ".....###......", ".....###......",
      "..............", ".............."}},
    {"FillMaskGaps",
     {"##..##....", "##..##....", "..........", "..........", ".........#"},
     [](auto& mask, Image*) {
       return FillMaskGaps(mask.data(), mask.width(), mask.height(), mask.pitch(), 1);
     },
     {"######....", "##..##....", "..........", "..........", ".........#"}},
    {"RemoveSmallBlobsBuf",
     {"##..#..###", ".#..#....."},
     [](auto& mask, Image*) {
       // The middle blob has 2 pixels and goes, the outer ones have 3 and stay: the limit itself
       // still counts as small.
       return RemoveSmallBlobsBuf(mask.data(), mask.width(), mask.height(), mask.pitch(), 2);
     },
     {"##.....###", ".#........"}},
    {"KeepBlobsOverlapping",
     {"##..##..##", "##..##..##"},
     [](auto& mask, Image* image) {
       TestImage ref(mask.width(), mask.height(), QVL_PAF_GRAY, 30);
       // The reference covers all four pixels of the left blob, one of the middle blob and none of
       // the right. An overlap of 1 does not exceed the limit of 1, so just the left blob remains.
       ref.Fill([](int, int x, int y) { return x < 4 || (x == 5 && y == 1) ? 7 : 0; });
       return KeepBlobsOverlapping(image, ref.get(), 1);
     },
     {"##........", "##........"}},
    {"FillSmallHoles",
     {"############", "############", "##....######", "##....##...#", "##....######",
      "##....######", "############"},
     [](auto&, Image* image) { return FillSmallHoles(image, 1, 4); },
     {"############", "############", "############", "############", "############",
      "############", "############"}},
    {"FillSmallHolesKeepsLargeOnes",
     {"########", "##....##", "##....##", "##....##", "##....##", "########"},
     [](auto&, Image* image) { return FillSmallHoles(image, 1, 3); },
     {"########", "###..###", "##....##", "##....##", "###..###", "########"}},
};

TEST(MaskCleanUp, ChangesWhatItShould) {
  for (const Cleaning& test : kCleanings) {
    SCOPED_TRACE(test.name);
    TestPlane<uint8_t> mask = Draw(test.before);
    // The image borrows the mask's memory, so whichever argument a case uses, the result appears
    // in mask.
    Image image = {QVL_PAF_GRAY, mask.width(), mask.height(), {mask.data()}, {mask.pitch()}};
    EXPECT_EQ(test.clean(mask, &image), QHDR_OK);
    EXPECT_TRUE(SamePixels(Draw(test.after), mask));
  }
}

TEST(MaskCleanUp, LeavesTheMaskAloneWithoutMemory) {
  const int64_t blocks = LiveBlockCount();
  for (const Cleaning& test : kCleanings) {
    SCOPED_TRACE(test.name);
    // Moves the failure one allocation further each time, so the number each function needs does
    // not have to be known here. The mask is redrawn for every attempt.
    for (int failing = 1;; ++failing) {
      TestPlane<uint8_t> mask = Draw(test.before);
      Image image = {QVL_PAF_GRAY, mask.width(), mask.height(), {mask.data()}, {mask.pitch()}};
      FailAllocation(failing);
      const int code = test.clean(mask, &image);
      if (FailAllocation(0)) break;  // it needs no more allocations than that
      EXPECT_EQ(code, QHDR_ERR_NO_MEMORY);
      EXPECT_TRUE(SamePixels(Draw(test.before), mask));
    }
  }
  EXPECT_EQ(LiveBlockCount(), blocks);
}

// Specks on even rows and columns do not touch even diagonally, which gives 33 * 32 = 1056 regions
// of one pixel. All have to be counted and removed, so running out of labels would leave some
// behind.
TEST(RemoveSmallBlobs, RemovesAsManySpecksAsAMaskHolds) {
  TestImage mask(65, 63, QVL_PAF_GRAY), blank(65, 63, QVL_PAF_GRAY);
  mask.Fill([](int, int x, int y) { return x % 2 == 0 && y % 2 == 0 ? 255 : 0; });
  EXPECT_EQ(RemoveSmallBlobs(mask.get(), 1), QHDR_OK);
  EXPECT_TRUE(SameImages(blank, mask));
}

}  // namespace
