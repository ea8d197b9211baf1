// Times what brings the frames of a burst onto the reference.
#include <benchmark/benchmark.h>

#include "image/downscale.h"
#include "image/histogram.h"
#include "registration/global_align.h"
#include "registration/motion_warp.h"
#include "registration/transform.h"
#include "support/hdr_scene.h"
#include "support/test_offsets.h"
#include "support/test_plane.h"

namespace {

constexpr int kWidth = 4000;
constexpr int kHeight = 3000;

// One frame on its quarter-size copies, as the engine aligns it.
void AlignFrame(benchmark::State& state) {
  struct Small {
    TestImage image{DownscaledSize(kWidth, 4), DownscaledSize(kHeight, 4), QVL_PAF_GRAY};
    uint32_t histogram[256];
    int mean = 0;
  };
  const HdrScene scene(kWidth, kHeight);
  Small small[2];
  TestImage frame(kWidth, kHeight, QVL_PAF_NV12),
      output(small[0].image->width, small[0].image->height, QVL_PAF_GRAY);
  for (int i = 0; i < 2; ++i) {
    scene.Render(i ? SceneView{.ev = -2, .shiftX = 37, .shiftY = -21, .degrees = 0.8, .noise = 2}
                   : SceneView{},
                 frame.get());
    Image* image = small[i].image.get();
    if (DownscaleImage(frame.get(), image, 4, nullptr)) return state.SkipWithError("no copy");
    small[i].mean = CalcMeanLuma(image->plane[0], image->width, image->height, image->pitch[0],
                                 small[i].histogram, 1);
  }
  for (auto _ : state) {
    GlobalAlignment found;
    const int code = GlobalAlignTask(small[0].image.get(), small[1].image.get(), output.get(),
                                     {small[0].mean, small[0].histogram},
                                     {small[1].mean, small[1].histogram}, &found);
    if (code || found.failed) state.SkipWithError("not aligned");
  }
}
BENCHMARK(AlignFrame)->UseRealTime()->Unit(benchmark::kMillisecond);

void WarpFrame(benchmark::State& state) {
  TestImage src(kWidth, kHeight, QVL_PAF_NV12), dst(kWidth, kHeight, QVL_PAF_NV12);
  src.FillNoise(1, 256);
  GlobalTransform turned;
  turned.A[0][1] = -0.014;
  turned.A[1][0] = 0.014;
  TestOffsets offsets(kWidth, kHeight);
  TransformToBlockOffsets(turned, &offsets);
  Image* target = state.range(0) ? nullptr : dst.get();
  for (auto _ : state) {
    const int code = WarpByMotionField(src.get(), target, offsets, nullptr);
    if (code) state.SkipWithError("warp failed");
  }
  state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}
BENCHMARK(WarpFrame)->ArgName("inPlace")->Arg(0)->Arg(1)->UseRealTime()->Unit(
    benchmark::kMillisecond);

}  // namespace
