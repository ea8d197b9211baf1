#include "nn/opencl/kernel.h"

#include <algorithm>
#include <array>
#include <bit>
#include <new>
#include <string>

#include "nn/core/tensor.h"
#include "nn/opencl/runtime.h"

struct ocl_kernel {
  std::string name;
  cl_kernel kernel;
  kernel_block block;
  size_t global[3];
  size_t local[3];
  bool has_local;  // else the driver chooses
};

namespace {

const ocl_runtime& gpu() { return ocl_runtime::get(); }

size_t blocks(uint32_t extent, uint32_t block) {
  return block ? (size_t{extent} + block - 1) / block : 0;
}

void set_global_size(ocl_kernel* kernel, uint32_t w, uint32_t h, uint32_t d, uint32_t c,
                     uint32_t n) {
  const kernel_block& block = kernel->block;
  kernel->global[0] = blocks(w, block.w);
  kernel->global[1] = blocks(h, block.h);
  kernel->global[2] = blocks(d, block.d) * blocks(c, block.c) * blocks(n, block.n);
}

void choose_local_size(const kernel_handle& handle, ocl_kernel* kernel) {
  const uint32_t* given = handle.local;
  size_t wanted[3];
  if (given[0] && given[1] && given[2]) {
    std::copy_n(given, 3, wanted);
    kernel->has_local = true;
  } else {
    // Qualcomm's drivers choose badly, but for one series.
    std::fill_n(wanted, 3, 4);
    kernel->has_local = !handle.tuned && gpu().vendor() == gpu_qualcomm &&
                        gpu().kernel_set().find("adreno_509") == std::string::npos;
  }
  for (int i = 0; i < 3; ++i) kernel->local[i] = std::min(wanted[i], kernel->global[i]);
}

// Work items that a group of this kernel can have; 0 when the driver doesn't tell.
size_t group_limit(const ocl_kernel& kernel) {
  size_t device = 0, own = 0;
  if (cl.clGetDeviceInfo(gpu().device(), CL_DEVICE_MAX_WORK_GROUP_SIZE, sizeof device, &device,
                         nullptr) ||
      cl.clGetKernelWorkGroupInfo(kernel.kernel, gpu().device(), CL_KERNEL_WORK_GROUP_SIZE,
                                  sizeof own, &own, nullptr)) {
    return 0;
  }
  return std::min(device, own);
}

bool enqueue(const ocl_kernel& kernel, cl_event* event) {
  return cl.clEnqueueNDRangeKernel(gpu().queue(), kernel.kernel, 3, nullptr, kernel.global,
                                   kernel.has_local ? kernel.local : nullptr, 0, nullptr,
                                   event) == CL_SUCCESS;
}

std::optional<uint64_t> measure(const ocl_kernel& kernel) {
  cl_event event = nullptr;
  if (!enqueue(kernel, &event)) return {};
  cl_ulong start = 0, end = 0;
  const bool measured =
      !cl.clFlush(gpu().queue()) && !cl.clWaitForEvents(1, &event) &&
      !cl.clGetEventProfilingInfo(event, CL_PROFILING_COMMAND_START, sizeof start, &start,
                                  nullptr) &&
      !cl.clGetEventProfilingInfo(event, CL_PROFILING_COMMAND_END, sizeof end, &end, nullptr);
  if (cl.clReleaseEvent(event) || !measured) return {};
  return (end - start) / 1000;
}

using work_group = std::array<uint32_t, 3>;

// All zeros where the driver's choice is best; none when nothing could be measured.
std::optional<work_group> find_fastest(ocl_kernel* kernel, std::optional<uint32_t> local_memory) {
  std::optional<work_group> best;
  uint64_t best_time = UINT64_MAX;
  if (!local_memory) {  // else the driver's choice wouldn't suit the memory
    kernel->has_local = false;
    const std::optional<uint64_t> time = measure(*kernel);
    if (!time) return {};
    best = work_group{};
    best_time = *time;
  }
  const size_t limit = group_limit(*kernel);
  cl_uint dimensions = 0;
  size_t largest[3];
  if (!limit ||
      cl.clGetDeviceInfo(gpu().device(), CL_DEVICE_MAX_WORK_ITEM_DIMENSIONS, sizeof dimensions,
                         &dimensions, nullptr) ||
      dimensions != 3 ||
      cl.clGetDeviceInfo(gpu().device(), CL_DEVICE_MAX_WORK_ITEM_SIZES, sizeof largest, largest,
                         nullptr)) {
    return {};
  }
  for (int i = 0; i < 3; ++i) largest[i] = std::min(largest[i], kernel->global[i]);
  kernel->has_local = true;
  auto& [x, y, z] = kernel->local;
  for (z = 1; z <= largest[2]; z *= 2) {
    for (y = 1; y <= largest[1]; y *= 2) {
      for (x = 1; x <= largest[0] && x * y * z <= limit; x *= 2) {
        const size_t bytes = (x * kernel->block.w * 4 + 8) * (y * kernel->block.h + 2);
        if (local_memory && cl.clSetKernelArg(kernel->kernel, *local_memory, bytes, nullptr)) {
          continue;
        }
        const std::optional<uint64_t> time = measure(*kernel);
        if (!time || *time >= best_time) continue;
        best = work_group{uint32_t(x), uint32_t(y), uint32_t(z)};
        best_time = *time;
      }
    }
  }
  return best;
}

}  // namespace

