#include "gpu/gpu_low_chroma.h"

#include <cmath>

#include "gpu/gpu_pyramid.h"
#include "platform/memory.h"

namespace {

constexpr int kLevels = 256;
constexpr int kAgrees = 128;  // in ghost maps

// Weights of 4096 by luma, one table for each frame.
struct WeightTables {
  int32_t norm[kLevels], low[kLevels], over[kLevels];
};

void FillBell(int32_t table[kLevels], float centre) {
  for (int i = 0; i < kLevels; ++i) {
    const float x = (float(i) - centre) / 50.91082f;
    table[i] = static_cast<int32_t>(4095.0f * std::exp(-x * x) + 0.5f);
  }
}

// By a frame's own luma: most in the middle of its range, nothing where it clips
// or, for the low frame, is too dark.
void FillExposureWeights(WeightTables* tables) {
  FillBell(tables->norm, 128);
  FillBell(tables->low, 148);
  FillBell(tables->over, 128);
  for (int k = 0; k < 8; ++k) {
    tables->norm[248 - k] = (k * tables->norm[248 - k] + 4) >> 3;
    tables->over[248 - k] = (k * tables->over[248 - k] + 4) >> 3;
    tables->low[8 + k] = (k * tables->low[8 + k] + 4) >> 3;
    tables->norm[248 + k] = tables->over[248 + k] = tables->low[k] = 0;
  }
}

int32_t Ramp(int from, int start, int end, int to, int at) {
  if (at <= start) return from;
  if (at >= end) return to;
  return from + (to - from) * (at - start) / (end - start);
}

// The same for places: the over frame serves the darkest only, and the low one all but them.
void FillPlaceWeights(WeightTables* tables) {
  for (int i = 0; i < kLevels; ++i) {
    tables->norm[i] = i < 128 ? Ramp(2048, 0, 64, 4096, i) : Ramp(4096, 192, 224, 0, i);
    tables->low[i] = Ramp(0, 16, 32, 4096, i);
    tables->over[i] = Ramp(4096, 32, 64, 0, i);
  }
}

// A work plane as an 8-bit plane of half the frame's size.
uint8_t* HalfPlane(int16_t* workPlane) { return reinterpret_cast<uint8_t*>(workPlane); }

}  // namespace

int GpuResizePlaneU8(OCLHandle* handle, uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                     int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                     int32_t dstPitch) {
  return LaunchKernel(handle, kResizePlane, PixelGrid(dstWidth, dstHeight), kQueue, src, dst,
                      srcWidth, srcHeight, srcPitch, dstWidth, dstHeight, dstPitch);
}

int GpuLowUVAdjust(OCLHandle* handle, const NormLowOver& frames, const FrameBuffer& outBuffer,
                   Image* ghost, Image* face) {
  const GpuWorkStorage& work = handle->work;
  const Image& norm = *frames.norm.image;
  const Image& low = *frames.low.image;
  const Image& over = *frames.over.image;
  const Image* out = outBuffer.image;
  if (work.levelCount < 2 || work.level[0].width < norm.width ||
      work.level[0].height < norm.height) {
    return QHDR_ERR_NO_MEMORY;
  }
  // One pitch and one chroma offset serve all frames in the kernels.
  for (const Image* frame : {&low, &over}) {
    if (frame->pitch[1] != out->pitch[1] || ChromaOffset(*frame) != ChromaOffset(norm)) {
      return kGpuUnsupported;
    }
  }
  const int width = norm.width / 2;
  const int height = norm.height / 2;
  const int pitch = width;
  const WorkGrid grid = PixelGrid(width, height);

  uint8_t* const halfNorm = HalfPlane(work.level[0].weight[0]);
  uint8_t* const halfLow = HalfPlane(work.level[0].weight[1]);
  uint8_t* const halfOver = HalfPlane(work.level[0].weight[2]);
  uint8_t* const halfFace = HalfPlane(work.level[0].image);
  uint8_t* const halfGhost = HalfPlane(work.level[1].image);
  uint8_t* const halfFused = halfFace;  // once the weights are made
  int16_t* const* const weight = work.level[1].weight;
  const auto fill = [&](uint8_t* plane, int value) {
    const int64_t bytes = int64_t{pitch} * height;
    return UseOnHost(handle, plane, bytes, [&] { return MMemSet(plane, value, bytes), 0; });
  };
  if (!ghost) QHDR_TRY(fill(halfGhost, kAgrees));
  if (!face) QHDR_TRY(fill(halfFace, 0));

  WeightTables own, place;
  FillExposureWeights(&own);
  FillPlaceWeights(&place);
  KernelTable normTable, lowTable, overTable, normPlace, lowPlace, overPlace;
  QHDR_TRY(normTable.Open(handle, own.norm, kLevels));
  QHDR_TRY(lowTable.Open(handle, own.low, kLevels));
  QHDR_TRY(overTable.Open(handle, own.over, kLevels));
  QHDR_TRY(normPlace.Open(handle, place.norm, kLevels));
  QHDR_TRY(lowPlace.Open(handle, place.low, kLevels));
  QHDR_TRY(overPlace.Open(handle, place.over, kLevels));

  SvmHandOver shared(handle);
  KernelFrame normFrame, lowFrame, overFrame, result;
  QHDR_TRY(normFrame.Open(&shared, frames.norm, KernelFrame::kLumaAndChroma));
  QHDR_TRY(lowFrame.Open(&shared, frames.low, KernelFrame::kLumaAndChroma));
  QHDR_TRY(overFrame.Open(&shared, frames.over, KernelFrame::kLumaAndChroma));
  QHDR_TRY(result.Open(&shared, outBuffer, KernelFrame::kLumaAndChroma));
  if (ghost) {
    shared.Give(*ghost);
    QHDR_TRY(GpuResizePlaneU8(handle, ghost->plane[0], norm.width, norm.height, ghost->pitch[0],
                              halfGhost, width, height, pitch));
  }
  if (face) {
    shared.Give(*face);
    QHDR_TRY(GpuResizePlaneU8(handle, face->plane[0], norm.width, norm.height, face->pitch[0],
                              halfFace, width, height, pitch));
  }

  QHDR_TRY(LaunchKernel(handle, kChromaWeights, grid, kQueue, normFrame, lowFrame, overFrame,
                        halfNorm, halfLow, halfOver, halfGhost, halfFace, weight[0], weight[1],
                        weight[2], normTable, lowTable, overTable, normPlace, lowPlace, overPlace,
                        norm.pitch[0], low.pitch[0], over.pitch[0], pitch, 8));
  QHDR_TRY(LaunchKernel(handle, kHalveLuma, grid, kQueue, result, ChromaOffset(*out), halfFused,
                        out->pitch[0], pitch));
  const void* faceMap = face ? face->plane[0] : halfFused;
  QHDR_TRY(LaunchKernel(handle, kStrengthenLowChroma, grid, kQueue, halfFused, halfLow, lowFrame,
                        ChromaOffset(low), faceMap, width, height, pitch, low.pitch[1],
                        face ? face->pitch[0] : 0));
  QHDR_TRY(LaunchKernel(handle, kMixChroma, grid, kWait, normFrame, lowFrame, overFrame, result,
                        ChromaOffset(norm), ChromaOffset(*out), weight[0], weight[1], weight[2],
                        width, height, out->pitch[1], pitch));
  return shared.Return();
}
