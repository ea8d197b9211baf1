// OpenCL as the library sees it: the types, constants and driver functions it
// uses. There is no link to a driver; tables of entry points are filled at run
// time from the one list below.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

using cl_int = int32_t;
using cl_uint = uint32_t;
using cl_ulong = uint64_t;
using cl_bitfield = cl_ulong;

using cl_platform_id = struct _cl_platform_id*;
using cl_device_id = struct _cl_device_id*;
using cl_context = struct _cl_context*;
using cl_command_queue = struct _cl_command_queue*;
using cl_mem = struct _cl_mem*;
using cl_program = struct _cl_program*;
using cl_kernel = struct _cl_kernel*;
using cl_event = struct _cl_event*;
using cl_recording = struct _cl_recording*;

// The driver reads this through a pointer, so the order and width of the fields are fixed by
// OpenCL. The two together give the size of a pixel: CL_RGBA with CL_HALF_FLOAT is 4 channels of 2
// bytes, so 8 bytes.
struct cl_image_format {
  cl_uint image_channel_order;
  cl_uint image_channel_data_type;
};

// Goes to clCreateSubBuffer together with CL_BUFFER_CREATE_TYPE_REGION. That parameter is a const
// void*, so the compiler can't notice a wrong struct.
struct cl_buffer_region {
  // In bytes from the start of the parent buffer. The driver refuses an origin that breaks the
  // device's base address alignment.
  size_t origin;
  // In bytes, and not zero. The region must end inside the parent: with 4096 bytes and an origin
  // of 1024, at most 3072 are left.
  size_t size;
};

// Also read by the driver through a pointer, with the layout that OpenCL fixes. Start from a
// zeroed struct and set what the image type needs, since leftover values in the other fields can
// make the driver refuse the image.
struct cl_image_desc {
  cl_uint image_type;
  // Width, height and depth count pixels, while the two pitches below count bytes.
  size_t image_width;
  size_t image_height;
  // Matters for CL_MEM_OBJECT_IMAGE3D; a 2D image has no use for it.
  size_t image_depth;
  size_t image_array_size;
  // Must be 0 when no host memory is given. With host memory, 0 stands for tightly packed rows:
  // 1920 pixels of 4 bytes make 7680.
  size_t image_row_pitch;
  // Bytes from one slice of a 3D image to the next. With host memory, 0 stands for the row pitch
  // times the height, as in 7680 * 1080 = 8294400.
  size_t image_slice_pitch;
  // This and num_samples stay 0 for plain images without mipmaps or multisampling.
  cl_uint num_mip_levels;
  cl_uint num_samples;
  // A buffer or image whose storage the new image shares; null gives the image its own.
  cl_mem mem_object;
};

// Signed like the results of the driver functions, where errors are negative. A driver may return
// codes that have no name here, so compare with CL_SUCCESS rather than with a list of errors.
enum : cl_int {
  CL_SUCCESS = 0,
  // What clGetDeviceIDs returns when the platform has no device of the requested type. It needn't
  // mean that the driver is broken.
  CL_DEVICE_NOT_FOUND = -1,
  CL_OUT_OF_HOST_MEMORY = -6,
  // After this the compiler's messages can be fetched with clGetProgramBuildInfo and
  // CL_PROGRAM_BUILD_LOG.
  CL_BUILD_PROGRAM_FAILURE = -11,
  // Also what OpenCLEntry returns for a function that the driver lacks, so the code alone doesn't
  // tell that case from arguments which the driver rejected.
  CL_INVALID_VALUE = -30
};

// Names for several query functions share this enum, so the compiler accepts a name in the wrong
// query, and it is left to the driver to refuse it. The fixed type lets them pass as cl_uint
// without a cast.
enum : cl_uint {
  // A string, like the build log and the device's names and versions. Ask with size 0 and a null
  // pointer for its length, which includes the final zero, then ask again with a buffer.
  CL_PLATFORM_VENDOR = 0x0903,
  CL_PROGRAM_BUILD_LOG = 0x1183,
  // The limit for one built kernel on one device. It can be lower than
  // CL_DEVICE_MAX_WORK_GROUP_SIZE, so a local size that suits the device may still be refused for
  // a kernel.
  CL_KERNEL_WORK_GROUP_SIZE = 0x11B0,

