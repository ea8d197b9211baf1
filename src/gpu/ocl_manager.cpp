#include "gpu/ocl_manager.h"

#include <cstdio>
#include <cstring>

#include "gpu/ocl_loader.h"
#include "platform/log.h"
#include "platform/memory.h"

OCLMgr* hOCLMgr = nullptr;

namespace {

constexpr char kTag[] = "CL_DEBUG_LOG";
constexpr char kBuildOptions[] = "-cl-std=CL2.0";
constexpr char kBuildLog[] = "BuildProgramError.txt";

// Keep the compiler's check of the arguments.
#define Log(...) __android_log_print(kLogInfo, kTag, __VA_ARGS__)
#define LogFailure(...) __android_log_print(kLogError, kTag, __VA_ARGS__)

void LogFailedCall(const char* function, int code) {
  LogFailure("OpenCL Error: func %s failed! error code = %d.\n", function, code);
}

struct VendorName {
  const char* start;  // of the platform's vendor text
  GpuVendor vendor;
};
constexpr VendorName kVendorNames[] = {{"Intel", kVendorIntel},
                                       {"ARM", kVendorArm},
                                       {"QUALCOMM", kVendorQualcomm},
                                       {"NVIDIA", kVendorNvidia},
                                       {"Imagination", kVendorImagination}};

int ReadVendor(cl_platform_id platform, OCLMgr* manager) {
  size_t length = 0;
  int code = openCL.clGetPlatformInfo(platform, CL_PLATFORM_VENDOR, 0, nullptr, &length);
  if (code) return code;
  Scratch<char> text(length + 1);
  if (!text) return CL_OUT_OF_HOST_MEMORY;
  code = openCL.clGetPlatformInfo(platform, CL_PLATFORM_VENDOR, length, text.get(), nullptr);
  if (code) return code;
  text[length] = 0;
  for (const VendorName& name : kVendorNames) {
    if (std::strncmp(text.get(), name.start, std::strlen(name.start)) != 0) continue;
    manager->vendor = name.vendor;
    manager->vendorRecognised = true;
  }
  return CL_SUCCESS;
}

// Takes the first platform, and the vendor from the last one that is recognised:
// a phone lists its own driver once or under two names.
int FindPlatform(OCLMgr* manager) {
  cl_uint count = 0;
  int code = openCL.clGetPlatformIDs(0, nullptr, &count);
  if (code || count == 0) return code ? code : CL_DEVICE_NOT_FOUND;
  Scratch<cl_platform_id> platforms(count);
  if (!platforms) return CL_OUT_OF_HOST_MEMORY;
  code = openCL.clGetPlatformIDs(count, platforms.get(), nullptr);
  if (code) return code;
  for (cl_uint i = 0; i < count; ++i) code = ReadVendor(platforms[i], manager);
  manager->platform = platforms[0];
  return code;
}

int FindDevice(OCLMgr* manager) {
  int code =
      openCL.clGetDeviceIDs(manager->platform, CL_DEVICE_TYPE_GPU, 1, &manager->device, nullptr);
  if (code == CL_DEVICE_NOT_FOUND) {
    code =
        openCL.clGetDeviceIDs(manager->platform, CL_DEVICE_TYPE_ALL, 1, &manager->device, nullptr);
  }
  if (code) {
    LogFailedCall("clGetDeviceIDs", code);
  } else {
    Log("1--device: %p\n", manager->device);
  }
  return code;
}

// Questions to the device, in their order; most answers only tell that it is in
// order.
struct DeviceQueries {
  uint32_t first, last;  // parameters
  size_t bytes;          // of each answer
};
constexpr size_t kTextBytes = 1024;
constexpr DeviceQueries kQueries[] = {
    {0x1001, 0x1003, 4}, {0x1004, 0x1004, 8},          {0x1005, 0x1005, kTextBytes},
    {0x1006, 0x100F, 4}, {0x1010, 0x1015, 8},          {0x1016, 0x1016, 4},
    {0x1017, 0x1018, 8}, {0x1019, 0x101A, 4},          {0x101C, 0x101D, 4},
    {0x101E, 0x1020, 8}, {0x1021, 0x1022, 4},          {0x1023, 0x1023, 8},
    {0x1024, 0x1024, 4}, {0x1025, 0x1025, 8},          {0x1026, 0x1028, 4},
    {0x1029, 0x102A, 8}, {0x102B, 0x102F, kTextBytes}, {0x104A, 0x104A, 8},
    {0x1053, 0x1053, 8}};

void KeepAnswer(OCLMgr* manager, uint32_t parameter, const char* answer) {
  uint64_t number;
  std::memcpy(&number, answer, sizeof number);
  switch (parameter) {
    case CL_DEVICE_MAX_COMPUTE_UNITS:
      manager->computeUnits = static_cast<uint32_t>(number);
      break;
    case CL_DEVICE_MAX_WORK_GROUP_SIZE:
      manager->maxWorkGroupSize = static_cast<uint32_t>(number);
      break;
    case CL_DEVICE_IMAGE_PITCH_ALIGNMENT:
      manager->imagePitchAlignment = static_cast<uint32_t>(number);
      break;
    case CL_DEVICE_SVM_CAPABILITIES:
      manager->svmCapabilities = number;
      break;
    case CL_DEVICE_NAME:
      if (std::strstr(answer, "Mali-G76")) manager->gpuCode = 4;
      break;
    case CL_DEVICE_VERSION:
      if (std::strstr(answer, "Adreno(TM) 509")) {
        manager->gpuCode = 0;
      } else if (std::strstr(answer, "Adreno(TM) 615")) {
        manager->gpuCode = 1;
      }
      break;
  }
}

// Stops at the first question that the device refuses; what it and the later ones
// would have told stays 0.
void ProbeDevice(OCLMgr* manager) {
  for (const DeviceQueries& query : kQueries) {
    for (uint32_t parameter = query.first; parameter <= query.last; ++parameter) {
      char answer[kTextBytes + 1] = {};
      const int code =
          openCL.clGetDeviceInfo(manager->device, parameter, query.bytes, answer, nullptr);
      if (code) return LogFailedCall("clGetDeviceInfo", code);
      KeepAnswer(manager, parameter, answer);
    }
  }
}

int CreateContext(OCLMgr* manager) {
  const intptr_t hints[] = {CL_CONTEXT_PERF_HINT_QCOM, CL_PERF_HINT_NORMAL_QCOM,
                            CL_CONTEXT_PRIORITY_HINT_QCOM, CL_PRIORITY_HINT_NORMAL_QCOM, 0};
  const intptr_t none[] = {0};
  const intptr_t* properties = none;
  if (manager->vendor == kVendorQualcomm) properties = hints;
  if (manager->vendor == kVendorImagination) properties = nullptr;

  cl_int code = CL_SUCCESS;
  manager->context =
      openCL.clCreateContext(properties, 1, &manager->device, nullptr, nullptr, &code);
  if (!manager->context && properties == hints) {
    // An unknown vendor, which counts as this one, need not know its hints.
    code = CL_SUCCESS;
    manager->context = openCL.clCreateContext(none, 1, &manager->device, nullptr, nullptr, &code);
  }
  Log("1--context: %p\n", manager->context);
  return code || manager->context ? code : CL_INVALID_VALUE;
}

int CreateQueue(OCLMgr* manager) {
  const cl_ulong properties[] = {0};
  cl_int code = CL_SUCCESS;
  manager->queue = openCL.clCreateCommandQueueWithProperties(manager->context, manager->device,
                                                             properties, &code);
  return code || manager->queue ? code : CL_INVALID_VALUE;
}

// Logs the step that fails.
bool SetUp(OCLMgr* manager) {
  if (const int code = LoadOpenCLLibrary(&manager->library)) {
    LogFailure("Error: LoadOpenCLLibrary failed. %d\n", code);
    return false;
  }
  if (const int code = FindPlatform(manager)) {
    LogFailure("zqGetPlatform failed! %d\n", code);
    return false;
  }
  if (const int code = FindDevice(manager)) {
    LogFailure("zqGetDevice failed! %d\n", code);
    return false;
  }
  ProbeDevice(manager);
  if (const int code = CreateContext(manager)) {
    LogFailure("zqGetContext failed! %d \n", code);
    return false;
  }
  if (const int code = CreateQueue(manager)) {
    LogFailure("zqGetCommandQueue failed! %d\n", code);
    return false;
  }
  return true;
}

cl_program CreateProgram(const OCLMgr* manager, const uint8_t* code, size_t size, cl_int* error) {
  // Text holds no zero byte, a device binary always does.
  if (!std::memchr(code, 0, size)) {
    auto* text = reinterpret_cast<const char*>(code);
    return openCL.clCreateProgramWithSource(manager->context, 1, &text, &size, error);
  }
  return openCL.clCreateProgramWithBinary(manager->context, 1, &manager->device, &size, &code,
                                          nullptr, error);
}

void WriteBuildLog(const OCLMgr* manager, cl_program program) {
  size_t length = 0;
  openCL.clGetProgramBuildInfo(program, manager->device, CL_PROGRAM_BUILD_LOG, 0, nullptr, &length);
  Scratch<char> text(length);
  if (!text) return;
  if (openCL.clGetProgramBuildInfo(program, manager->device, CL_PROGRAM_BUILD_LOG, length,
                                   text.get(), nullptr)) {
    return;
  }
  FILE* file = std::fopen(kBuildLog, "wb");
  if (!file) return;
  std::fwrite(text.get(), 1, length, file);
  std::fclose(file);
}

clImportMemoryARM_fn* FindArmImport(const OCLMgr* manager) {
  return reinterpret_cast<clImportMemoryARM_fn*>(
      openCL.clGetExtensionFunctionAddressForPlatform(manager->platform, "clImportMemoryARM"));
}

}  // namespace

