// One engine's way to the GPU: the built kernels and what its stages keep
// between launches.
#pragma once

#include <cstdint>

#include "gpu/ocl_manager.h"
#include "gpu/work_storage.h"

constexpr int kHdrKernelCount = 85;

// What the launched kernels do; number n is HDRFUNC_n in kernels/*.cl.
enum HdrKernel {
  kBrightenTwoFrames = 0,
  kEnlargeBy4 = 1,
  kEnlargeBy2 = 2,
  kWarpFrame = 6,
  kMixByMask = 9,
  kCopyFrame = 10,
  kRecolourNV12 = 11,
  kRecolourNV21 = 12,
  kPyrDown3 = 14,
  kPyrDown5 = 15,
  kWidenPlane = 16,
  kScaleLevel = 19,
  kRepairLevel3 = 21,
  kResizePlane = 22,
  kMixChroma = 23,
  kHalveLuma = 24,
  kCountLuma = 25,
  kMapTones = 26,
  kStrengthenLowChroma = 27,
  kWeighFour = 28,
  kCopyPlane = 30,
  kBlendCoarsest = 33,
  kBlendLevel = 34,
  kCollapseLevel = 35,
  kChromaWeights = 40,
  kResizePlane16 = 43,
  kRepairLuma = 44,
  kBrightestAround = 45,
  kAddDetail = 46,
  kAddCoarsest = 47,
  kAddExpanded = 48,
  kStoreLuma8 = 49,
  kStoreLuma16 = 50,
  kTo12Bits = 51,
  kWeighThree16 = 52,
  kWeighThree8 = 53,
  kWeighPair16 = 54,
  kWeighPair8 = 55,
  kHalveFrame16 = 56,
  kHalveFrame8 = 57,
  kHalveFused16 = 58,
  kHalveFused8 = 59,
  kFollowLuma = 60,
  kStoreThreeChroma16 = 62,
  kStoreThreeChroma8 = 63,
  kStorePairChroma16 = 64,
  kStorePairChroma8 = 65,
  kWeighThreeChroma = 66,
  kWeighPairChroma = 67,
  kSubtractEnlarged = 68,
  kToneLevel3 = 72,
  kResizeLuma = 73,
  kResizeChroma = 74,
  kWeighAdjusted = 76,
  kClampAdjusted = 77,
  kTakeAdjusted = 78,
  kProtectHighlights8 = 79,
  kProtectHighlights16 = 80,
  kWeighPairByColour8 = 81,
  kWeighPairByColour16 = 82,
  kWeighPairChromaByColour = 83,
  kFollowLumaInPair = 84
};

enum OclMemoryMode : uint32_t {
  kImportFrames = 1,  // frames and output are camera buffers, imported for each call
  kCopiedFrames = 2   // they are SvmImages
};

struct OCLHandle {
  OCLMgr* manager;
  int32_t kernelCount;
  cl_program program;
  cl_kernel* kernels;   // entry n is HDRFUNC_n
  GpuWorkStorage work;  // reserved by the fusion that needs it
  cl_mem computeUnitBuffer;
  cl_mem largeBuffer;
  uint32_t memoryMode;  // OclMemoryMode
  // The first failure of a fusion step that goes on after it; the drivers clear
  // and read it.
  int32_t firstError;
};

// Opens the device on first use and builds the kernels. Returns null after
// logging what failed. Pins the calling thread to processors 4 and above where
// the machine has more than four. The flag has no effect.
OCLHandle* CreateHdrOcl(uint32_t flag);

// Waits for the queue and frees everything, the device with the last handle.
// Release all SvmImages first. Returns 0.
int DestroyHdrOcl(OCLHandle* handle);

void SetOclMemoryMode(OCLHandle* handle, uint32_t mode);
