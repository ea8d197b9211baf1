// Kernels as operators hold them: bound to a program, told their arguments and the work,
// then launched.
#pragma once

#include <cstring>
#include <optional>

#include "nn/opencl/library.h"

// A value at an address that needn't suit its type: operator objects begin with a 4-byte
// word.
template <typename T>
class unaligned {
 public:
  T get() const {
    T value;
    std::memcpy(&value, bytes_, sizeof value);
    return value;
  }
  void set(const T& value) { std::memcpy(bytes_, &value, sizeof value); }

 private:
  alignas(4) unsigned char bytes_[sizeof(T)];
};

struct ocl_kernel;

// Part of operator objects, as stored networks have them.
struct kernel_handle {
  unaligned<ocl_kernel*> kernel;    // null: launching does nothing
  uint32_t work_w, work_h, work_c;  // of the first set_work_size, for tuning
  uint32_t local[3];                // work group; used when all are set
  uint32_t variant;                 // entry point of the program
  uint32_t next_argument;
  uint32_t work_d, work_n;
  uint32_t tuned;  // the driver chooses the work group
  uint32_t reserved[5];
};
static_assert(sizeof(kernel_handle) == 72 && alignof(kernel_handle) == 4);

// Finds the kernel's variant for the device's memory and, with 16-bit floats, for those.
// False when there is none.
[[nodiscard]] bool create_kernel(kernel_handle* handle, const char* name, uint32_t dtype);
void destroy_kernel(kernel_handle* handle);

// With its variant, as "relu_image_half"; null without kernel.
const char* kernel_name(const kernel_handle& handle);

// Sets the next argument; a null value reserves local memory.
[[nodiscard]] bool set_argument(kernel_handle* handle, size_t size, const void* value);
// The same with an address in shared memory; see shared_memory.h.
[[nodiscard]] bool set_shared_argument(kernel_handle* handle, const void* address);

// Elements that the launch covers. Depth and batch of 0 count as 1.
[[nodiscard]] bool set_work_size(kernel_handle* handle, uint32_t w, uint32_t h, uint32_t d,
                                 uint32_t c, uint32_t n);

// The largest power of two that a work group can have; 0 without kernel.
uint32_t max_work_group(const kernel_handle& handle);

// Enqueues the kernel, and doesn't wait. The event is the caller's to release; it stays as
// it is when there is nothing to launch.
[[nodiscard]] bool launch(const kernel_handle& handle, cl_event* event = nullptr);

// Runs the kernel, and returns the device's microseconds. Nothing when it fails, or when
// the queue doesn't measure; the runtime's own doesn't.
std::optional<uint64_t> measure(const kernel_handle& handle);

// Runs the kernel with every work group of powers of two, and keeps the fastest for the
// handle, or the driver's choice where that is as fast. Where nothing can be measured, a
// group that was set stays, else the driver chooses. Kernels with local memory name its
// argument, which then follows the group's size: 4 bytes for each element and a border of
// one. Prepare the kernel anew afterwards.
void tune(kernel_handle* handle, std::optional<uint32_t> local_memory = {});
