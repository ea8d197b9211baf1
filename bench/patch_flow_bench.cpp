// Dense alignment of 12-megapixel frames.
#include <benchmark/benchmark.h>

#include "image/histogram.h"
#include "registration/motion_field.h"
#include "registration/patch_flow.h"
#include "support/hdr_scene.h"
#include "support/test_offsets.h"
#include "support/test_plane.h"

namespace {

constexpr int kWidth = 4000;
constexpr int kHeight = 3000;

// Two frames of one scene, as they are after the global alignment: a small shift is
// left, and an object has moved.
struct FramePair {
  explicit FramePair(double secondEv)
      : reference(kWidth, kHeight, QVL_PAF_NV12), frame(kWidth, kHeight, QVL_PAF_NV12) {
    const HdrScene scene(kWidth, kHeight);
    scene.Render({.noise = 2, .object = true, .objectX = 1500, .objectY = 1500}, reference.get());
    scene.Render({.ev = secondEv,
                  .shiftX = 3,
                  .shiftY = -2,
                  .noise = 2,
                  .noiseSeed = 2,
                  .object = true,
                  .objectX = 1540,
                  .objectY = 1510},
                 frame.get());
  }

  TestImage reference, frame;
  TestOffsets offsets{kWidth, kHeight};
};

void LocalAlign(benchmark::State& state) {
  FramePair pair(-2);
  uint32_t histRef[256], histFrame[256];
  const auto mean = [](Image& image, uint32_t* hist) {
    return CalcMeanLuma(image.plane[0], image.width, image.height, image.pitch[0], hist, 4);
  };
  const int meanRef = mean(*pair.reference, histRef);
  const int meanFrame = mean(*pair.frame, histFrame);
  for (auto _ : state) {
    if (LocalAlignTask(pair.reference.get(), pair.frame.get(), {meanRef, histRef},
                       {meanFrame, histFrame}, &pair.offsets)) {
      state.SkipWithError("failed");
    }
  }
  state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}

void MotionField(benchmark::State& state) {
  FramePair pair(0);
  for (auto _ : state) {
    if (CalcMotionField(pair.reference.get(), pair.frame.get(), &pair.offsets, nullptr, 0, 1, 16)) {
      state.SkipWithError("failed");
    }
  }
  state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}

BENCHMARK(LocalAlign)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(MotionField)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
