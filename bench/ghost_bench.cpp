// Ghost detection on the quarter-size copies of 12-megapixel frames, and the repairs of
// one large rectangle at full size.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "image/downscale.h"
#include "image/histogram.h"
#include "merge/ghosts/diff_map.h"
#include "merge/ghosts/diff_mask.h"
#include "merge/ghosts/ghost_rects.h"
#include "merge/ghosts/ghost_regions.h"
#include "merge/ghosts/hidden_light.h"
#include "merge/ghosts/over_region.h"
#include "merge/ghosts/reference_moment.h"
#include "merge/ghosts/region_blend.h"
#include "merge/ghosts/warp_repair.h"
#include "support/hdr_scene.h"
#include "support/test_offsets.h"
#include "support/test_plane.h"

namespace {

constexpr int kWidth = 4000, kHeight = 3000;
const int kSmallWidth = DownscaledSize(kWidth, 4), kSmallHeight = DownscaledSize(kHeight, 4);

void Check(int result) {
  if (result != QHDR_OK) std::abort();
}

// A frame of a burst through which a figure walks, with its copy and histogram.
struct Frame {
  Frame(const HdrScene& scene, double ev, double objectX) {
    SceneView view;
    view.ev = ev;
    view.object = true;
    view.objectX = objectX;
    view.objectY = kHeight * 0.5;
    view.noise = 1;
    view.noiseSeed = static_cast<uint32_t>(objectX);
    scene.Render(view, full.get());
    Check(DownscaleImage(full.get(), small.get(), 4, nullptr));
    mean = CalcMeanLuma(small->plane[0], kSmallWidth, kSmallHeight, small->pitch[0], hist, 1);
  }
  TestImage full{kWidth, kHeight, QVL_PAF_NV12, 0};
  TestImage small{kSmallWidth, kSmallHeight, QVL_PAF_YUV444P, 0};
  uint32_t hist[256];
  int mean;
};

struct Burst {
  HdrScene scene{kWidth, kHeight};
  Frame normal{scene, 0, 2000}, low{scene, -2, 2200}, over{scene, 2, 2400}, second{scene, 0, 2600};
};
Burst& TheBurst() {
  static Burst burst;
  return burst;
}

struct SmallMask : TestImage {
  SmallMask() : TestImage(kSmallWidth, kSmallHeight, QVL_PAF_GRAY, 0) {}
};

void DetectInMode3(benchmark::State& state) {
  Burst& burst = TheBurst();
  SmallMask diffMap, overMap;
  GhostRectList high, others, separate, overlapping;
  int64_t flag;
  for (auto _ : state) {
    separate.count = overlapping.count = 0;
    Check(DeghostDiffMap(burst.normal.small.get(), burst.second.small.get(), diffMap.get()));
    Check(ScaleDiffImg(diffMap.get(), burst.normal.small.get(), &high, &others, &flag));
    Check(AddOverGhost(burst.normal.small.get(), burst.over.small.get(), diffMap.get(),
                       overMap.get(), burst.normal.hist, burst.over.hist));
    Check(GhostRectsFromMask(overMap.get(), &separate, &overlapping, high));
  }
  state.counters["ghosts"] = high.count + others.count;
}
BENCHMARK(DetectInMode3)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

void DetectInMode4(benchmark::State& state) {
  Burst& burst = TheBurst();
  const auto scene = static_cast<uint32_t>(state.range(0));
  SmallMask diffMap, strength, faces, portrait, weight;
  PairGhosts ghosts;
  GhostRectList masked;
  for (auto _ : state) {
    LumTorrent lum = {};
    Check(CalcLumTorrent(burst.normal.small.get(), burst.low.small.get(), &lum, 8, nullptr));
    Check(CalcDiffMap(burst.normal.small.get(), burst.low.small.get(), diffMap.get(),
                      strength.get(), 4, lum, scene, nullptr));
    Check(SGR_BuildGhostMaps({burst.normal.small.get(), burst.low.small.get(), lum, int(scene)},
                             diffMap.get(), faces.get(), portrait.get(), weight.get(), &ghosts));
    SplitRectsByMaskCount(faces.get(), &ghosts.bright, &masked);
  }
  state.counters["ghosts"] = ghosts.bright.count + ghosts.others.count;
}
BENCHMARK(DetectInMode4)
    ->ArgName("scene")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

void ShowMomentInLow(benchmark::State& state) {
  Burst& burst = TheBurst();
  Frame& low = burst.low;
  uint8_t darken[256];
  MatchFrameHistLut(burst.normal.hist, low.hist, darken);
  TestImage shown(kWidth, kHeight, QVL_PAF_NV12, 0);
  for (auto _ : state) {
    Check(CopyImage(shown.get(), low.full.get()));
    Check(FillHiddenLights(burst.normal.full.get(), shown.get()));
    Check(TakeFigures(burst.normal.full.get(), shown.get(), darken));
  }
}
BENCHMARK(ShowMomentInLow)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

void MaskFrame(benchmark::State& state) {
  Burst& burst = TheBurst();
  Frame& frame = state.range(0) ? burst.over : burst.low;
  TestImage bgr(kSmallWidth, kSmallHeight, QVL_PAF_BGR24, 0);
  SmallMask weight, mask, diffMap, overMap;
  for (auto _ : state) {
    Check(construct_diffMask({burst.normal.small.get(), {burst.normal.mean, burst.normal.hist}},
                             bgr.get(), {frame.small.get(), {frame.mean, frame.hist}}, weight.get(),
                             mask.get(), diffMap.get(), overMap.get()));
  }
}
BENCHMARK(MaskFrame)
    ->ArgName("brighter")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

void MarkZigzag(benchmark::State& state) {
  Burst& burst = TheBurst();
  TestImage small(kSmallWidth, kSmallHeight, QVL_PAF_YUV444P, 0),
      out(kWidth, kHeight, QVL_PAF_GRAY, 0), scratch(kWidth, kHeight, QVL_PAF_NV12, 0);
  for (auto _ : state) {
    Check(ZigzagMask(burst.normal.full.get(), small.get(), 2, out.get(), scratch.get()));
  }
}
BENCHMARK(MarkZigzag)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

// One rectangle of 1024 x 1024 pixels around the figure.
constexpr Rect kRect = {1504, 992, 2528, 2016};

struct Crop : TestImage {
  explicit Crop(Frame& frame) : TestImage(Width(kRect), Height(kRect), QVL_PAF_NV12, 0) {
    Check(CopyImageRect(get(), nullptr, frame.full.get(), &kRect));
  }
};

void RepairCrop(benchmark::State& state) {
  Burst& burst = TheBurst();
  Crop normal(burst.normal), second(burst.second);
  TestImage mask(Width(kRect), Height(kRect), QVL_PAF_GRAY, 0);
  TestOffsets offsets(Width(kRect), Height(kRect));
  offsets.x()[500] = offsets.y()[500] = 50;
  mask.Fill([](int, int, int) { return 255; });
  for (auto _ : state) {
    Check(RepairWarpByRef(normal.get(), second.get(), mask.get(), offsets, burst.normal.hist,
                          burst.second.hist));
  }
  state.SetItemsProcessed(state.iterations() * Width(kRect) * Height(kRect));
}
BENCHMARK(RepairCrop)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

void BlendRegion(benchmark::State& state) {
  Burst& burst = TheBurst();
  TestImage ghosts(kWidth, kHeight, QVL_PAF_GRAY, 0);
  ghosts.Fill(
      [](int, int x, int y) { return x > 1700 && x < 2300 && y > 1200 && y < 1800 ? 255 : 0; });
  Crop out(burst.normal);
  const ExposurePair pair = {burst.normal.full.get(), burst.low.full.get(), {4, 9, 248, 120}, 0};
  for (auto _ : state) {
    Check(state.range(0) ? NoHigh_BlendLowImgRect(pair, ghosts.get(), kRect, out.get())
                         : High_BlendNormImgRect(pair, ghosts.get(), nullptr, kRect, out.get()));
  }
  state.SetItemsProcessed(state.iterations() * Width(kRect) * Height(kRect));
}
BENCHMARK(BlendRegion)
    ->ArgName("low")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

}  // namespace
