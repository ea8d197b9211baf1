#include "gpu/gpu_norm_low_over.h"
#include "gpu/gpu_pyramid.h"
#include "gpu_fixture.h"
#include "support/correlation.h"
#include "support/hdr_scene.h"

namespace {

constexpr int kWidth = 322, kHeight = 242;

// The frames and masks of one fusion.
class Exposures {
 public:
  explicit Exposures(const TestDevice& device) {
    TestImage blank(kWidth, kHeight, QVL_PAF_NV12), mask(kWidth, kHeight, QVL_PAF_GRAY),
        small(kWidth / 4 + 2, kHeight / 4 + 2, QVL_PAF_GRAY);
    for (auto* frame : {&norm, &low, &over, &out}) {
      *frame = std::make_unique<GpuFrame>(device.cameraBuffers, blank);
    }
    brightLow = std::make_unique<GpuFrame>(false, mask);
    zigzag = std::make_unique<GpuFrame>(false, mask);
    ghost = std::make_unique<GpuFrame>(false, mask.Fill([](int, int, int) { return 128; }));
    portrait = std::make_unique<GpuFrame>(
        false, small.Fill([](int, int x, int) { return x < kWidth / 8 ? 255 : 0; }));
  }

  int Fuse(OCLHandle* handle, int faceCount = 0) {
    return GpuFusionNormLowOver(handle, {*norm, *low, *over},
                                {.brightLow = brightLow->get(),
                                 .clippedEdges = zigzag->get(),
                                 .trust = ghost->get(),
                                 .portraits = faceCount > 0 ? portrait->get() : nullptr},
                                *out);
  }

