#include "gpu/gpu_fusion.h"
#include "gpu/gpu_fusion_steps.h"
#include "gpu/svm_image.h"

namespace {

// Places all planes of the pyramid; without a block it only counts their samples.
int64_t Carve(QHDR_FUSION_CTX* ctx, int16_t* block) {
  int64_t used = 0;
  const auto take = [&](int64_t samples) {
    int16_t* plane = block ? block + used : nullptr;
    used += samples;
    return plane;
  };
  for (int l = 0; l < ctx->levelCount; ++l) {
    // Some kernels write lines in pairs.
    const int64_t samples = int64_t{ctx->levelPitch[l]} * ((ctx->levelHeight[l] + 1) & ~1);
    for (int i = 0; i < ctx->frameCount; ++i) ctx->levelFrame[l][i] = take(samples);
    ctx->levelOut[l] = take(samples);
    if (l == kAdjLevel) ctx->adjustWork = take(AdjustWorkSamples(*ctx));
  }
  return used;
}

}  // namespace

QHDR_FUSION_CTX* CreateGpuFusionContext(OCLHandle* owner, const FusionInput& input) {
  QHDR_FUSION_CTX* ctx = NewFusionContext(input);
  if (!ctx) return nullptr;
  ctx->owner = owner;
  ctx->levelPitch[0] = InSamples(*ctx, ctx->out->pitch[0]);
  for (int l = 1; l < ctx->levelCount; ++l) ctx->levelPitch[l] = GpuPitch(ctx->levelWidth[l]);

  ctx->pyrBlock = static_cast<int16_t*>(
      SvmAllocForKernels(Carve(ctx, nullptr) * static_cast<int64_t>(sizeof(int16_t))));
  if (!ctx->pyrBlock) {
    FreeFusionContext(ctx);
    return nullptr;
  }
  Carve(ctx, ctx->pyrBlock);
  return ctx;
}

void DestroyGpuFusionContext(QHDR_FUSION_CTX* ctx) {
  if (!ctx) return;
  openCL.clFinish(Handle(*ctx)->manager->queue);  // after a failure, kernels may still run
  SvmFree(ctx->pyrBlock);
  FreeFusionContext(ctx);
}
