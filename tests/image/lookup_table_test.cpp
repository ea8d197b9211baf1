/*
 * Checks the replacement of luma samples through a table, and the chroma gain that goes with it,
 * against results worked out pixel by pixel. Two tests run a single plane, one in place and one
 * with samples outside the table. The parameterised test changes an 8- or 10-bit image in place,
 * and the last one compares the output of one worker with that of eight.
 */
#include "image/lookup_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "platform/workers.h"
#include "support/test_plane.h"

namespace {

TEST(AdjustImgByTable, ReplacesEverySample) {
  constexpr int kWidth = 2111, kHeight = 70;  // several bands
  uint8_t inverse[256];
  for (int i = 0; i < 256; ++i) inverse[i] = static_cast<uint8_t>(255 - i);
  TestPlane<uint8_t> plane(kWidth, kHeight), expected(kWidth, kHeight);
  plane.FillNoise(1, 256);
  // Has to be worked out before the call, which overwrites plane.
  expected.Fill([&](int x, int y) { return 255 - plane.at(x, y); });
  AdjustImgByTable(plane.data(), kWidth, kHeight, plane.pitch(), plane.data(), plane.pitch(),
                   inverse);
  EXPECT_TRUE(SamePixels(expected, plane));
}

TEST(AdjustImgByTable, SendsSamplesBeyondTheTableToItsLastEntry) {
  std::vector<uint16_t> lut(1024);
  for (int i = 0; i < 1024; ++i) lut[i] = static_cast<uint16_t>(2000 - i);
  TestPlane<int16_t> src(4, 1), dst(4, 1);
  // The table has 1024 entries, so its last one holds 2000 - 1023 = 977. A negative sample must
  // end there too, not at entry 0.
  const int samples[] = {0, 1023, 1024, -1};
  src.Fill([&](int x, int) { return samples[x]; });
  AdjustImgByTable(src.data(), 4, 1, src.pitch(), dst.data(), dst.pitch(), lut.data(), 10);
  EXPECT_EQ(dst.at(0, 0), 2000);
  for (int x = 1; x < 4; ++x) EXPECT_EQ(dst.at(x, 0), 977) << "column " << x;
}

struct GainCase {
  const char* name;
  uint32_t format;
  int bits;
  float k;
  int luma, newLuma;  // of the block's first pixel
  int chroma[2], newChroma[2];
};

class ChromaGain : public testing::TestWithParam<GainCase> {};

// 5 x 5 pixels: the odd last column and row of the destination must stay.
TEST_P(ChromaGain, FollowsTheLuma) {
  const GainCase& c = GetParam();
  std::vector<uint8_t> lut8(256);
  std::vector<uint16_t> lut16(1024);
  const int levels = 1 << c.bits;
  for (int i = 0; i < levels; ++i) {
    // Levels other than the block's first luma are mirrored, so kOther = 7 becomes 248 in 8 bits.
    // A gain taken from another pixel of the block would then show in the chroma unless k is 0.
    const int level = i == c.luma ? c.newLuma : levels - 1 - i;
    (c.bits == 8 ? lut8[i] = static_cast<uint8_t>(level) : lut16[i] = static_cast<uint16_t>(level));
  }
  constexpr int kOther = 7;  // luma of all pixels that are first in no block
  TestImage image(5, 5, c.format), expected(5, 5, c.format);
  image.Fill([&](int plane, int x, int y) {
    if (plane == 1) return c.chroma[x & 1];
    return (x | y) & 1 ? kOther : c.luma;
  });
  expected.Fill([&](int plane, int x, int y) {
    if (plane == 1) return x == 4 ? c.chroma[0] : c.newChroma[x & 1];
    if (x == 4 || y == 4) return (x | y) & 1 ? kOther : c.luma;
    return (x | y) & 1 ? levels - 1 - kOther : c.newLuma;
  });
  if (c.bits == 8) {
    AdjustImgByTable_I420(image.get(), image.get(), lut8.data(), c.k);
  } else {
    AdjustImgByTable_P010(image.get(), image.get(), lut16.data(), c.k, c.bits);
  }
  EXPECT_TRUE(SameImages(expected, image));
}

// New chroma is centre + (old - centre) * (1 + k * (newLuma / luma - 1)), clamped. HalfGain has 1
// + 0.5 * 0.5 = 1.25, so 200 gives 128 + 72 * 1.25 = 218, and 10 gives -19.5, hence 0. TenBits has
// a ratio of 4 around 512, which turns 600 into 864 and 900 into 2064, cut to 1023. Luma 0 has no
// ratio, and its chroma stays.
INSTANTIATE_TEST_SUITE_P(
    , ChromaGain,
    testing::Values(GainCase{"HalfGain", QVL_PAF_NV12, 8, 0.5f, 100, 150, {200, 10}, {218, 0}},
                    GainCase{"FullGain", QVL_PAF_NV21, 8, 1.0f, 100, 150, {200, 100}, {236, 86}},
                    GainCase{"NoGain", QVL_PAF_NV12, 8, 0.0f, 100, 200, {200, 10}, {200, 10}},
                    GainCase{"Black", QVL_PAF_NV12, 8, 1.0f, 0, 50, {200, 10}, {200, 10}},
                    GainCase{
                        "TenBits", QVL_PAF_P010_LSB, 10, 1.0f, 100, 400, {600, 900}, {864, 1023}}),
    [](const auto& test) { return test.param.name; });

TEST(AdjustImgByTable, GivesTheSameBytesWithAnyNumberOfThreads) {
  uint8_t lut[256];
  for (int i = 0; i < 256; ++i) lut[i] = static_cast<uint8_t>(std::min(255, i * 3 / 2));
  TestImage src(1024, 200, QVL_PAF_NV12), one(1024, 200, QVL_PAF_NV12),
      many(1024, 200, QVL_PAF_NV12);
  src.FillNoise(3, 256);
  SetWorkerCount(1);
  AdjustImgByTable_I420(src.get(), one.get(), lut, 0.7f);
  SetWorkerCount(8);
  AdjustImgByTable_I420(src.get(), many.get(), lut, 0.7f);
  // The count outlives the test, so the 8 is not left for later ones.
  SetWorkerCount(0);
  EXPECT_TRUE(SameImages(one, many));
}

}  // namespace
