// Faces and people in a 12-megapixel frame.
#include <benchmark/benchmark.h>

#include "face/face_detector.h"
#include "face/mask/face_mask.h"
#include "face/model_runner.h"
#include "face/portrait.h"
#include "support/test_plane.h"

namespace {

constexpr int kWidth = 4000, kHeight = 3000;

void DetectFaces(benchmark::State& state) {
  TestImage frame(kWidth, kHeight, QVL_PAF_NV21);
  frame.FillNoise(1, 256);
  for (auto _ : state) {
    FaceDetectHandle* detector = nullptr;
    const FaceDetectResult* faces = nullptr;
    if (FaceDetect_Create(&detector, 10) ||
        FaceDetect_Process(detector, kAllOrientations, kFaceDetectCheck, FaceMode::kSingle,
                           frame.get(), &faces, nullptr, nullptr)) {
      state.SkipWithError("detection failed");
    }
    FaceDetect_Release(detector);
  }
}
BENCHMARK(DetectFaces)->Unit(benchmark::kMillisecond);

void SegmentPortrait(benchmark::State& state) {
  TestImage frame(kWidth, kHeight, QVL_PAF_NV21), mask(kWidth / 4, kHeight / 4, QVL_PAF_GRAY);
  frame.FillNoise(1, 256);
  ModelRunner* runner = nullptr;
  if (ModelRunner_Create(kPortraitModel, &runner)) state.SkipWithError("no model");
  for (auto _ : state) {
    if (SegmentPortrait(frame.get(), mask.get(), 1, runner)) {
      state.SkipWithError("segmentation failed");
    }
  }
  ModelRunner_Destroy(&runner);
}
BENCHMARK(SegmentPortrait)->Unit(benchmark::kMillisecond);

// On a small copy of the frame, as fusing does it.
void OutlineFaces(benchmark::State& state) {
  TestImage picture(kWidth / 4, kHeight / 4, QVL_PAF_BGR24);
  TestImage mask(kWidth / 4, kHeight / 4, QVL_PAF_GRAY);
  picture.FillNoise(1, 256);
  const int count = static_cast<int>(state.range(0));
  std::vector<Rect> rects;
  for (int i = 0; i < count; ++i) {
    const int left = 60 + i % 5 * 180, top = 100 + i / 5 * 300;
    rects.push_back({left, top, left + 100, top + 120});
  }
  const std::vector<int64_t> upright(count);
  const QFMS_FACES faces = {rects.data(), upright.data(), nullptr, count};
  for (auto _ : state) {
    QFMS_HANDLE* handle = nullptr;
    if (QFMS_Create(&handle) || QFMS_FaceMaskExtract(handle, picture.get(), &faces, mask.get())) {
      state.SkipWithError("no masks");
    }
    QFMS_Destroy(handle);
  }
}
BENCHMARK(OutlineFaces)->Arg(1)->Arg(3)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
