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
  kResizePlane = 22,
  kMixChroma = 23,
  kHalveLuma = 24,
  kStrengthenLowChroma = 27,
  kChromaWeights = 40,
  kBrightestAround = 45,
  kSubtractEnlarged = 68,
  kResizeLuma = 73,
  kResizeChroma = 74
};

enum OclMemoryMode : uint32_t {
  kImportFrames = 1,  // frames and output are camera buffers, imported for each call
  kCopiedFrames = 2   // they are SvmImages
};

struct OCLHandle {
  void* mem;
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
OCLHandle* CreateHdrOcl(void* mem, uint32_t flag);

// Waits for the queue and frees everything, the device with the last handle.
// Release all SvmImages first. Returns 0.
int DestroyHdrOcl(OCLHandle* handle);

void SetOclMemoryMode(OCLHandle* handle, uint32_t mode);
