/*
 * Tests histogram counting, the lookup tables derived from histograms, and the functions that
 * apply such tables to images. Counting tests compare whole histograms, often starting from dirty
 * bins to show that these are cleared. Table tests use histograms with a few filled levels, so
 * that the mapping can be worked out by hand. The last test makes allocations fail and expects
 * outputs and the number of live blocks to stay the same.
 */
#include "image/histogram.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>
#include <vector>

#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

using Hist = std::array<uint32_t, 256>;

// Levels not listed stay 0; a level listed twice would keep its last count.
Hist MakeHist(std::initializer_list<std::pair<int, uint32_t>> bins) {
  Hist hist = {};
  for (const auto& [level, count] : bins) hist[level] = count;
  return hist;
}

// Step 2 visits rows and columns 0, 2 and 4, nine pixels with distinct values. All others hold
// 200, so a wrong step would fill that bin, and the initial 77 would survive in bins that were not
// cleared.
TEST(CalcHist, CountsEveryStepthPixelAndClearsFirst) {
  TestPlane<uint8_t> plane(5, 5);
  plane.Fill([](int x, int y) { return x % 2 == 0 && y % 2 == 0 ? 10 * x + y : 200; });
  Hist hist;
  hist.fill(77);
  CalcHist(plane.data(), 5, 5, plane.pitch(), hist.data(), 2);
  EXPECT_EQ(
      hist,
      MakeHist({{0, 1}, {2, 1}, {4, 1}, {20, 1}, {22, 1}, {24, 1}, {40, 1}, {42, 1}, {44, 1}}));
}

TEST(CalcHist16To256, CountsByTheHighBits) {
  TestPlane<int16_t> plane(6, 1);
  // Ten bits lose their two lowest: 1023 goes to bin 255, 4 to 1, 3 to 0 and 512 to 128. Values
  // out of range land in the end bins, -5 in 0 and 1024 in 255.
  const int samples[] = {1023, 4, 3, -5, 1024, 512};
  plane.Fill([&](int x, int) { return samples[x]; });
  Hist hist;
  CalcHist16To256(plane.data(), 6, 1, plane.pitch(), 10, hist.data(), 1);
  EXPECT_EQ(hist, MakeHist({{255, 2}, {1, 1}, {0, 2}, {128, 1}}));
}

TEST(CalcHist3, CountsChannelsWhereTheMaskIsLow) {
  TestPlane<int16_t> wide(3 * 3, 1);
  TestPlane<uint8_t> narrow(3 * 3, 1), mask(3, 1);
  const int samples[] = {1, 2, 3, 4, 5, 6, 7, 8, 1500};
  // The values sit on both sides of the limit: 127 still counts and 128 does not, so the middle
  // pixel drops out.
  const int masks[] = {127, 128, 0};
  wide.Fill([&](int x, int) { return samples[x]; });
  // Caps 1500 at 9 so that it fits into eight bits.
  narrow.Fill([&](int x, int) { return std::min(samples[x], 9); });
  mask.Fill([&](int x, int) { return masks[x]; });

  Hist h[3];
  CalcHist3(narrow.data(), 3, 1, narrow.pitch(), h[0].data(), h[1].data(), h[2].data(), 1);
  EXPECT_EQ(h[0], MakeHist({{1, 1}, {4, 1}, {7, 1}}));
  EXPECT_EQ(h[1], MakeHist({{2, 1}, {5, 1}, {8, 1}}));
  EXPECT_EQ(h[2], MakeHist({{3, 1}, {6, 1}, {9, 1}}));
  CalcHist3Masked(narrow.data(), mask.data(), 3, 1, narrow.pitch(), mask.pitch(), h[0].data(),
                  h[1].data(), h[2].data(), 1);
  // The histograms are reused from the unmasked call, so counts of 1 also show that they were
  // cleared.
  EXPECT_EQ(h[0], MakeHist({{1, 1}, {7, 1}}));

  std::vector<uint32_t> w[3];
  for (auto& hist : w) hist.assign(1024, 5);
  CalcHist3Masked_16(wide.data(), mask.data(), 3, 1, wide.pitch(), mask.pitch(), w[0].data(),
                     w[1].data(), w[2].data(), 1, 10);
  EXPECT_EQ(w[2][3], 1u);
  EXPECT_EQ(w[2][6], 0u);
  EXPECT_EQ(w[2][1023], 1u);  // 1500 is beyond 10 bits
  EXPECT_EQ(std::accumulate(w[2].begin(), w[2].end(), 0u), 2u);
}

// A sum of 1 over two pixels is 0.5, which must round up. With no rows the mean is 0 and the
// histogram must come back empty.
TEST(CalcMeanLuma, RoundsTheMean) {
  TestPlane<uint8_t> plane(2, 1);
  plane.at(1, 0) = 1;
  Hist hist;
  EXPECT_EQ(CalcMeanLuma(plane.data(), 2, 1, plane.pitch(), hist.data(), 1), 1);
  EXPECT_EQ(CalcMeanLuma(plane.data(), 2, 0, plane.pitch(), hist.data(), 1), 0);
  EXPECT_EQ(hist, Hist{});
}

