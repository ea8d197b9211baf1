// Memory that host and device have at the same address. Kernels get it through
// set_shared_argument.
//
// It is for tools and tests that run kernels by themselves. No network uses it: theirs is the
// memory of memory.h.
#pragma once

#include "nn/opencl/memory.h"

class ocl_shared_memory {
 public:
  // Memory for the extents, each rounded up to its alignment (a power of two). Null when
  // the device refuses.
  static ocl_shared_memory* create(uint32_t dtype, ocl_extents extents, ocl_extents alignments);
  ~ocl_shared_memory();  // waits until the device has done with it
  ocl_shared_memory(const ocl_shared_memory&) = delete;
  ocl_shared_memory& operator=(const ocl_shared_memory&) = delete;

  // A place inside, for kernels; null beyond the end.
  void* at(uint64_t byte_offset) const;
  uint64_t bytes() const { return bytes_; }
  // Distances in elements.
  uint32_t row_stride() const { return row_stride_; }
  uint32_t plane_stride() const { return plane_stride_; }

  // Waits for the device, and gives the host the memory until unmap. Null on failure.
  void* map();
  bool unmap();
  // Fills it with zeros.
  [[nodiscard]] bool clear();

 private:
  ocl_shared_memory() = default;

  char* address_ = nullptr;
  uint64_t bytes_ = 0;
  uint32_t row_stride_ = 0, plane_stride_ = 0;
};
