// The process's one OpenCL device: context, command queue, and the services that
// depend on its vendor.
#pragma once

#include <cstdint>

#include "platform/driver_library.h"
#include "platform/opencl.h"

enum GpuVendor : uint32_t {
  kVendorQualcomm = 0,  // also every vendor that isn't recognised
  kVendorArm = 1,
  kVendorIntel = 2,
  kVendorNvidia = 3,
  kVendorImagination = 4
};

struct OCLMgr {
  DriverLibrary library;
  cl_platform_id platform;
  cl_device_id device;
  cl_context context;
  cl_command_queue queue;  // in order, shared by all stages and threads
  uint32_t vendor;         // GpuVendor
  bool vendorRecognised;
  uint64_t svmCapabilities;
  uint32_t imagePitchAlignment;
  int32_t gpuCode;  // 4 Mali-G76, 1 Adreno 615, else 0
  uint32_t maxWorkGroupSize;
  uint32_t computeUnits;

  // Host and device take turns with shared memory: it must be mapped before the
  // host touches it and unmapped before a kernel does.
  bool coarseGrainOnly() const { return svmCapabilities == CL_DEVICE_SVM_COARSE_GRAIN_BUFFER; }
  bool fineGrain() const { return svmCapabilities & CL_DEVICE_SVM_FINE_GRAIN_BUFFER; }
};

// The manager that all handles share; null while there is no handle. It changes
// only inside CreateHdrOcl and DestroyHdrOcl.
extern OCLMgr* hOCLMgr;

// Opens the library and the first platform's GPU; where it has none, its first
// device. Returns null after logging what failed. The flag has no effect.
OCLMgr* CreateOclManager(uint32_t flag);

// Returns 0, or the status of a library that did not close; the manager then
// stays allocated.
int DestroyOclManager(OCLMgr* manager);

// Builds a program from OpenCL C text or from a device binary. *program is set
// when it could be created, even if it didn't build: the caller releases it. A
// failed build returns -11 and writes the compiler's log to
// "BuildProgramError.txt" in the working directory.
[[nodiscard]] int zqvGetProgram(OCLMgr* manager, const uint8_t** code, uint32_t size,
                                cl_program* program);
[[nodiscard]] int zqvGetKernel(cl_program program, const char* name, cl_kernel* kernel);
int ReleaseOclProgram(cl_program program);
int ReleaseOclKernel(cl_kernel kernel);

// kind 0: `value` points to the argument, of `size` bytes; any other kind: `value`
// is a pointer into shared virtual memory.
[[nodiscard]] int SetOclKernelArg(cl_kernel kernel, uint32_t index, size_t size, uint32_t kind,
                                  const void* value);

// Whether the device has a way to import camera buffers.
bool CanImportIonBuffers(const OCLMgr* manager);

// Makes a camera buffer visible to kernels without copying it; release the result
// with clReleaseMemObject. Null on failure, with the driver's code in *error, and
// for vendors without such an import, with *error as it was.
cl_mem ImportIonBuffer(OCLMgr* manager, void* host, int32_t size, int32_t fd, int32_t* error);