  CL_DEVICE_MAX_COMPUTE_UNITS = 0x1002,
  CL_DEVICE_MAX_WORK_ITEM_DIMENSIONS = 0x1003,
  CL_DEVICE_MAX_WORK_GROUP_SIZE = 0x1004,
  // An array with one size_t for each dimension, so CL_DEVICE_MAX_WORK_ITEM_DIMENSIONS has to be
  // read first: 3 dimensions need 24 bytes on a 64-bit system.
  CL_DEVICE_MAX_WORK_ITEM_SIZES = 0x1005,
  CL_DEVICE_NAME = 0x102B,
  CL_DEVICE_VENDOR = 0x102C,
  CL_DRIVER_VERSION = 0x102D,
  CL_DEVICE_VERSION = 0x102F,
  // One string of names separated by spaces. Compare whole names, because a plain substring search
  // also finds a name that is the beginning of a longer one.
  CL_DEVICE_EXTENSIONS = 0x1030,
  // Counted in pixels, not bytes. With an alignment of 64, rows of 1000 pixels need a pitch of
  // 1024, which is 8192 bytes at 8 bytes a pixel.
  CL_DEVICE_IMAGE_PITCH_ALIGNMENT = 0x104A,
  // The answer is a cl_bitfield of the CL_DEVICE_SVM flags below, so it needs 8 bytes.
  CL_DEVICE_SVM_CAPABILITIES = 0x1053,

  // A key for the property list of clCreateCommandQueueWithProperties. The list holds cl_ulong
  // pairs and ends with 0: this key, CL_QUEUE_PRIORITY_LOW_KHR, 0.
  CL_QUEUE_PRIORITY_KHR = 0x1096,
  CL_QUEUE_PRIORITY_LOW_KHR = 4,

  // Channel orders and channel types for cl_image_format. CL_R has one channel and CL_RGBA four.
  CL_R = 0x10B0,
  CL_RGBA = 0x10B5,
  CL_SIGNED_INT8 = 0x10D7,
  CL_SIGNED_INT16 = 0x10D8,
  CL_SIGNED_INT32 = 0x10D9,
  CL_UNSIGNED_INT8 = 0x10DA,
  CL_UNSIGNED_INT16 = 0x10DB,
  CL_UNSIGNED_INT32 = 0x10DC,
  CL_HALF_FLOAT = 0x10DD,
  CL_FLOAT = 0x10DE,
  CL_MEM_OBJECT_IMAGE2D = 0x10F1,
  CL_MEM_OBJECT_IMAGE3D = 0x10F2,
  // Asks clGetImageInfo for the pitch of an existing image, in bytes and as a size_t.
  CL_IMAGE_ROW_PITCH = 0x1112,
  CL_IMAGE_SLICE_PITCH = 0x1113,
  CL_BUFFER_CREATE_TYPE_REGION = 0x1220,

  // Start and end are cl_ulong times in nanoseconds, so 5000000 and 7500000 mean 2.5 ms. They can
  // be read once the command has completed, and if its queue was created with
  // CL_QUEUE_PROFILING_ENABLE.
  CL_PROFILING_COMMAND_START = 0x1282,
  CL_PROFILING_COMMAND_END = 0x1283
};

constexpr cl_bitfield CL_DEVICE_TYPE_GPU = 1 << 2;
// Has the bit of CL_DEVICE_TYPE_GPU set too, so a search with it also finds GPUs.
constexpr cl_bitfield CL_DEVICE_TYPE_ALL = 0xFFFFFFFF;

// With coarse grain the host must map shared memory before touching it and unmap it before a
// kernel uses it. Fine grain drops the need to map.
constexpr cl_bitfield CL_DEVICE_SVM_COARSE_GRAIN_BUFFER = 1;
constexpr cl_bitfield CL_DEVICE_SVM_FINE_GRAIN_BUFFER = 2;