  std::unique_ptr<GpuFrame> norm, low, over, out, brightLow, zigzag, ghost, portrait;
};

class NormLowOver : public GpuStage {};
INSTANTIATE_TEST_SUITE_P(, NormLowOver, testing::ValuesIn(kTestDevices), DeviceName);

TEST_P(NormLowOver, ShowsHighlightsAndShadows) {
  const HdrScene scene(kWidth, kHeight);
  Exposures burst(GetParam());
  scene.Render({.ev = 0}, burst.norm->get());
  scene.Render({.ev = -3}, burst.low->get());
  scene.Render({.ev = 2}, burst.over->get());
  const Rect floor = {0, kHeight * 3 / 4, kWidth, kHeight};
  for (const int faces : {0, 1}) {
    ASSERT_EQ(0, burst.Fuse(handle, faces));
    const Image& out = *burst.out->get();
    EXPECT_GT(CorrelateLuma(out, *burst.low->get(), scene.Window()), 0.9);
    EXPECT_GT(CorrelateLuma(out, *burst.over->get(), floor), 0.9);

    // Every device gives the same picture.
    static std::unique_ptr<TestImage> first[2];
    TestImage result(kWidth, kHeight, QVL_PAF_NV12);
    ASSERT_EQ(0, CopyImage(result.get(), burst.out->get()));
    if (!first[faces]) {
      first[faces] = std::make_unique<TestImage>(kWidth, kHeight, QVL_PAF_NV12);
      ASSERT_EQ(0, CopyImage(first[faces]->get(), result.get()));
    }
    EXPECT_TRUE(SamePixels(first[faces]->bytes(0), result.bytes(0)));
  }
}

// Where the low frame shows something else, it only fills in what the others clip.
TEST_P(NormLowOver, KeepsTheNormalFramesThingsInGhosts) {
  const HdrScene scene(kWidth, kHeight);
  Exposures burst(GetParam());
  SceneView figure = {.object = true, .objectX = 80, .objectY = 100};
  scene.Render(figure, burst.norm->get());
  figure.ev = 1;
  scene.Render(figure, burst.over->get());
  scene.Render({.ev = -3}, burst.low->get());
  TestImage ghost(kWidth, kHeight, QVL_PAF_GRAY);
  ghost.Fill([](int, int, int) { return 0; });
  ASSERT_EQ(0, CopyImage(burst.ghost->get(), ghost.get()));

  ASSERT_EQ(0, burst.Fuse(handle));
  const Image& out = *burst.out->get();
  EXPECT_GT(CorrelateLuma(out, *burst.norm->get(), {50, 65, 110, 135}), 0.9);
  EXPECT_GT(CorrelateLuma(out, *burst.low->get(), scene.Window()), 0.9);
}

TEST_P(NormLowOver, StopsAtTheFirstFailure) {
  Exposures burst(GetParam());
  Driver().failing = "clSVMAlloc";
  EXPECT_EQ(4, burst.Fuse(handle));
  Driver().failing = nullptr;
  Driver().launches = 0;
  EXPECT_EQ(0, burst.Fuse(handle));
  const int launches = Driver().launches;
  for (const int failing : {1, launches / 2, launches}) {
    Driver().failing = "clEnqueueNDRangeKernel";
    Driver().failingCall = failing;
    Driver().launches = 0;
    EXPECT_EQ(-5, burst.Fuse(handle));
    EXPECT_EQ(failing - 1, Driver().launches);
  }
}

// The kernels that double a level round as the host's pyramids do.
TEST_P(NormLowOver, DoublesLevelsAsTheHostDoes) {
  constexpr int kFineWidth = 37, kFineHeight = 23, kShift = 12;
  const GpuWorkStorage& work = handle->work;
  ASSERT_EQ(0, ReserveGpuWorkStorage(&handle->work, kFineWidth, kFineHeight));
  const auto level = [&](int l, int16_t* plane) {
    return GpuPlane{plane, work.level[l].width, work.level[l].height, work.level[l].pitch};
  };
  const GpuPlane coarse = level(1, work.level[1].image), fine = level(0, work.level[0].image),
                 weight = level(0, work.level[0].weight[1]),
                 sum = level(0, work.level[0].weight[0]);
  Noise noise(1);
  const auto fill = [&](const GpuPlane& plane, int from, int limit) {
    for (int i = 0; i < plane.pitch * plane.height; ++i) {
      plane.data[i] = static_cast<int16_t>(from + noise.Below(limit));
    }
  };
  const auto onHost = [&](const auto& use) {
    const char* const start = static_cast<char*>(work.block);
    const char* const end = reinterpret_cast<char*>(coarse.data + coarse.pitch * coarse.height);
    EXPECT_EQ(0, UseOnHost(handle, work.block, end - start, [&] { return use(), 0; }));
  };
  TestPlane<int16_t> blended(kFineWidth, kFineHeight), collapsed(kFineWidth, kFineHeight),
      actual(kFineWidth, kFineHeight);
  onHost([&] {
    fill(coarse, -500, 5000);
    fill(fine, 0, 4096);
    fill(weight, 0, 4097);
    fill(sum, -500, 5000);
    for (int y = 0; y < kFineHeight; ++y) {
      int16_t doubled[kFineWidth + 1];
      PyrUpStrip(coarse, y, 0, kFineWidth, doubled);
      for (int x = 0; x < kFineWidth; ++x) {
        const int detail = fine.row(y)[x] - doubled[x];
        const int value = sum.row(y)[x] + ((weight.row(y)[x] * detail) >> kShift);
        blended.at(x, y) = static_cast<int16_t>(value);
        collapsed.at(x, y) = static_cast<int16_t>(doubled[x] + ((value * 230) >> 8));
      }
    }
  });

  const auto matches = [&](const TestPlane<int16_t>& expected) {
    onHost([&] { actual.Fill([&](int x, int y) { return sum.row(y)[x]; }); });
    return SamePixels(expected, actual);
  };
  const WorkGrid grid = PixelGrid(coarse.width, coarse.height);
  ASSERT_EQ(0, LaunchKernel(handle, kBlendLevel, grid, kQueue, coarse.data, fine.data, weight.data,
                            sum.data, coarse.width, coarse.height, coarse.pitch, fine.width,
                            fine.height, fine.pitch, 1, kShift));
  EXPECT_TRUE(matches(blended));
  ASSERT_EQ(0, LaunchKernel(handle, kCollapseLevel, grid, kQueue, sum.data, coarse.data, sum.data,
                            kShift, 230, 8, coarse.width, coarse.height, coarse.pitch, fine.width,
                            fine.height, fine.pitch));
  EXPECT_TRUE(matches(collapsed));
}

// The tone curve is made of all pixels; what lies outside its levels counts as the nearest.
TEST_P(NormLowOver, CountsEveryPixel) {
  constexpr int kColumns = 38, kRows = 130;  // two strips and a rest
  SvmImageGuard planes;                      // the luma, and zeros for its counts
  ASSERT_EQ(0, CreateSvmImage(kColumns, kRows, QVL_PAF_YUV444P16, planes.out()));
  auto* const counts = reinterpret_cast<int32_t*>(planes->plane[1]);
  std::vector<int32_t> expected(kCurveEntries);
  Noise noise(1);
  for (int y = 0; y < kRows; ++y) {
    for (int x = 0; x < kColumns; ++x) {
      const int value = noise.Below(4296) - 100;
      Row<int16_t>(*planes, 0, y)[x] = static_cast<int16_t>(value);
      ++expected[std::clamp(value >> 2, 0, kCurveEntries - 1)];
    }
  }
  SvmHandOver shared(handle, {planes.get()});
  ASSERT_EQ(0, LaunchKernel(handle, kCountLuma, StripGrid(kColumns, kRows), kWait, planes->plane[0],
                            counts, kColumns, kRows, planes->pitch[0] / 2, 12, 10, kCurveEntries));
  ASSERT_EQ(0, shared.Return());
  EXPECT_EQ(expected, std::vector(counts, counts + kCurveEntries));
}

// A matched table ends at the source's brightest level; what follows is as dark as there.
TEST_P(NormLowOver, KeepsTheBrightestTonesOfARepairedGhost) {
  SvmImageGuard planes;  // one sample of each kind
  ASSERT_EQ(0, CreateSvmImage(2, 2, QVL_PAF_YUV444P16, planes.out()));
  int16_t* const fused = Row<int16_t>(*planes, 0, 0);
  int16_t* const low = Row<int16_t>(*planes, 1, 0);
  uint8_t* const trust = planes->plane[2];
  *fused = 4095;
  *low = (170 << 4) + 15;
  *trust = 0;
  uint8_t tones[256];
  for (int i = 0; i < 256; ++i) tones[i] = static_cast<uint8_t>(i <= 170 ? i + 70 : i);
  KernelTable table;
  ASSERT_EQ(0, table.Open(handle, tones, 256));
  SvmHandOver shared(handle, {planes.get()});
  ASSERT_EQ(0, LaunchKernel(handle, kRepairLevel3, PixelGrid(1, 1), kWait, fused, low, trust, table,
                            1, 1, 1, 4));
  ASSERT_EQ(0, shared.Return());
  EXPECT_EQ(240 << 4, *fused);
}

}  // namespace
