// The luminance adjustment of the GPU fusion: the host matches tones, kernels blend.
#include "gpu/gpu_fusion_steps.h"
#include "gpu/launch.h"
#include "image/downscale.h"
#include "merge/fusion/fusion_adjust.h"
#include "merge/fusion/fusion_blend.h"

namespace {

constexpr int kSubLevels = 4;

// The planes in the context's adjustWork. The host's come first, right behind the levels
// that it reads, so that one hand-over serves them all.
struct AdjustPlanes {
  Image map;         // the portrait map at this size
  GpuPlane matched;  // the blended level with the reference frame's tones
  int64_t hostSamples;
  GpuPlane luma[kSubLevels];
  GpuPlane fusedWeight[kSubLevels];
  GpuPlane matchedWeight[kSubLevels];
  int64_t samples;
};

// Without a block it only counts.
AdjustPlanes Carve(const QHDR_FUSION_CTX& ctx, int16_t* block) {
  AdjustPlanes planes = {};
  const auto take = [&](GpuPlane plane) {
    plane.data = block ? block + planes.samples : nullptr;
    planes.samples += int64_t{plane.pitch} * plane.height;
    return plane;
  };
  GpuPlane level = Level(ctx, kAdjLevel, nullptr);
  planes.matched = take(level);
  planes.map.format = QVL_PAF_GRAY;
  planes.map.width = level.width;
  planes.map.height = level.height;
  planes.map.pitch[0] = level.pitch;
  planes.map.plane[0] = reinterpret_cast<uint8_t*>(take(level).data);
  planes.hostSamples = planes.samples;
  for (int l = 0; l < kSubLevels; ++l) {
    planes.luma[l] = take(level);
    planes.fusedWeight[l] = take(level);
    planes.matchedWeight[l] = take(level);
    const int width = NextLevelSize(level.width);
    level = {nullptr, width, NextLevelSize(level.height), GpuPitch(width)};
  }
  return planes;
}

int MatchTones(const QHDR_FUSION_CTX& ctx, AdjustPlanes* planes, const GpuPlane& fused,
               const GpuPlane& reference) {
  const Image& portrait = *ctx.refMapImage;
  const GpuPlane& matched = planes->matched;
  const auto match = [&] {
    QHDR_TRY(DownscaleImage(&portrait, &planes->map, 1 << (kAdjLevel - ctx.mapShift), nullptr));
    QHDR_TRY(MatchFusedToReference(fused.data, reference.data, matched.data, fused.width,
                                   fused.height, fused.pitch));
    PullToReference(matched.data, reference.data, planes->map, fused.width, fused.height,
                    fused.pitch);
    return int{QHDR_OK};
  };
  const size_t span = (matched.data - fused.data + planes->hostSamples) * sizeof(int16_t);
  return UseOnHost(Handle(ctx), fused.data, span, [&] {
    return UseOnHost(Handle(ctx), portrait.plane[0], size_t(portrait.pitch[0]) * portrait.height,
                     match);
  });
}

int Weigh(const QHDR_FUSION_CTX& ctx, const AdjustPlanes& planes, const GpuPlane& fused) {
  Scratch<AdjustTables> tables(1);
  if (!tables) return QHDR_ERR_NO_MEMORY;
  BuildAdjustTables(tables.get());
  KernelTable matchedTable, fusedTable, portraitTable;
  QHDR_TRY(matchedTable.Open(Handle(ctx), tables[0].matched, kLuma12Entries));
  QHDR_TRY(fusedTable.Open(Handle(ctx), tables[0].fused, kLuma12Entries));
  QHDR_TRY(portraitTable.Open(Handle(ctx), tables[0].portrait, kLuma12Entries));
  return LaunchKernel(Handle(ctx), kWeighAdjusted, PixelGrid(fused.width, fused.height), kQueue,
                      planes.matched.data, fused.data, planes.map.plane[0],
                      planes.matchedWeight[0].data, planes.fusedWeight[0].data, matchedTable,
                      fusedTable, portraitTable, fused.pitch, planes.map.pitch[0], 12);
}

// Adds one of the two planes to the blend, which takes the place of the matched plane's
// weights.
int Blend(const OCLHandle* handle, const AdjustPlanes& planes, const GpuPlane& source,
          const GpuPlane* weight) {
  const GpuPlane* luma = planes.luma;
  const GpuPlane* blended = planes.matchedWeight;
  const bool first = weight == blended;
  constexpr int kTop = kSubLevels - 1;
  QHDR_TRY(GpuCopyPlaneS16(handle, source, luma[0]));
  for (int l = 0; l < kTop; ++l) QHDR_TRY(GpuPyrDown5_16(handle, luma[l], luma[l + 1]));
  for (int l = 0; l < kTop; ++l) {
    QHDR_TRY(GpuPyrBlendLevel16(handle, luma[l + 1], luma[l], weight[l], blended[l], first));
  }
  return GpuPyrBlendTop16(handle, luma[kTop], weight[kTop], blended[kTop], first);
}

int BlendAll(const OCLHandle* handle, const AdjustPlanes& planes, const GpuPlane& fused) {
  for (const GpuPlane* weight : {planes.fusedWeight, planes.matchedWeight}) {
    for (int l = 1; l < kSubLevels; ++l) {
      QHDR_TRY(GpuPyrDown5_16(handle, weight[l - 1], weight[l]));
    }
  }
  QHDR_TRY(Blend(handle, planes, planes.matched, planes.matchedWeight));
  QHDR_TRY(Blend(handle, planes, fused, planes.fusedWeight));
  const GpuPlane* blended = planes.matchedWeight;
  for (int l = kSubLevels - 1; l > 0; --l) {
    QHDR_TRY(GpuPyrUpAdd16(handle, blended[l], blended[l - 1]));
  }
  const int16_t* adjusted = planes.luma[0].data;
  const WorkGrid grid = QuadGrid(fused.width, fused.height);
  QHDR_TRY(LaunchKernel(handle, kClampAdjusted, grid, kQueue, blended[0].data, fused.data, adjusted,
                        fused.pitch, fused.pitch, 12));
  return LaunchKernel(handle, kTakeAdjusted, grid, kQueue, adjusted, fused.data, fused.pitch,
                      fused.pitch, 12, 256);
}

int MapTones(const QHDR_FUSION_CTX& ctx, const AdjustPlanes& planes, const GpuPlane& fused) {
  uint16_t tones[kLuma12Entries];
  BuildToneTable(ctx.params, tones);
  KernelTable table;
  QHDR_TRY(table.Open(Handle(ctx), tones, kLuma12Entries));
  return LaunchKernel(Handle(ctx), kToneLevel3, PixelGrid(fused.width, fused.height), kQueue,
                      fused.data, planes.map.plane[0], table, fused.pitch, planes.map.pitch[0],
                      kLuma12Entries - 1, 128, 8);
}

}  // namespace

int64_t AdjustWorkSamples(const QHDR_FUSION_CTX& ctx) { return Carve(ctx, nullptr).samples; }

int GpuAdjustLuminance(const QHDR_FUSION_CTX& ctx) {
  AdjustPlanes planes = Carve(ctx, ctx.adjustWork);
  const GpuPlane fused = Blended(ctx, kAdjLevel);
  QHDR_TRY(MatchTones(ctx, &planes, fused, Luma(ctx, kAdjLevel)));
  QHDR_TRY(Weigh(ctx, planes, fused));
  QHDR_TRY(BlendAll(Handle(ctx), planes, fused));
  return MapTones(ctx, planes, fused);
}