// This flag and the next two say what kernels may do with the memory, and exclude one another. The
// CL_MEM_HOST flags further down limit the host instead, so one of each group can be combined.
constexpr cl_bitfield CL_MEM_READ_WRITE = 1 << 0;
constexpr cl_bitfield CL_MEM_WRITE_ONLY = 1 << 1;
constexpr cl_bitfield CL_MEM_READ_ONLY = 1 << 2;
// The caller's memory backs the object and must stay valid until the object is gone. Can't be
// combined with the next two flags.
constexpr cl_bitfield CL_MEM_USE_HOST_PTR = 1 << 3;
constexpr cl_bitfield CL_MEM_ALLOC_HOST_PTR = 1 << 4;
// Copies the caller's data while the object is created, so that memory may be freed afterwards.
// May be joined with CL_MEM_ALLOC_HOST_PTR.
constexpr cl_bitfield CL_MEM_COPY_HOST_PTR = 1 << 5;
// This flag and the next two exclude one another, and the driver refuses host access that they
// rule out, such as mapping for reading here.
constexpr cl_bitfield CL_MEM_HOST_WRITE_ONLY = 1 << 7;
constexpr cl_bitfield CL_MEM_HOST_READ_ONLY = 1 << 8;
constexpr cl_bitfield CL_MEM_HOST_NO_ACCESS = 1 << 9;
// A flag for clSVMAlloc, valid where the device reports CL_DEVICE_SVM_FINE_GRAIN_BUFFER. The two
// have different bits, 1 << 10 and 2, so one can't stand in for the other.
constexpr cl_bitfield CL_MEM_SVM_FINE_GRAIN_BUFFER = 1 << 10;

constexpr cl_bitfield CL_QUEUE_PROFILING_ENABLE = 1 << 1;

constexpr cl_bitfield CL_MAP_READ = 1 << 0;
constexpr cl_bitfield CL_MAP_WRITE = 1 << 1;
// The mapped region starts with undefined contents, which spares the driver a copy. The writer has
// to fill the whole region, and the flag can't be joined with the two above.
constexpr cl_bitfield CL_MAP_WRITE_INVALIDATE_REGION = 1 << 2;

// Qualcomm: buffers over camera memory, and hints for a context.
constexpr cl_bitfield CL_MEM_EXT_HOST_PTR_QCOM = 1 << 29;
// The names have several uses: cache policies and an allocation type for cl_mem_ion_host_ptr, an
// image query, and hints as key and value, such as CL_CONTEXT_PERF_HINT_QCOM followed by
// CL_PERF_HINT_HIGH_QCOM.
enum : cl_uint {
  CL_MEM_HOST_UNCACHED_QCOM = 0x40A4,
  CL_MEM_HOST_WRITEBACK_QCOM = 0x40A5,
  CL_MEM_ION_HOST_PTR_QCOM = 0x40A8,
  CL_IMAGE_ALLOCATION_SIZE_QCOM = 0x411B,
  CL_CONTEXT_PERF_HINT_QCOM = 0x40C2,
  CL_PERF_HINT_HIGH_QCOM = 0x40C3,
  CL_PERF_HINT_NORMAL_QCOM = 0x40C4,
  CL_CONTEXT_PRIORITY_HINT_QCOM = 0x40C9,
  CL_PRIORITY_HINT_NORMAL_QCOM = 0x40CB,
  CL_PRIORITY_HINT_LOW_QCOM = 0x40CC
};

// Passed as the host pointer of clCreateBuffer, with CL_MEM_EXT_HOST_PTR_QCOM among the flags.
// Without that flag the driver would take the struct itself for the pixel data.
struct cl_mem_ion_host_ptr {
  // Has to stay first: the driver reads it to learn which kind of struct follows.
  cl_uint allocation_type;
  cl_uint host_cache_policy;
  int ion_filedesc;
  void* ion_hostptr;
};

// Arm: imports of camera memory.
enum : intptr_t { CL_IMPORT_TYPE_ARM = 0x40B2, CL_IMPORT_TYPE_DMA_BUF_ARM = 0x40B4 };
using clImportMemoryARM_fn = cl_mem(cl_context, cl_bitfield flags, const intptr_t* properties,
                                    void* memory, size_t size, cl_int* error);

