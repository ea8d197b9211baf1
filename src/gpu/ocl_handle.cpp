#include "gpu/ocl_handle.h"

#include <cstdio>
#include <mutex>

#include "gpu/kernel_program.h"
#include "gpu/ocl_loader.h"
#include "image/result.h"
#include "platform/log.h"
#include "platform/memory.h"
#include "platform/system.h"

namespace {

constexpr char kTag[] = "CL_DEBUG_LOG";
constexpr size_t kBytesPerComputeUnit = 1024;
constexpr size_t kLargeBufferBytes = 4000000;

std::mutex managerLock;
int managerUsers = 0;

// The device serves all engines of the process. It outlives the one that opened
// it, so it takes nothing from that engine's memory context.
OCLMgr* AcquireManager(uint32_t flag) {
  std::lock_guard guard(managerLock);
  if (!hOCLMgr) {
    hOCLMgr = CreateOclManager(flag);
    __android_log_print(kLogInfo, kTag, "2--hOCLMgr: %p\n", hOCLMgr);
  }
  if (hOCLMgr) ++managerUsers;
  return hOCLMgr;
}

void ReleaseManager() {
  std::lock_guard guard(managerLock);
  if (--managerUsers > 0) return;
  DestroyOclManager(hOCLMgr);
  hOCLMgr = nullptr;
}

int CreateKernels(OCLHandle* handle) {
  for (int n = 0; n < kHdrKernelCount; ++n) {
    char name[16];
    std::snprintf(name, sizeof name, "HDRFUNC_%d", n);
    if (const int code = zqvGetKernel(handle->program, name, &handle->kernels[n])) {
      __android_log_print(kLogError, kTag, "%d zqvGetKernel %d\n", n, code);
      return code;
    }
  }
  return 0;
}

int CreateBuffer(const OCLMgr* manager, size_t bytes, cl_mem* buffer) {
  cl_int code = CL_SUCCESS;
  *buffer = openCL.clCreateBuffer(manager->context, CL_MEM_READ_WRITE, bytes, nullptr, &code);
  if (!code && !*buffer) code = CL_INVALID_VALUE;
  if (code) __android_log_print(kLogError, kTag, "clBuffer alloc failed! %d\n", code);
  return code;
}

int SetUp(OCLHandle* handle) {
  handle->kernels =
      static_cast<cl_kernel*>(MMemAlloc(nullptr, kHdrKernelCount * sizeof(cl_kernel)));
  if (!handle->kernels) {
    __android_log_print(kLogError, kTag, "cl_kernel alloc failed!\n");
    return QHDR_ERR_NO_MEMORY;
  }
  MMemSet(handle->kernels, 0, kHdrKernelCount * sizeof(cl_kernel));
  handle->kernelCount = kHdrKernelCount;

  const uint8_t* program = kHdrKernelProgram;
  if (const int code =
          zqvGetProgram(handle->manager, &program, kHdrKernelProgramSize, &handle->program)) {
    __android_log_print(kLogError, kTag, "zqvGetProgram failed! %d\n", code);
    return code;
  }
  QHDR_TRY(CreateKernels(handle));
  QHDR_TRY(CreateBuffer(handle->manager, handle->manager->computeUnits * kBytesPerComputeUnit,
                        &handle->computeUnitBuffer));
  return CreateBuffer(handle->manager, kLargeBufferBytes, &handle->largeBuffer);
}

}  // namespace

OCLHandle* CreateHdrOcl(uint32_t flag) {
  if (ConfiguredProcessors() > 4) PinThreadToProcessorsFrom(4);  // the fast ones
  OCLMgr* manager = AcquireManager(flag);
  if (!manager) return nullptr;
  auto* handle = static_cast<OCLHandle*>(MMemAlloc(nullptr, sizeof(OCLHandle)));
  if (!handle) {
    __android_log_print(kLogError, kTag, "OCLHandle alloc failed!\n");
    ReleaseManager();
    return nullptr;
  }
  *handle = {};
  handle->manager = manager;
  if (SetUp(handle) == 0) return handle;
  DestroyHdrOcl(handle);
  return nullptr;
}

int DestroyHdrOcl(OCLHandle* handle) {
  openCL.clFinish(handle->manager->queue);
  ReleaseGpuWorkStorage(&handle->work);
  if (handle->computeUnitBuffer) openCL.clReleaseMemObject(handle->computeUnitBuffer);
  if (handle->largeBuffer) openCL.clReleaseMemObject(handle->largeBuffer);
  for (int n = 0; n < handle->kernelCount; ++n) {
    if (handle->kernels[n]) ReleaseOclKernel(handle->kernels[n]);
  }
  if (handle->program) ReleaseOclProgram(handle->program);
  MMemFree(nullptr, handle->kernels);
  MMemFree(nullptr, handle);
  ReleaseManager();
  return 0;
}

void SetOclMemoryMode(OCLHandle* handle, uint32_t mode) { handle->memoryMode = mode; }
