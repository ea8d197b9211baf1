#include "gpu/gpu_color_enhance.h"
#include "gpu_fixture.h"

namespace {

class ColorEnhance : public GpuStage {};
INSTANTIATE_TEST_SUITE_P(, ColorEnhance, testing::ValuesIn(kTestDevices), DeviceName);

TEST_P(ColorEnhance, DarkensOnlyColoursThatClip) {
  constexpr int kWidth = 160, kHeight = 96;
  // A lit sky, whose blue leaves the range, over ground that stays as it is.
  const auto sky = [](int plane, int x, int y) {
    const int line = plane == 0 ? y : 2 * y;
    if (line >= kHeight / 2) return plane == 0 ? 100 : 128;
    return plane == 0 ? 240 : x % 2 == 0 ? 160 : 120;
  };
  TestImage content(kWidth, kHeight, QVL_PAF_NV12), dark(kWidth, kHeight, QVL_PAF_NV12);
  content.Fill(sky);
  dark.Fill([](int plane, int, int) { return plane == 0 ? 90 : 128; });
  GpuFrame out = Frame(content), low = Frame(dark);

  // In scenes of type 1 only red is looked after.
  ASSERT_EQ(0, EnhanceBlueSkyGpu(handle, out, low.get(), 1));
  TestImage result(kWidth, kHeight, QVL_PAF_NV12);
  ASSERT_EQ(0, CopyImage(result.get(), out.get()));
  EXPECT_GE(result.bytes(0).at(80, 10), 239);

  ASSERT_EQ(0, EnhanceBlueSkyGpu(handle, out, low.get(), 0));
  ASSERT_EQ(0, CopyImage(result.get(), out.get()));
  // B = 240 + 1.772 * 32 = 297 is brought to 255.
  EXPECT_NEAR(240 * 255 / 297, result.bytes(0).at(80, 10), 3);
  EXPECT_NEAR(100, result.bytes(0).at(80, 90), 1);
  EXPECT_TRUE(SamePixels(content.bytes(1), result.bytes(1)));
}

}  // namespace