// Every driver function that the library knows, with its type: ENTRY(name, type).
// clang-format off
#define QHDR_OPENCL_FUNCTIONS(ENTRY)                                                               \
  ENTRY(clGetPlatformIDs, cl_int(cl_uint, cl_platform_id*, cl_uint*))                              \
  ENTRY(clGetPlatformInfo, cl_int(cl_platform_id, cl_uint, size_t, void*, size_t*))                \
  ENTRY(clGetDeviceIDs, cl_int(cl_platform_id, cl_bitfield, cl_uint, cl_device_id*, cl_uint*))     \
  ENTRY(clGetDeviceInfo, cl_int(cl_device_id, cl_uint, size_t, void*, size_t*))                    \
  ENTRY(clReleaseDevice, cl_int(cl_device_id))                                                     \
  ENTRY(clCreateContext, cl_context(const intptr_t*, cl_uint, const cl_device_id*,                 \
                                    void (*)(const char*, const void*, size_t, void*), void*,      \
                                    cl_int*))                                                      \
  ENTRY(clReleaseContext, cl_int(cl_context))                                                      \
  ENTRY(clCreateCommandQueue, cl_command_queue(cl_context, cl_device_id, cl_bitfield, cl_int*))    \
  ENTRY(clCreateCommandQueueWithProperties,                                                        \
        cl_command_queue(cl_context, cl_device_id, const cl_ulong*, cl_int*))                      \
  ENTRY(clReleaseCommandQueue, cl_int(cl_command_queue))                                           \
  ENTRY(clCreateProgramWithSource, cl_program(cl_context, cl_uint, const char**, const size_t*,    \
                                              cl_int*))                                            \
  ENTRY(clCreateProgramWithBinary, cl_program(cl_context, cl_uint, const cl_device_id*,            \
                                              const size_t*, const uint8_t**, cl_int*, cl_int*))   \
  ENTRY(clCreateProgramWithIL, cl_program(cl_context, const void*, size_t, cl_int*))               \
  ENTRY(clCreateProgramWithILKHR, cl_program(cl_context, const void*, size_t, cl_int*))            \
  ENTRY(clBuildProgram, cl_int(cl_program, cl_uint, const cl_device_id*, const char*,              \
                               void (*)(cl_program, void*), void*))                                \
  ENTRY(clReleaseProgram, cl_int(cl_program))                                                      \
  ENTRY(clGetProgramInfo, cl_int(cl_program, cl_uint, size_t, void*, size_t*))                     \
  ENTRY(clGetProgramBuildInfo, cl_int(cl_program, cl_device_id, cl_uint, size_t, void*, size_t*))  \
  ENTRY(clCreateKernel, cl_kernel(cl_program, const char*, cl_int*))                               \
  ENTRY(clSetKernelArg, cl_int(cl_kernel, cl_uint, size_t, const void*))                           \
  ENTRY(clEnqueueNDRangeKernel, cl_int(cl_command_queue, cl_kernel, cl_uint, const size_t*,        \
                                       const size_t*, const size_t*, cl_uint, const cl_event*,     \
                                       cl_event*))                                                 \
  ENTRY(clReleaseKernel, cl_int(cl_kernel))                                                        \
  ENTRY(clCreateBuffer, cl_mem(cl_context, cl_bitfield, size_t, void*, cl_int*))                   \
  ENTRY(clCreateSubBuffer, cl_mem(cl_mem, cl_bitfield, cl_uint, const void*, cl_int*))             \
  ENTRY(clCreateBufferWithProperties, cl_mem(cl_context, const cl_ulong*, cl_bitfield, size_t,     \
                                             void*, cl_int*))                                      \
  ENTRY(clCreateImage, cl_mem(cl_context, cl_bitfield, const cl_image_format*,                     \
                              const cl_image_desc*, void*, cl_int*))                               \
  ENTRY(clCreateImageWithProperties, cl_mem(cl_context, const cl_ulong*, cl_bitfield,              \
                                            const cl_image_format*, const cl_image_desc*, void*,   \
                                            cl_int*))                                              \
  ENTRY(clReleaseMemObject, cl_int(cl_mem))                                                        \
  ENTRY(clEnqueueMapBuffer, void*(cl_command_queue, cl_mem, cl_uint, cl_bitfield, size_t, size_t,  \
                                  cl_uint, const cl_event*, cl_event*, cl_int*))                   \
  ENTRY(clEnqueueMapImage, void*(cl_command_queue, cl_mem, cl_uint, cl_bitfield, const size_t*,    \
                                 const size_t*, size_t*, size_t*, cl_uint, const cl_event*,        \
                                 cl_event*, cl_int*))                                              \
  ENTRY(clEnqueueUnmapMemObject, cl_int(cl_command_queue, cl_mem, void*, cl_uint,                  \
                                        const cl_event*, cl_event*))                               \
  ENTRY(clEnqueueWriteBuffer, cl_int(cl_command_queue, cl_mem, cl_uint, size_t, size_t,            \
                                     const void*, cl_uint, const cl_event*, cl_event*))            \
  ENTRY(clEnqueueReadBuffer, cl_int(cl_command_queue, cl_mem, cl_uint, size_t, size_t, void*,      \
                                    cl_uint, const cl_event*, cl_event*))                          \
  ENTRY(clEnqueueWriteBufferRect, cl_int(cl_command_queue, cl_mem, cl_uint, const size_t*,         \
                                         const size_t*, const size_t*, size_t, size_t, size_t,     \
                                         size_t, const void*, cl_uint, const cl_event*,            \
                                         cl_event*))                                               \
  ENTRY(clEnqueueReadBufferRect, cl_int(cl_command_queue, cl_mem, cl_uint, const size_t*,          \
                                        const size_t*, const size_t*, size_t, size_t, size_t,      \
                                        size_t, void*, cl_uint, const cl_event*, cl_event*))       \
  ENTRY(clEnqueueWriteImage, cl_int(cl_command_queue, cl_mem, cl_uint, const size_t*,              \
                                    const size_t*, size_t, size_t, const void*, cl_uint,           \
                                    const cl_event*, cl_event*))                                   \
  ENTRY(clEnqueueReadImage, cl_int(cl_command_queue, cl_mem, cl_uint, const size_t*,               \
                                   const size_t*, size_t, size_t, void*, cl_uint,                  \
                                   const cl_event*, cl_event*))                                    \
  ENTRY(clEnqueueCopyBuffer, cl_int(cl_command_queue, cl_mem, cl_mem, size_t, size_t, size_t,      \
                                    cl_uint, const cl_event*, cl_event*))                          \
  ENTRY(clEnqueueCopyBufferRect, cl_int(cl_command_queue, cl_mem, cl_mem, const size_t*,           \
                                        const size_t*, const size_t*, size_t, size_t, size_t,      \
                                        size_t, cl_uint, const cl_event*, cl_event*))              \
  ENTRY(clEnqueueCopyImage, cl_int(cl_command_queue, cl_mem, cl_mem, const size_t*,                \
                                   const size_t*, const size_t*, cl_uint, const cl_event*,         \
                                   cl_event*))                                                     \
  ENTRY(clGetImageInfo, cl_int(cl_mem, cl_uint, size_t, void*, size_t*))                           \
  ENTRY(clSVMAlloc, void*(cl_context, cl_bitfield, size_t, cl_uint))                               \
  ENTRY(clSVMFree, void(cl_context, void*))                                                        \
  ENTRY(clEnqueueSVMFree, cl_int(cl_command_queue, cl_uint, void**, void (*)(cl_command_queue,     \
                                 cl_uint, void**, void*), void*, cl_uint, const cl_event*,         \
                                 cl_event*))                                                       \
  ENTRY(clEnqueueSVMMap, cl_int(cl_command_queue, cl_uint, cl_bitfield, void*, size_t, cl_uint,    \
                                const cl_event*, cl_event*))                                       \
  ENTRY(clEnqueueSVMUnmap, cl_int(cl_command_queue, void*, cl_uint, const cl_event*, cl_event*))   \
  ENTRY(clSetKernelArgSVMPointer, cl_int(cl_kernel, cl_uint, const void*))                         \
  ENTRY(clWaitForEvents, cl_int(cl_uint, const cl_event*))                                         \
  ENTRY(clReleaseEvent, cl_int(cl_event))                                                          \
  ENTRY(clGetEventProfilingInfo, cl_int(cl_event, cl_uint, size_t, void*, size_t*))                \
  ENTRY(clGetKernelWorkGroupInfo, cl_int(cl_kernel, cl_device_id, cl_uint, size_t, void*,          \
                                         size_t*))                                                 \
  ENTRY(clFlush, cl_int(cl_command_queue))                                                         \
  ENTRY(clFinish, cl_int(cl_command_queue))                                                        \
  ENTRY(clQueryImageInfoQCOM, cl_int(cl_device_id, cl_bitfield, const cl_image_format*,            \
                                     const cl_image_desc*, cl_uint, size_t, void*, size_t*))       \
  ENTRY(clGetDeviceImageInfoQCOM, cl_int(cl_device_id, size_t, size_t, const cl_image_format*,     \
                                         cl_uint, size_t, void*, size_t*))                         \
  ENTRY(clCreateBufferFromImageQCOM, cl_mem(cl_mem, cl_bitfield, cl_int*))                         \
  ENTRY(clNewRecordingQCOM, cl_recording(cl_command_queue, cl_int*))                               \
  ENTRY(clEndRecordingQCOM, cl_int(cl_recording))                                                  \
  ENTRY(clReleaseRecordingQCOM, cl_int(cl_recording))                                              \
  ENTRY(clEnqueueRecordingQCOM, cl_int(cl_command_queue, cl_recording, size_t, const void*,        \
                                       size_t, const void*, size_t, const void*, size_t,           \
                                       const void*, cl_uint, const cl_event*, cl_event*))          \
  ENTRY(clSetPerfHintQCOM, cl_int(cl_context, cl_uint))                                            \
  ENTRY(clImportMemoryARM, clImportMemoryARM_fn)                                                   \
  ENTRY(clIcdGetPlatformIDsKHR, cl_int(cl_uint, cl_platform_id*, cl_uint*))                        \
  ENTRY(clGetExtensionFunctionAddress, void*(const char*))                                         \
  ENTRY(clGetExtensionFunctionAddressForPlatform, void*(cl_platform_id, const char*))
