// What the files of the GPU exposure fusion share.
#pragma once

#include <cstdint>

#include "gpu/gpu_pyramid.h"
#include "merge/fusion/fusion.h"

inline OCLHandle* Handle(const QHDR_FUSION_CTX& ctx) { return static_cast<OCLHandle*>(ctx.owner); }

// The fusion goes on after a failure; the drivers look for it at the end.
inline void KeepError(const QHDR_FUSION_CTX& ctx, int code) {
  if (!Handle(ctx)->firstError) Handle(ctx)->firstError = code;
}

inline GpuPlane Level(const QHDR_FUSION_CTX& ctx, int l, int16_t* plane) {
  return {plane, ctx.levelWidth[l], ctx.levelHeight[l], ctx.levelPitch[l]};
}
inline GpuPlane Weight(const QHDR_FUSION_CTX& ctx, int l, int frame) {
  return Level(ctx, l, ctx.levelFrame[l][frame]);
}
inline GpuPlane Luma(const QHDR_FUSION_CTX& ctx, int l) { return Level(ctx, l, ctx.levelOut[l]); }
// The blended level takes the place of the last frame's weights.
inline GpuPlane Blended(const QHDR_FUSION_CTX& ctx, int l) {
  return Weight(ctx, l, ctx.frameCount - 1);
}

// The row pitch of GPU levels: four samples an item.
inline int GpuPitch(int width) { return (width + 3) & ~3; }

inline int SampleBytes(const QHDR_FUSION_CTX& ctx) { return ctx.bitDepth == 8 ? 1 : 2; }
// A pitch or offset of a frame, as kernels take it.
inline int InSamples(const QHDR_FUSION_CTX& ctx, int bytes) { return bytes / SampleBytes(ctx); }

inline int Kernel(const QHDR_FUSION_CTX& ctx, int for8Bits, int for16Bits) {
  return ctx.bitDepth == 8 ? for8Bits : for16Bits;
}

// Opens a weight table of the context.
[[nodiscard]] inline int OpenTable(const QHDR_FUSION_CTX& ctx, const int16_t* table,
                                   KernelTable* out) {
  return out->Open(Handle(ctx), table, 1 << ctx.bitDepth);
}

// Blend a frame's level: adds its weighted detail beyond the coarser level, or the level
// itself for the coarsest. The first frame replaces what `blended` holds.
[[nodiscard]] int GpuPyrBlendLevel16(const OCLHandle* handle, const GpuPlane& coarse,
                                     const GpuPlane& fine, const GpuPlane& weight,
                                     const GpuPlane& blended, bool first);
[[nodiscard]] int GpuPyrBlendTop16(const OCLHandle* handle, const GpuPlane& luma,
                                   const GpuPlane& weight, const GpuPlane& blended, bool first);
// fine += coarse, doubled.
[[nodiscard]] int GpuPyrUpAdd16(const OCLHandle* handle, const GpuPlane& coarse,
                                const GpuPlane& fine);

// Samples that GpuAdjustLuminance needs in the context's adjustWork, which must follow
// the levels that it works on.
int64_t AdjustWorkSamples(const QHDR_FUSION_CTX& ctx);

// Moves the blended kAdjLevel towards the reference frame's, as AdjustLuminance does on
// the CPU. Returns 0, 4 or another failed step's code.
[[nodiscard]] int GpuAdjustLuminance(const QHDR_FUSION_CTX& ctx);
