#include "face/portrait.h"

#include "support/test_plane.h"
#include "tiny_model.h"

namespace {

TEST(SegmentPortraitTest, ShowsPeopleWhereTheyAre) {
  BrightnessModel model;
  ModelRunner* runner = model.MakeRunner();
  for (uint32_t format : {QVL_PAF_NV12, QVL_PAF_NV21, QVL_PAF_YUV444P}) {
    TestImage frame(64, 48, format);
    frame.Fill([](int plane, int x, int y) {
      return plane > 0 ? 128 : x >= 48 && y < 12 ? 250 : 50;  // a bright corner
    });
    for (uint32_t orientation = 1; orientation <= 4; ++orientation) {
      TestImage mask(32, 24, QVL_PAF_GRAY);
      ASSERT_EQ(SegmentPortrait(frame.get(), mask.get(), orientation, runner), 0);
      EXPECT_EQ(mask.bytes(0).at(30, 1), 255);
      EXPECT_EQ(mask.bytes(0).at(1, 1), 0);
      EXPECT_EQ(mask.bytes(0).at(30, 22), 0);
    }
  }
}

TEST(SegmentPortraitTest, StretchesNothingWhenAllIsEqual) {
  TinyModel model(OutputMode::kScores, 3, 2, {0, 0, 0, 0, 0, 0}, {-500, 500}, 16);
  TestImage frame(64, 48, QVL_PAF_NV21), mask(32, 24, QVL_PAF_GRAY), zeros(32, 24, QVL_PAF_GRAY);
  mask.FillNoise(1, 256);
  ASSERT_EQ(SegmentPortrait(frame.get(), mask.get(), 1, model.MakeRunner()), 0);
  EXPECT_TRUE(SameImages(zeros, mask));
}

TEST(SegmentPortraitTest, RefusesOtherFormatsOrientationsAndModels) {
  TestImage frame(64, 48, QVL_PAF_NV21), packed(64, 48, QVL_PAF_BGR24);
  EXPECT_EQ(SegmentPortrait(frame.get(), nullptr, 0, nullptr), 3);
  EXPECT_EQ(SegmentPortrait(frame.get(), nullptr, 5, nullptr), 3);
  EXPECT_EQ(SegmentPortrait(packed.get(), nullptr, 1, nullptr), 3);
  BrightnessModel model;
  model.desc.outputWidth = 8;
  EXPECT_EQ(SegmentPortrait(frame.get(), nullptr, 1, model.MakeRunner()), 2);
}

}  // namespace