bool create_kernel(kernel_handle* handle, const char* name, uint32_t dtype) {
  handle->kernel.set(nullptr);
  std::string variant = name;
  variant += gpu().uses_images() ? "_image" : "_buffer";
  if (dtype == kelp_f16) variant += "_half";
  const ocl_program* program = ocl_runtime::get().program(variant);
  if (!program || program->blocks.empty()) return false;
  const uint32_t entry = handle->variant < program->blocks.size() ? handle->variant : 0;
  const std::string function = "encrypted_kernel_name_" + std::to_string(entry);
  cl_int error = CL_INVALID_VALUE;
  const cl_kernel created = cl.clCreateKernel(program->program, function.c_str(), &error);
  if (!created || error) return false;
  auto* kernel =
      new (std::nothrow) ocl_kernel{variant, created, program->blocks[entry], {}, {}, false};
  if (!kernel) cl.clReleaseKernel(created);
  handle->kernel.set(kernel);
  return kernel != nullptr;
}

void destroy_kernel(kernel_handle* handle) {
  if (ocl_kernel* kernel = handle->kernel.get()) {
    cl.clReleaseKernel(kernel->kernel);
    delete kernel;
  }
  handle->kernel.set(nullptr);
}

const char* kernel_name(const kernel_handle& handle) {
  const ocl_kernel* kernel = handle.kernel.get();
  return kernel ? kernel->name.c_str() : nullptr;
}

bool set_argument(kernel_handle* handle, size_t size, const void* value) {
  const ocl_kernel* kernel = handle->kernel.get();
  return kernel &&
         cl.clSetKernelArg(kernel->kernel, handle->next_argument++, size, value) == CL_SUCCESS;
}

bool set_shared_argument(kernel_handle* handle, const void* address) {
  const ocl_kernel* kernel = handle->kernel.get();
  return kernel && cl.clSetKernelArgSVMPointer(kernel->kernel, handle->next_argument++, address) ==
                       CL_SUCCESS;
}

bool set_work_size(kernel_handle* handle, uint32_t w, uint32_t h, uint32_t d, uint32_t c,
                   uint32_t n) {
  ocl_kernel* kernel = handle->kernel.get();
  if (!kernel || !w || !h || !c) return false;
  d = std::max(d, 1u);
  n = std::max(n, 1u);
  if (!handle->work_w) {
    handle->work_w = w;
    handle->work_h = h;
    handle->work_d = d;
    handle->work_c = c;
    handle->work_n = n;
  }
  set_global_size(kernel, w, h, d, c, n);
  choose_local_size(*handle, kernel);
  return true;
}

uint32_t max_work_group(const kernel_handle& handle) {
  const ocl_kernel* kernel = handle.kernel.get();
  return kernel ? static_cast<uint32_t>(std::bit_floor(group_limit(*kernel))) : 0;
}

bool launch(const kernel_handle& handle, cl_event* event) {
  const ocl_kernel* kernel = handle.kernel.get();
  return !kernel || kernel->global[0] == 0 || enqueue(*kernel, event);
}

std::optional<uint64_t> measure(const kernel_handle& handle) {
  const ocl_kernel* kernel = handle.kernel.get();
  return kernel && kernel->global[0] ? measure(*kernel) : std::nullopt;
}

void tune(kernel_handle* handle, std::optional<uint32_t> local_memory) {
  const ocl_kernel* kernel = handle->kernel.get();
  if (!kernel) return;
  handle->tuned = 1;
  if (!handle->work_w) return;
  ocl_kernel trial = *kernel;
  set_global_size(&trial, handle->work_w, handle->work_h, handle->work_d, handle->work_c,
                  handle->work_n);
  const std::optional<work_group> best = find_fastest(&trial, local_memory);
  if (best) std::copy_n(best->data(), 3, handle->local);
}
