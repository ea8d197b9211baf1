#include "nn/opencl/kernel.h"

#include <algorithm>
#include <bit>
#include <new>
#include <string>

#include "nn/core/tensor.h"
#include "nn/opencl/runtime.h"

struct ocl_kernel {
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
  auto* kernel = new (std::nothrow) ocl_kernel{created, program->blocks[entry], {}, {}, false};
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

bool set_argument(kernel_handle* handle, size_t size, const void* value) {
  const ocl_kernel* kernel = handle->kernel.get();
  return kernel &&
         cl.clSetKernelArg(kernel->kernel, handle->next_argument++, size, value) == CL_SUCCESS;
}

bool set_work_size(kernel_handle* handle, uint32_t w, uint32_t h, uint32_t d, uint32_t c,
                   uint32_t n) {
  ocl_kernel* kernel = handle->kernel.get();
  if (!kernel || !w || !h || !c) return false;
  const kernel_block& block = kernel->block;
  kernel->global[0] = blocks(w, block.w);
  kernel->global[1] = blocks(h, block.h);
  kernel->global[2] =
      blocks(std::max(d, 1u), block.d) * blocks(c, block.c) * blocks(std::max(n, 1u), block.n);
  choose_local_size(*handle, kernel);
  return true;
}

uint32_t max_work_group(const kernel_handle& handle) {
  const ocl_kernel* kernel = handle.kernel.get();
  if (!kernel) return 0;
  size_t device = 0, own = 0;
  if (cl.clGetDeviceInfo(gpu().device(), CL_DEVICE_MAX_WORK_GROUP_SIZE, sizeof device, &device,
                         nullptr) ||
      cl.clGetKernelWorkGroupInfo(kernel->kernel, gpu().device(), CL_KERNEL_WORK_GROUP_SIZE,
                                  sizeof own, &own, nullptr)) {
    return 0;
  }
  return static_cast<uint32_t>(std::bit_floor(std::min(device, own)));
}

bool launch(const kernel_handle& handle) {
  const ocl_kernel* kernel = handle.kernel.get();
  if (!kernel || kernel->global[0] == 0) return true;
  return cl.clEnqueueNDRangeKernel(gpu().queue(), kernel->kernel, 3, nullptr, kernel->global,
                                   kernel->has_local ? kernel->local : nullptr, 0, nullptr,
                                   nullptr) == CL_SUCCESS;
}
