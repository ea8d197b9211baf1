// One engine's way to the GPU: the built kernels and what its stages keep
// between launches.
#pragma once

#include <cstdint>

#include "gpu/ocl_manager.h"

constexpr int kHdrKernelCount = 85;

enum OclMemoryMode : uint32_t {
  kImportFrames = 1,  // frames and output are camera buffers, imported for each call
  kCopiedFrames = 2   // they are SvmImages
};

// Planes that the fusion of three frames keeps between captures of one size: 16
// bits a sample unless stated, in shared virtual memory. Level l + 1 has half the
// size of level l, rounded up.
struct GpuWorkStorage {
  void* histogram;      // 1024 counters of 32 bits
  void* toneCurve;      // 1024 values of 32 bits
  void*** planeSets;    // [level][plane], kPlanesPerSet of each level's size
  void** planeList;     // [level], one more
  int32_t* width;       // [level]
  int32_t* height;      // [level]
  int32_t* pitch;       // [level], in samples
  void* levelThree[3];  // copies of level 3: normal, low and over frame
  uint32_t levelCount;
};
constexpr int kPlanesPerSet = 4;

struct OCLHandle {
  void* mem;
  OCLMgr* manager;
  int32_t kernelCount;
  cl_program program;
  cl_kernel* kernels;  // entry n is HDRFUNC_n
  GpuWorkStorage work;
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

// Provides handle->work for frames of this size; what is there already is kept
// when the size is the same. Returns 0 or 4, then with no storage.
[[nodiscard]] int ReserveGpuWorkStorage(OCLHandle* handle, int width, int height);