// clang-format on

// One entry of a table of driver functions; called like the function itself.
// Where the driver lacks it, OnMissing is told its name, nothing is written, and
// the result is CL_INVALID_VALUE or null.
template <typename Signature, void (*OnMissing)(const char* name)>
class OpenCLEntry;

// Splits a function type such as cl_int(cl_context) into result and arguments, so that calls are
// checked against the type in the list. OnMissing is a template argument and takes no space in the
// entry.
template <typename Result, typename... Arguments, void (*OnMissing)(const char* name)>
class OpenCLEntry<Result(Arguments...), OnMissing> {
 public:
  // Keeps the pointer and doesn't copy the text, so the name must outlive the entry, as a string
  // literal does.
  explicit constexpr OpenCLEntry(const char* name) : name_(name) {}

  const char* name() const { return name_; }
  // `address` as dlsym gives it, null when the driver lacks the function.
  void Set(void* address) { function_ = reinterpret_cast<Result (*)(Arguments...)>(address); }
  void* address() const { return reinterpret_cast<void*>(function_); }

  // Reads function_ without a lock, so Set has to be finished before other threads call the entry.
  Result operator()(Arguments... arguments) const {
    if (function_) return function_(arguments...);
    OnMissing(name_);
    // Functions that return a handle report errors through a cl_int* argument. That variable keeps
    // its old value when the entry is missing, so callers must test the handle too.
    if constexpr (std::is_same_v<Result, cl_int>) {
      return CL_INVALID_VALUE;
    } else {
      // Null for handles and pointers. It also compiles for a void result such as that of
      // clSVMFree.
      return Result();
    }
  }

 private:
  const char* name_;
  // Null until Set, so an entry called too early behaves like one that the driver lacks.
  Result (*function_)(Arguments...) = nullptr;
};