struct MatchCase {
  const char* name;
  Hist src, ref;
  std::function<int(int)> expected;
};

class MatchHistLutTest : public testing::TestWithParam<MatchCase> {};

TEST_P(MatchHistLutTest, BuildsTheSameTableFor8And10Bits) {
  const MatchCase& c = GetParam();
  uint8_t lut[256];
  MatchHistLut(c.src.data(), c.ref.data(), lut);
  // The 8-bit counts fill the lowest quarter of the 10-bit histograms, so both tables must agree
  // on levels 0 to 255; above that the expected functions return the level itself.
  std::vector<uint32_t> src(1024), ref(1024);
  std::copy(c.src.begin(), c.src.end(), src.begin());
  std::copy(c.ref.begin(), c.ref.end(), ref.begin());
  std::vector<uint16_t> lut16(1024);
  ASSERT_EQ(MatchHistLut16(src.data(), ref.data(), lut16.data(), 10), QHDR_OK);
  for (int i = 0; i < 1024; ++i) {
    if (i < 256) {
      EXPECT_EQ(lut[i], c.expected(i)) << "level " << i;
    }
    EXPECT_EQ(lut16[i], c.expected(i)) << "level " << i << " of 10 bits";
  }
}

// In Brighter, levels below the first counted one map to 0, levels 10 to 20 take the reference's
// 20, and higher ones stay as they are. Darker sends 20 to 10 but keeps 21, so the table jumps
// there.
INSTANTIATE_TEST_SUITE_P(
    , MatchHistLutTest,
    testing::Values(MatchCase{"Brighter", MakeHist({{10, 9}}), MakeHist({{20, 9}}),
                              [](int i) { return i < 10    ? 0
                                                 : i <= 20 ? 20
                                                           : i; }},
                    MatchCase{"Darker", MakeHist({{20, 9}}), MakeHist({{10, 9}}),
                              [](int i) { return i < 20    ? 0
                                                 : i == 20 ? 10
                                                           : i; }},
                    MatchCase{"Spread", MakeHist({{10, 4}, {20, 4}, {30, 4}, {40, 4}}),
                              MakeHist({{50, 6}, {60, 2}, {100, 8}}),
                              [](int i) {
                                // The running counts are 4, 8, 12, 16 in the source and 6, 8, 16
                                // in the reference. The 4 at level 10 lie within the 6 at level
                                // 50, while the 12 at level 30 are reached only at 100.
                                return i < 10 ? 0 : i <= 20 ? 50 : i < 30 ? 60 : i <= 100 ? 100 : i;
                              }}),
    [](const auto& test) { return test.param.name; });

// Beyond the outermost counted levels the table keeps their ratio and rounds down. With 100 mapped
// to 50, 101 gives 50.5 and so 50, and 255 gives 127. With 100 mapped to 200, 128 would give 256
// and is capped at 255.
TEST(MatchFrameHistLut, GoesOnInProportionBeyondTheCountedLevels) {
  const struct {
    Hist src, ref;
    std::vector<std::pair<int, int>> entries;
  } cases[] = {
      {MakeHist({{40, 4}, {100, 4}}),
       MakeHist({{20, 4}, {50, 4}}),
       {{0, 0}, {20, 10}, {40, 20}, {100, 50}, {101, 50}, {200, 100}, {255, 127}}},
      {MakeHist({{20, 1}, {40, 8}}), MakeHist({{10, 1}, {20, 8}}), {{10, 5}, {20, 10}, {40, 20}}},
      {MakeHist({{100, 4}}), MakeHist({{200, 4}}), {{50, 100}, {101, 202}, {128, 255}, {255, 255}}},
  };
  for (const auto& c : cases) {
    uint8_t lut[256];
    MatchFrameHistLut(c.src.data(), c.ref.data(), lut);
    for (const auto& [level, expected] : c.entries) EXPECT_EQ(lut[level], expected) << level;
  }
}

// All levels have equal weight here. A straight line must survive unchanged, while the jump of 150
// between 127 and 128 must shrink below 10, stay centred on 125 and leave both ends alone.
TEST(SmoothLutByHist, KeepsLinesAndLevelsSteps) {
  Hist hist;
  hist.fill(10);
  uint8_t line[256], step[256];
  for (int i = 0; i < 256; ++i) {
    line[i] = static_cast<uint8_t>(i);
    step[i] = i < 128 ? 50 : 200;
  }
  ASSERT_EQ(SmoothLutByHist(line, hist.data()), QHDR_OK);
  ASSERT_EQ(SmoothLutByHist(step, hist.data()), QHDR_OK);
  for (int i = 0; i < 256; ++i) EXPECT_EQ(line[i], i);
  EXPECT_EQ(step[0], 50);
  EXPECT_EQ(step[255], 200);
  EXPECT_NEAR(step[127] + step[128], 250, 1);
  EXPECT_LT(step[128] - step[127], 10);
}

