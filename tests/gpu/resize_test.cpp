#include "gpu/gpu_brighten.h"
#include "gpu/gpu_resize.h"
#include "gpu_fixture.h"
#include "image/rescale.h"

namespace {

class Resize : public GpuStage {};
INSTANTIATE_TEST_SUITE_P(, Resize, testing::ValuesIn(kTestDevices), DeviceName);

// A picture whose every sample tells its place.
TestImage& FillPlaces(TestImage& image) {
  return image.Fill([](int plane, int x, int y) {
    if (plane == 0) return 40 + x / 2 + y;
    return x % 2 == 0 ? 50 + x / 2 : 50 + 2 * y;
  });
}

TEST_P(Resize, CropFillsTheFrame) {
  constexpr int kWidth = 160, kHeight = 96;
  struct Case {
    Rect given, used;
  };
  const Case cases[] = {
      {{-8, -8, 500, 400}, {0, 0, 160, 96}},  // the whole frame
      {{0, 0, 150, 96}, {0, 0, 150, 90}},     // too tall
      {{0, 0, 160, 88}, {0, 0, 144, 88}},     // too wide
      {{10, 4, 160, 94}, {10, 4, 160, 94}},   // of the frame's shape
      {{60, 12, 160, 62}, {60, 12, 140, 62}}  // far from it
  };
  TestImage frame(kWidth, kHeight, QVL_PAF_NV12), out(kWidth, kHeight, QVL_PAF_NV12);
  GpuFrame src = Frame(FillPlaces(frame)), dst = Frame(out);
  for (const Case& c : cases) {
    Rect rect = c.given;
    ASSERT_EQ(0, GpuCropResize(handle, src, dst, &rect));
    ASSERT_TRUE(rect.left == c.used.left && rect.top == c.used.top && rect.right == c.used.right &&
                rect.bottom == c.used.bottom);
    ASSERT_EQ(0, CopyImage(out.get(), dst.get()));
    const double scaleX = double(Width(rect)) / kWidth;
    const double scaleY = double(Height(rect)) / kHeight;
    for (int y = 0; y < kHeight; y += 5) {
      for (int x = 0; x < kWidth; x += 7) {
        const double fromX = rect.left + (x + 0.5) * scaleX - 0.5;
        const double fromY = rect.top + (y + 0.5) * scaleY - 0.5;
        ASSERT_NEAR(40 + fromX / 2 + fromY, out.bytes(0).at(x, y), 1.1) << x << ", " << y;
        ASSERT_NEAR(50 + fromX / 2, out.bytes(1).at(x & ~1, y / 2), 1.2) << x << ", " << y;
        ASSERT_NEAR(50 + fromY, out.bytes(1).at(x | 1, y / 2), 2.5) << x << ", " << y;
      }
    }
  }
}

TEST_P(Resize, EmptyCropIsRefused) {
  TestImage frame(32, 16, QVL_PAF_NV12);
  frame.FillNoise(1, 256);
  GpuFrame src = Frame(frame), dst = Frame(frame);
  for (Rect rect : {Rect{8, 8, 8, 12}, Rect{20, 4, 10, 12}, Rect{0, 0, 32, 3}}) {
    EXPECT_EQ(2, GpuCropResize(handle, src, dst, &rect));
  }
  EXPECT_TRUE(SameImages(frame, dst));
}

TEST_P(Resize, EnlargedPlaneIsTakenOffTheLuma) {
  constexpr int kWidth = 70, kHeight = 46;
  TestImage frame(kWidth, kHeight, QVL_PAF_NV12), delta(18, 12, QVL_PAF_GRAY);
  frame.FillNoise(1, 256);
  delta.FillNoise(2, 120);
  GpuFrame gpuFrame = Frame(frame), gpuDelta = Work(delta);

  TestPlane<int16_t> small(18, 12), large(kWidth, kHeight);
  small.Fill([&](int x, int y) { return delta.bytes(0).at(x, y); });
  ASSERT_EQ(0, rescale_fixpoint(large.data(), kWidth, kHeight, large.pitch(), small.data(), 18, 12,
                                small.pitch(), 0.5f, 0.5f, 0.5f, 0.5f, 8));
  TestPlane<uint8_t>& luma = frame.bytes(0);
  luma.Fill([&](int x, int y) { return std::max(luma.at(x, y) - large.at(x, y), 0); });

  ASSERT_EQ(0, GpuScaleIntoNV(handle, gpuDelta.get(), gpuFrame));
  EXPECT_TRUE(SameImages(frame, gpuFrame));
}

TEST_P(Resize, BrightenedLumaIsRoundedAndClamped) {
  constexpr int kWidth = 70, kHeight = 46;
  TestImage over(kWidth, kHeight, QVL_PAF_NV12), low(kWidth, kHeight, QVL_PAF_NV12),
      brightOver(kWidth, kHeight, QVL_PAF_GRAY), brightLow(kWidth, kHeight, QVL_PAF_GRAY);
  over.FillNoise(1, 256);
  low.FillNoise(2, 256);
  GpuFrame gpuOver = Frame(over), gpuLow = Frame(low), outOver = Work(brightOver),
           outLow = Work(brightLow);
  ASSERT_EQ(0, GpuBrightenLowOverY(handle, {gpuOver, outOver.get(), 128},
                                   {gpuLow, outLow.get(), 401}, 8));
  brightOver.Fill([&](int, int x, int y) { return (over.bytes(0).at(x, y) + 1) / 2; });
  brightLow.Fill(
      [&](int, int x, int y) { return std::min((low.bytes(0).at(x, y) * 401 + 128) / 256, 255); });
  EXPECT_TRUE(SameImages(brightOver, outOver));
  EXPECT_TRUE(SameImages(brightLow, outLow));
}

}  // namespace