OCLMgr* CreateOclManager(uint32_t) {
  auto* manager = static_cast<OCLMgr*>(MMemAlloc(nullptr, sizeof(OCLMgr)));
  if (!manager) {
    LogFailure("pOCLMgr is NULL!\n");
    return nullptr;
  }
  *manager = {};
  if (SetUp(manager)) return manager;
  DestroyOclManager(manager);
  return nullptr;
}

int DestroyOclManager(OCLMgr* manager) {
  Log("3--hOCLMgr: %p\n", manager);
  Log("3--device: %p\n", manager->device);
  if (manager->device) openCL.clReleaseDevice(manager->device);
  Log("3--context: %p\n", manager->context);
  if (manager->context) openCL.clReleaseContext(manager->context);
  Log("3--command_queue: %p\n", manager->queue);
  if (manager->queue) openCL.clReleaseCommandQueue(manager->queue);
  const int status = UnloadOpenCLLibrary(&manager->library);
  if (status == 0) MMemFree(nullptr, manager);
  return status;
}

int zqvGetProgram(OCLMgr* manager, const uint8_t** code, uint32_t size, cl_program* program) {
  Log("2--device: %p\n", manager->device);
  Log("2--context: %p\n", manager->context);
  cl_int error = CL_SUCCESS;
  *program = CreateProgram(manager, *code, size, &error);
  if (error) return error;
  if (!*program) return CL_INVALID_VALUE;
  if (!openCL.clBuildProgram(*program, 1, &manager->device, kBuildOptions, nullptr, nullptr)) {
    return 0;
  }
  WriteBuildLog(manager, *program);
  return CL_BUILD_PROGRAM_FAILURE;
}

