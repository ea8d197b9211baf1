#include "merge/ghosts/region_blend.h"

#include "merge/ghosts/region_blend_colors.h"
#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

constexpr LumTorrent kLum = {4, 9, 248, 200};
constexpr Rect kRect = {32, 32, 352, 352};
constexpr int kSide = 384;

bool InObject(int x, int y) { return x >= 112 && x < 272 && y >= 112 && y < 272; }

// Textured ground in front of which the normal frame shows an object of 160 x 160
// pixels, and the low frame doesn't. Levels count 8 bits.
class RegionBlend : public testing::TestWithParam<bool> {
 protected:
  static int Ground(int x, int y) { return 90 + (x / 16 * 7 + y / 16 * 5) % 40; }

  RegionBlend() {
    ghosts_.Fill([](int plane, int x, int y) { return !plane && InObject(x, y) ? 255 : 0; });
    low_.Fill(
        [&](int plane, int x, int y) { return (plane ? 128 : Ground(x, y) * 2 / 5) * scale_; });
    normal_.Fill([&](int plane, int x, int y) {
      return (plane ? 128 : InObject(x, y) ? 220 : Ground(x, y)) * scale_;
    });
  }
  int Sample(TestImage& image, int x, int y) const {
    return tenBit_ ? Row<uint16_t>(*image, 0, y)[x] : image.bytes(0).at(x, y);
  }
  int Luma(TestImage& image, int x, int y) const { return Sample(image, x, y) / scale_; }
  int RepairNormal(const Image* keepMask) {
    return High_BlendNormImgRect(pair_, ghosts_.get(), keepMask, kRect, out_.get());
  }

  const bool tenBit_ = GetParam();
  const int scale_ = tenBit_ ? 4 : 1;
  const uint32_t format_ = tenBit_ ? QVL_PAF_P010_LSB : QVL_PAF_NV12;
  TestImage normal_{kSide, kSide, format_}, low_{kSide, kSide, format_},
      ghosts_{kSide, kSide, QVL_PAF_GRAY}, out_{Width(kRect), Height(kRect), format_};
  const ExposurePair pair_ = {normal_.get(), low_.get(), kLum, 0};
};

TEST_P(RegionBlend, RemovesAnObjectFromTheNormalFrame) {
  ASSERT_EQ(RepairNormal(nullptr), QHDR_OK);
  for (int y = 168; y < 216; ++y) {
    for (int x = 168; x < 216; ++x) {
      ASSERT_NEAR(Luma(out_, x - kRect.left, y - kRect.top), Ground(x, y), 6) << x << ", " << y;
    }
  }
  // No seam: the rectangle ends as the frame goes on.
  for (int i = 0; i < 320; ++i) {
    for (const auto& [x, y] : {std::pair{i, 0}, {i, 319}, {0, i}, {319, i}}) {
      ASSERT_NEAR(Luma(out_, x, y), Luma(normal_, x + kRect.left, y + kRect.top), 1);
    }
  }
}

TEST_P(RegionBlend, KeepsTheNormalFrameUnderTheKeepMask) {
  TestImage keep(kSide, kSide, QVL_PAF_GRAY);
  keep.Fill([](int, int, int) { return 255; });
  ASSERT_EQ(RepairNormal(keep.get()), QHDR_OK);
  EXPECT_NEAR(Luma(out_, 160, 160), 220, 1);
}

TEST_P(RegionBlend, LeavesPicturesWithoutGhostsAlone) {
  ghosts_.Fill([](int, int, int) { return 0; });
  // Where the weight is 255 of 256, a little is lost.
  constexpr int kLevels[] = {100, 200, 255}, kKept[] = {100, 199, 254},
                kKept10[] = {398, 797, 1016};
  normal_.Fill([&](int plane, int x, int) { return (plane ? 128 : kLevels[x / 128]) * scale_; });
  ASSERT_EQ(RepairNormal(nullptr), QHDR_OK);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Sample(out_, 128 * i + 16, 160), tenBit_ ? kKept10[i] : kKept[i]);
  }
}

TEST_P(RegionBlend, CopiesTheObjectIntoTheLowFrame) {
  ASSERT_EQ(NoHigh_BlendLowImgRect(pair_, ghosts_.get(), kRect, out_.get()), QHDR_OK);
  // The object is the brightest there is, in the low frame's levels too.
  EXPECT_GT(Luma(out_, 160, 160), Ground(192, 192) * 2 / 5 + 5);
  EXPECT_NEAR(Luma(out_, 8, 8), Luma(low_, 40, 40), 1);
  EXPECT_NEAR(Luma(out_, 311, 160), Luma(low_, 343, 192), 1);
}

INSTANTIATE_TEST_SUITE_P(Depths, RegionBlend, testing::Bool(),
                         [](const auto& info) { return info.param ? "TenBit" : "EightBit"; });

TEST(MatchLumByBGR, LeavesGhostsAndBrightColoursOut) {
  // The left half is one scene in two exposures; the right half moved.
  TestImage src(64, 32, QVL_PAF_NV21), ref(64, 32, QVL_PAF_NV21), dst(64, 32, QVL_PAF_NV21),
      mask(64, 32, QVL_PAF_GRAY);
  const auto ground = [](int x, int y) { return 40 + (x * 3 + y * 5) % 64; };
  src.Fill([&](int plane, int x, int y) { return plane ? 128 : x < 32 ? ground(x, y) : 250; });
  ref.Fill([&](int plane, int x, int y) { return plane ? 128 : x < 32 ? 2 * ground(x, y) : 5; });
  mask.Fill([](int, int x, int) { return x < 32 ? 0 : 255; });
  ASSERT_EQ(matchLumByBGR(src.get(), ref.get(), dst.get(), mask.get()), QHDR_OK);
  for (int x = 0; x < 32; ++x) {
    ASSERT_NEAR(dst.bytes(0).at(x, 10), ref.bytes(0).at(x, 10), 8);
    ASSERT_EQ(dst.bytes(1).at(x, 5), 128);  // neutral stays neutral
  }
  // With every pixel excluded there is nothing to go by.
  mask.Fill([](int, int, int) { return 128; });
  EXPECT_EQ(matchLumByBGR(src.get(), ref.get(), dst.get(), mask.get()), QHDR_OK);
}

TEST(MatchLumByBGR, NeedsAllItsMemory) {
  TestImage src(64, 32, QVL_PAF_P010_LSB), dst(64, 32, QVL_PAF_P010_LSB),
      mask(64, 32, QVL_PAF_GRAY);
  for (int allocation = 1;; ++allocation) {
    FailAllocation(allocation);
    const int result = matchLumByBGR_10Bit(src.get(), src.get(), dst.get(), mask.get());
    if (FailAllocation(0)) break;  // it needs no more than this
    EXPECT_EQ(result, QHDR_ERR_NO_MEMORY) << "allocation " << allocation;
  }
}

}  // namespace
