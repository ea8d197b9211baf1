// Fuses the prepared frames into the output.
#include <algorithm>
#include <cmath>
#include <memory>

#include "engine/steps.h"
#include "gpu/gpu_brighten.h"
#include "gpu/gpu_fusion.h"
#include "gpu/gpu_low_chroma.h"
#include "gpu/gpu_norm_low_over.h"
#include "image/histogram.h"
#include "image/plane_ops.h"
#include "merge/fusion.h"
#include "merge/gray_ops.h"
#include "merge/multires_fusion.h"

namespace {

// Where the burst has no brighter frame, the reference stands in for it.
const Frame& Brightest(const Run& run) { return run.over ? run.over : run.reference; }

// What the fusion needs beyond the frames.
void Complete(const Run& run, QHDR_FUSION_CTX* fusion) {
  fusion->refMapImage = run.people.portraits.get();
  std::copy_n(run.capture.params, kEngineParams, fusion->params);
}

// Three exposures on the CPU. `mode` says what the third one is, as in merge/fusion.h.
int FuseThree(const Run& run, const Frame& third, int mode) {
  Image* const frames[] = {run.reference.image, run.low.image, third.image};
  Image* const maps[] = {run.reference.trust.get(), run.low.trust.get(), third.trust.get()};
  const std::unique_ptr<QHDR_FUSION_CTX, decltype(&DestroyFusionContext)> fusion(
      CreateFusionContext(run.ocl, frames, run.output, maps, kSmallShift, 0, run.bitDepth, mode,
                          run.capture.sceneType),
      &DestroyFusionContext);
  if (!fusion) return QHDR_ERR_NO_MEMORY;
  Complete(run, fusion.get());
  QHDR_TRY(FusionRun(fusion.get()));
  return FusionUV(fusion.get());
}

// The more of the reference is clipped, and the less the low exposure has bright
// areas of its own, the more the low one is brightened. In 1/256.
int BrightenGain(const Image& reference, const Image& low) {
  const auto pixels = static_cast<float>(low.width * low.height);
  const float bright = static_cast<float>(CountAbove(low, 220)) / pixels;
  const float clipped = static_cast<float>(CountAbove(reference, 249)) / pixels;
  const float gain = 1 + std::sqrt(clipped) * std::exp(-10 * std::pow(bright, 0.7f));
  return SaturateToInt(gain * 256 + 0.5f);
}

}  // namespace

int FuseWithOver(Run& run) { return FuseThree(run, Brightest(run), 1); }

int FuseWithMiddle(Run& run) { return FuseThree(run, run.middle, 2); }

int FuseWithOverOnGpu(Run& run) {
  const Frame& over = Brightest(run);
  Image* ghostMap = run.workFrame.get();
  Image* plane = run.workPlane.get();  // the brightened low exposure, then portraits
  QHDR_TRY(GpuBrightenLowOverY(run.ocl, over.image, over.fd, ghostMap, run.low.image, run.low.fd,
                               plane, BrightenGain(*run.reference.small, *run.low.small), 128, 8));
  Image* const frames[] = {run.reference.image, run.low.image, over.image, plane,
                           run.clippedEdges.get()};
  const uint32_t fds[] = {uint32_t(run.reference.fd), uint32_t(run.low.fd), uint32_t(over.fd), 0,
                          0};
  const int32_t roles[] = {0, 1, 2, 0, 0, 0, 0, 3, 4};
  run.ocl->firstError = 0;
  QHDR_TRY(EnlargeMask(run, *run.low.trust, ghostMap));
  QHDR_TRY(GpuFusionNormLowOver(run.ocl, frames, fds, run.output, run.outputFd, roles, ghostMap,
                                &run.people.found.list, run.people.portraits.get()));
  QHDR_TRY(EnlargeMask(run, *run.people.portraits, plane));  // empty without faces
  QHDR_TRY(GpuLowUVAdjust(run.ocl, frames, fds, run.output, run.outputFd, roles, ghostMap, plane));
  return run.ocl->firstError;  // of a step that the GPU fusions went on after
}

int FuseWithMiddleFinely(Run& run) {
  const auto enlarge = [&](const SvmImageGuard& mask, ImageGuard* full) -> int {
    QHDR_TRY(CreateImage(full->out(), run.output->width, run.output->height, QVL_PAF_GRAY));
    Upscale(mask.get(), full->get(), kSmallShift);
    return QHDR_OK;
  };
  ImageGuard low, middle, portraits;
  QHDR_TRY(enlarge(run.low.trust, &low));
  QHDR_TRY(enlarge(run.middle.trust, &middle));
  QHDR_TRY(enlarge(run.people.portraits, &portraits));
  Image* const frames[] = {run.reference.image, run.middle.image, run.low.image};
  const int32_t roles[] = {0, 2, 0, 0, 1};
  QHDR_TRY(MultiResFusionY(run.ocl, frames, run.output, roles, low.get(), middle.get()));
  return MultiResFusionUV(run.ocl, frames, run.output, roles, low.get(), middle.get(),
                          portraits.get());
}

int FusePair(Run& run) {
  constexpr int kTwoFrames = 3;
  QHDR_TRY(CreatePlane(run, &run.clippedEdges));  // 10-bit runs mark none
  Image* const frames[] = {run.reference.image, run.low.image};
  const uint32_t fds[] = {uint32_t(run.reference.fd), uint32_t(run.low.fd)};
  Image* const maps[] = {run.reference.trust.get(), run.low.trust.get()};
  const std::unique_ptr<QHDR_FUSION_CTX, decltype(&DestroyGpuFusionContext)> fusion(
      CreateGpuFusionContext(run.ocl, frames, fds, run.output, run.outputFd, maps, kSmallShift, 0,
                             run.bitDepth, kTwoFrames, run.capture.sceneType),
      &DestroyGpuFusionContext);
  if (!fusion) return QHDR_ERR_NO_MEMORY;
  Complete(run, fusion.get());
  fusion->maskImage = run.clippedEdges.get();
  run.ocl->firstError = 0;
  QHDR_TRY(GpuFusionRun(fusion.get()));
  QHDR_TRY(GpuFusionUV(fusion.get()));
  return run.ocl->firstError;  // of a step that the GPU fusions went on after
}