int zqvGetKernel(cl_program program, const char* name, cl_kernel* kernel) {
  cl_int error = CL_SUCCESS;
  *kernel = openCL.clCreateKernel(program, name, &error);
  return error || *kernel ? error : CL_INVALID_VALUE;
}

int ReleaseOclProgram(cl_program program) { return openCL.clReleaseProgram(program); }
int ReleaseOclKernel(cl_kernel kernel) { return openCL.clReleaseKernel(kernel); }

int SetOclKernelArg(cl_kernel kernel, uint32_t index, size_t size, uint32_t kind,
                    const void* value) {
  return kind == 0 ? openCL.clSetKernelArg(kernel, index, size, value)
                   : openCL.clSetKernelArgSVMPointer(kernel, index, value);
}

bool CanImportIonBuffers(const OCLMgr* manager) {
  if (manager->vendor == kVendorArm) return FindArmImport(manager) != nullptr;
  return manager->vendor == kVendorQualcomm && manager->vendorRecognised;
}

cl_mem ImportIonBuffer(OCLMgr* manager, void* host, int32_t size, int32_t fd, int32_t* error) {
  cl_mem buffer = nullptr;
  if (manager->vendor == kVendorArm) {
    clImportMemoryARM_fn* const import = FindArmImport(manager);
    if (!import) return nullptr;
    const intptr_t properties[] = {CL_IMPORT_TYPE_ARM, CL_IMPORT_TYPE_DMA_BUF_ARM, 0};
    buffer = import(manager->context, CL_MEM_READ_WRITE, properties, &fd, size, error);
  } else if (manager->vendor == kVendorQualcomm) {
    cl_mem_ion_host_ptr ion = {CL_MEM_ION_HOST_PTR_QCOM, CL_MEM_HOST_UNCACHED_QCOM, fd, host};
    buffer = openCL.clCreateBuffer(manager->context, CL_MEM_USE_HOST_PTR | CL_MEM_EXT_HOST_PTR_QCOM,
                                   size, &ion, error);
  }
  return buffer && *error == 0 ? buffer : nullptr;
}
