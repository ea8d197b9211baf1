#include "nn/opencl/shared_memory.h"

#include <cstring>
#include <new>

#include "nn/opencl/runtime.h"

ocl_shared_memory* ocl_shared_memory::create(uint32_t dtype, ocl_extents extents,
                                             ocl_extents alignments) {
  auto* memory = new (std::nothrow) ocl_shared_memory;
  if (!memory) return nullptr;
  const auto [d0, d1, d2] = round_up(extents, alignments);
  memory->row_stride_ = d0;
  memory->plane_stride_ = d0 * d1;
  memory->bytes_ = uint64_t{d0} * d1 * d2 * element_bytes(dtype);
  memory->address_ = static_cast<char*>(
      cl.clSVMAlloc(ocl_runtime::get().context(), CL_MEM_READ_WRITE, memory->bytes_, 0));
  if (memory->address_) return memory;
  delete memory;
  return nullptr;
}

ocl_shared_memory::~ocl_shared_memory() {
  if (!address_) return;
  void* address = address_;
  cl_event event = nullptr;
  if (cl.clEnqueueSVMFree(ocl_runtime::get().queue(), 1, &address, nullptr, nullptr, 0, nullptr,
                          &event)) {
    return;
  }
  cl.clWaitForEvents(1, &event);
  cl.clReleaseEvent(event);
}

void* ocl_shared_memory::at(uint64_t byte_offset) const {
  return byte_offset < bytes_ ? address_ + byte_offset : nullptr;
}

void* ocl_shared_memory::map() {
  const cl_int error =
      cl.clEnqueueSVMMap(ocl_runtime::get().queue(), true, CL_MAP_READ | CL_MAP_WRITE, address_,
                         bytes_, 0, nullptr, nullptr);
  return error ? nullptr : address_;
}

bool ocl_shared_memory::unmap() {
  return cl.clEnqueueSVMUnmap(ocl_runtime::get().queue(), address_, 0, nullptr, nullptr) ==
         CL_SUCCESS;
}

bool ocl_shared_memory::clear() {
  void* data = map();
  if (!data) return false;
  std::memset(data, 0, bytes_);
  return unmap();
}