TEST(AdjustNVByBGRLuts, RecoloursBlocksOfBothChromaOrders) {
  uint8_t same[256], none[256] = {};
  for (int i = 0; i < 256; ++i) same[i] = static_cast<uint8_t>(i);
  for (const uint32_t format : {QVL_PAF_NV12, QVL_PAF_NV21}) {
    // NV12 stores U first in each chroma pair and NV21 stores V first, so the same checks work for
    // both orders.
    const int uAt = format == QVL_PAF_NV12 ? 0 : 1;
    TestImage image(5, 3, format);
    image.Fill([](int, int, int) { return 128; });
    ASSERT_EQ(AdjustNVByBGRLuts(image.get(), image.get(), same, same, same), QHDR_OK);
    EXPECT_EQ(image.bytes(0).at(0, 0), 128);
    EXPECT_EQ(image.bytes(1).at(uAt, 0), 128);

    // Grey without its blue: luma (19235 + 9798) * 128 / 32768.
    ASSERT_EQ(AdjustNVByBGRLuts(image.get(), image.get(), none, same, same), QHDR_OK);
    EXPECT_EQ(image.bytes(0).at(3, 1), 113);
    // Changes apply to whole 2 x 2 blocks; the fifth column and third row belong to none and keep
    // their luma.
    EXPECT_EQ(image.bytes(0).at(4, 0), 128) << "odd last column";
    EXPECT_EQ(image.bytes(0).at(0, 2), 128) << "odd last row";
    EXPECT_EQ(image.bytes(1).at(uAt, 0), 64);       // 128 - 113 * 18481 / 32768
    EXPECT_EQ(image.bytes(1).at(1 - uAt, 0), 139);  // 128 + 15 * 23364 / 32768
    EXPECT_TRUE(image.bytes(0).GuardsIntact() && image.bytes(1).GuardsIntact());
  }
  TestImage grey(4, 4, QVL_PAF_GRAY);
  EXPECT_EQ(AdjustNVByBGRLuts(grey.get(), grey.get(), same, same, same), QHDR_ERR_UNSUPPORTED);
}

TEST(MatchHist16Image, MatchesLumaAndCopiesChroma) {
  TestImage src(6, 4, QVL_PAF_P010_LSB), ref(6, 4, QVL_PAF_P010_LSB);
  // Luma 5000 exceeds the 10-bit range but must still match the reference's brighter half, 800.
  // The chroma values differ from the reference's, which shows that they come from the source.
  src.Fill([](int plane, int x, int) { return plane == 1 ? 300 + x : x < 3 ? 100 : 5000; });
  ref.Fill([](int, int x, int) { return x < 3 ? 400 : 800; });
  TestImage p010(6, 4, QVL_PAF_P010_LSB), expected(6, 4, QVL_PAF_P010_LSB);
  expected.Fill([](int plane, int x, int) { return plane == 1 ? 300 + x : x < 3 ? 400 : 800; });
  ASSERT_EQ(MatchHist16Image(src.get(), ref.get(), p010.get(), 10), QHDR_OK);
  EXPECT_TRUE(SameImages(expected, p010));

  // A destination with just a luma plane is accepted and receives the same matched luma.
  TestImage grey(6, 4, QVL_PAF_GRAY16);
  ASSERT_EQ(MatchHist16Image(src.get(), ref.get(), grey.get(), 10), QHDR_OK);
  EXPECT_TRUE(SamePixels(expected.bytes(0), grey.bytes(0)));

  // An 8-bit destination is also answered with QHDR_OK, but its first pixel must still be 0.
  TestImage untouched(6, 4, QVL_PAF_GRAY);
  ASSERT_EQ(MatchHist16Image(src.get(), ref.get(), untouched.get(), 10), QHDR_OK);
  EXPECT_EQ(untouched.bytes(0).at(0, 0), 0);
}

TEST(Histogram, ReportsMissingMemoryAndWritesNothing) {
  TestImage src(6, 4, QVL_PAF_GRAY16), dst(6, 4, QVL_PAF_GRAY16), before(6, 4, QVL_PAF_GRAY16);
  const int64_t blocks = LiveBlockCount();
  for (int n = 1; n <= 2; ++n) {
    FailAllocation(n);
    EXPECT_EQ(MatchHist16Image(src.get(), src.get(), dst.get(), 10), QHDR_ERR_NO_MEMORY);
  }
  EXPECT_TRUE(SameImages(before, dst));
  uint8_t lut[256] = {9};
  FailAllocation(1);
  // The temporary histogram lives until the end of the full expression, so its pointer stays valid
  // during the call.
  EXPECT_EQ(SmoothLutByHist(lut, Hist{}.data()), QHDR_ERR_NO_MEMORY);
  EXPECT_EQ(lut[0], 9);
  EXPECT_EQ(LiveBlockCount(), blocks);
}

}  // namespace
