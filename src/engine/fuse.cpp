// Fuses the prepared frames into the output.
#include <algorithm>
#include <memory>

#include "engine/run.h"
#include "gpu/gpu_fusion.h"
#include "gpu/gpu_low_chroma.h"
#include "gpu/gpu_norm_low_over.h"
#include "merge/fusion.h"
#include "merge/gray_ops.h"
#include "merge/multires_fusion.h"

namespace {

void CollectMaps(const Run& run, Image* maps[kMaxRunFrames]) {
  for (int i = 0; i < run.inputCount; ++i) maps[i] = run.ghostMaskSmall[i].get();
}

// What the fusion needs beyond the frames.
void Complete(const Run& run, QHDR_FUSION_CTX* fusion) {
  fusion->refMapImage = run.portraitMask.get();
  std::copy_n(run.capture.params, kEngineParams, fusion->params);
}

// The frames have changed since the mask was made. Without a new one the old one
// serves.
void RefreshPortraitMask(Run& run) {
  (void)MaskPeople(run, run.smallImages[run.roles[0]].get(), FaceSource::kCaller);
}

// Three exposures on the CPU.
int FusePyramids(Run& run) {
  constexpr int kThirdBrighter = 1, kThirdDarker = 2;
  const int mode = run.inputMode == 7 ? kThirdDarker : kThirdBrighter;
  Image* maps[kMaxRunFrames];
  CollectMaps(run, maps);
  const std::unique_ptr<QHDR_FUSION_CTX, decltype(&DestroyFusionContext)> fusion(
      CreateFusionContext(run.mem, run.ocl, run.images, run.output, maps, kSmallShift, 0,
                          run.bitDepth, mode, run.capture.sceneType),
      &DestroyFusionContext);
  if (!fusion) return QHDR_ERR_NO_MEMORY;
  Complete(run, fusion.get());
  QHDR_TRY(FusionRun(fusion.get()));
  return FusionUV(fusion.get());
}

// Two exposures on the GPU.
int FuseGpuPyramids(Run& run) {
  constexpr int kTwoFrames = 3;
  Image* maps[kMaxRunFrames];
  CollectMaps(run, maps);
  const std::unique_ptr<QHDR_FUSION_CTX, decltype(&DestroyGpuFusionContext)> fusion(
      CreateGpuFusionContext(run.mem, run.ocl, run.images, run.ionFD, run.output, run.outIonFD,
                             maps, kSmallShift, 0, run.bitDepth, kTwoFrames, run.capture.sceneType),
      &DestroyGpuFusionContext);
  if (!fusion) return QHDR_ERR_NO_MEMORY;
  Complete(run, fusion.get());
  fusion->maskImage = run.workB.get();
  QHDR_TRY(GpuFusionRun(fusion.get()));
  return GpuFusionUV(fusion.get());
}

// A normal, a low and an over exposure on the GPU.
int FuseNormLowOver(Run& run) {
  RefreshPortraitMask(run);
  Image* ghostMap = run.warpWork.get();
  Image* portrait = run.workA.get();
  QHDR_TRY(EnlargeMask(run, *run.ghostMaskSmall[run.roles[1]], ghostMap));
  QHDR_TRY(GpuFusionNormLowOver(run.mem, run.ocl, run.images, run.ionFD, run.output, run.outIonFD,
                                run.roles, ghostMap, &run.runFaces.list, run.portraitMask.get()));
  QHDR_TRY(EnlargeMask(run, *run.portraitMask, portrait));  // empty without faces
  return GpuLowUVAdjust(run.mem, run.ocl, run.images, run.ionFD, run.output, run.outIonFD,
                        run.roles, ghostMap, portrait);
}

// A normal exposure and two darker ones, with weights of finer steps.
int FuseMultiRes(Run& run) {
  RefreshPortraitMask(run);
  Image* ghostMap = run.warpWork.get();
  Image* zigzag = run.workB.get();
  Image* portrait = run.workA.get();
  Upscale(run.ghostMaskSmall[run.roles[1]].get(), ghostMap, kSmallShift);
  Upscale(run.ghostMaskSmall[run.roles[4]].get(), zigzag, kSmallShift);
  Upscale(run.portraitMask.get(), portrait, kSmallShift);
  QHDR_TRY(MultiResFusionY(run.mem, run.ocl, run.images, run.output, run.roles, ghostMap, zigzag));
  return MultiResFusionUV(run.mem, run.ocl, run.images, run.output, run.roles, ghostMap, zigzag,
                          portrait);
}

int FuseByMode(Run& run) {
  switch (run.inputMode) {
    case 1:
      return FuseNormLowOver(run);
    case 4:
      return FuseGpuPyramids(run);
    case 5:
      return FuseMultiRes(run);
    case 6:
      // The brighter frame is missing: the reference takes its place.
      QHDR_TRY(CopyImage(run.Frame(2), run.Frame(0)));
      return run.tenBit() ? FusePyramids(run) : FuseNormLowOver(run);
    default:
      return FusePyramids(run);
  }
}

}  // namespace

int FusionStage(Run& run) {
  run.ocl->firstError = 0;
  QHDR_TRY(FuseByMode(run));
  return run.ocl->firstError;  // of a step that the GPU fusions went on after
}
