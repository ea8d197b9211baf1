#include "gpu/construct.h"

#include "gpu_fixture.h"
#include "image/extremum_filter.h"
#include "image/histogram.h"
#include "image/upscale.h"
#include "merge/ghosts/weighted_blend.h"

namespace {

class Construct : public GpuStage {};
INSTANTIATE_TEST_SUITE_P(, Construct, testing::ValuesIn(kTestDevices), DeviceName);

constexpr int kUnsupported = -99;

TEST_P(Construct, EnlargedPlanesEqualTheHosts) {
  constexpr int kWidth = 71, kHeight = 46;
  const Rect part = {9, 4, 26, 13};
  for (const int variant : {1, 2}) {
    for (const Rect* rect : {static_cast<const Rect*>(nullptr), &part}) {
      TestImage small((kWidth >> variant) + 1, (kHeight >> variant) + 1, QVL_PAF_GRAY);
      TestImage large(kWidth, kHeight, QVL_PAF_GRAY);
      small.FillNoise(1, 256);
      large.FillNoise(2, 256);
      GpuFrame src = Work(small), dst = Work(large);
      ScaleCopyPlane(large->plane[0], kWidth, kHeight, large->pitch[0], small->plane[0],
                     small->width, small->height, small->pitch[0], rect, variant);
      ASSERT_EQ(0, GpuCopyRect(handle, dst->plane[0], kWidth, kHeight, dst->pitch[0], src->plane[0],
                               src->width, src->height, src->pitch[0], rect, variant));
      EXPECT_TRUE(SameImages(large, dst)) << "by " << (1 << variant);
    }
  }
}

TEST_P(Construct, FramesAreRecolouredAndMixedAsOnTheHost) {
  constexpr int kWidth = 270, kHeight = 46;
  ChannelLuts tables;
  Noise noise(7);
  for (auto* table : {tables.b, tables.g, tables.r}) {
    for (int i = 0; i < 256; ++i) table[i] = noise.Below(256);
  }
  for (const uint32_t format : {QVL_PAF_NV12, QVL_PAF_NV21}) {
    TestImage reference(kWidth, kHeight, format), other(kWidth, kHeight, format),
        target(kWidth, kHeight, format), mask(kWidth, kHeight, QVL_PAF_GRAY),
        smallMask(68, 12, QVL_PAF_GRAY);
    reference.FillNoise(1, 256);
    other.FillNoise(2, 256);
    smallMask.FillNoise(3, 129);
    GpuFrame gpuReference = Frame(reference), gpuOther = Frame(other), gpuTarget = Work(target),
             gpuMask = Work(mask), gpuSmallMask = Work(smallMask);

    ASSERT_EQ(0, AdjustNVByBGRLuts(reference.get(), target.get(), tables.b, tables.g, tables.r));
    ScaleCopyPlane(mask->plane[0], kWidth, kHeight, mask->pitch[0], smallMask->plane[0], 68, 12,
                   smallMask->pitch[0], nullptr, 2);
    BlendByWeight(other.get(), target.get(), mask.get());

    ASSERT_EQ(0, GpuConstructImg(handle, gpuReference, gpuOther, tables, gpuSmallMask.get(),
                                 gpuTarget.get(), gpuMask.get()));
    EXPECT_TRUE(SameImages(target, gpuTarget));
    EXPECT_TRUE(SameImages(other, gpuOther));
  }
}

TEST_P(Construct, MaskTakesTheBrightestLumaAround) {
  constexpr int kWidth = 70, kHeight = 46;
  TestImage frame(kWidth, kHeight, QVL_PAF_NV12), mask(kWidth, kHeight, QVL_PAF_GRAY),
      work(kWidth, kHeight, QVL_PAF_GRAY);
  frame.FillNoise(1, 256);
  mask.Fill([noise = Noise(2)](int, int, int) mutable { return noise.Below(2) * 255; });
  GpuFrame gpuFrame = Frame(frame), gpuMask = Work(mask), gpuWork = Work(work);

  EXPECT_EQ(maxfilter_radius(frame->plane[0], frame->plane[0], kWidth, kHeight, frame->pitch[0], 2),
            0);
  mask.Fill(
      [&](int, int x, int y) { return mask.bytes(0).at(x, y) ? frame.bytes(0).at(x, y) : 0; });
  ASSERT_EQ(0, GpuZigzagMask(handle, gpuMask.get(), gpuFrame, gpuWork.get(), true));
  EXPECT_TRUE(SameImages(mask, gpuMask));
}

TEST_P(Construct, RefusesWhatItCannotTake) {
  TestImage frame(32, 16, QVL_PAF_NV12), planar(32, 16, QVL_PAF_YUV444P),
      mask(32, 16, QVL_PAF_GRAY), narrow(31, 16, QVL_PAF_GRAY);
  GpuFrame gpuFrame = Frame(frame), gpuPlanar = Work(planar), gpuMask = Work(mask),
           gpuNarrow = Work(narrow), work = Work(mask), target = Work(frame);
  const ChannelLuts tables = {};
  Driver().launches = 0;
  EXPECT_EQ(kUnsupported, GpuCopyRect(handle, gpuMask->plane[0], 32, 16, 32, work->plane[0], 8, 4,
                                      32, nullptr, 3));
  EXPECT_EQ(kUnsupported, GpuZigzagMask(handle, gpuNarrow.get(), gpuFrame, work.get(), true));
  EXPECT_EQ(kUnsupported, GpuConstructImg(handle, gpuPlanar, gpuFrame, tables, work.get(),
                                          target.get(), gpuMask.get()));
  EXPECT_EQ(kUnsupported, GpuConstructImg(handle, gpuFrame, gpuFrame, tables, work.get(),
                                          target.get(), gpuNarrow.get()));
  EXPECT_EQ(0, Driver().launches);
}

}  // namespace
