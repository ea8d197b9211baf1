// Device memory of tensors: buffers, or images whose texels hold four neighbours of a row.
#pragma once

#include <optional>

#include "nn/core/tensor.h"
#include "nn/opencl/library.h"

// Elements along three axes, the innermost first.
struct ocl_extents {
  uint32_t d0, d1, d2;
};
// Each rounded up to its alignment, a power of two.
ocl_extents round_up(const ocl_extents& extents, const ocl_extents& alignments);

// How a tensor lies on devices that use images; on others everything is a buffer.
enum class ocl_form {
  packed,  // a 3-D image: a row of texels for each row, a slice for each plane
  planes,  // a 2-D image: one row for each plane
  vector,  // a buffer all the same
};

// None for layouts that have no place on a device.
std::optional<ocl_form> ocl_form_of(uint32_t layout);
// To what the device rounds up the extents of a tensor in that form.
ocl_extents ocl_alignments(ocl_form form, uint32_t d0);

// Who uses the memory. Drivers can place it better when they know.
enum class ocl_access {
  all,
  device,     // the host can't map it
  from_host,  // the host writes, kernels read
  to_host,    // kernels write, the host reads
};

class ocl_memory {
 public:
  // Memory for the extents, each rounded up to its alignment (a power of two). Null when
  // the device refuses, or can't store elements of that type.
  static ocl_memory* create(ocl_form form, uint32_t dtype, ocl_extents extents,
                            ocl_extents alignments, ocl_access access = ocl_access::all);
  // The same by the tensor's layout.
  static ocl_memory* create(uint32_t layout, uint32_t dtype, ocl_extents extents);
  // A window on a buffer, which must outlive it, for kernels to read; null when the device can't
  // start one at that offset. Images get memory of their own where the device can't place them on
  // the buffer: fill it anew.
  static ocl_memory* view(const ocl_memory& buffer, uint32_t byte_offset, uint32_t layout,
                          uint32_t dtype, ocl_extents extents);
  ~ocl_memory();
  ocl_memory(const ocl_memory&) = delete;
  ocl_memory& operator=(const ocl_memory&) = delete;

  // What kernels get.
  cl_mem handle() const { return memory_; }
  // The same memory as a plain buffer; null where the device has no such view of images.
  cl_mem buffer_handle();
  // For a 3-D image whose memory the host has too, behind a file descriptor:
  // buffer_handle then is a buffer on that memory. Both stay the caller's.
  void set_host_memory(int descriptor, void* address);

  bool is_image() const { return kind_ != kind::buffer; }
  uint32_t dtype() const { return dtype_; }
  const ocl_extents& extents() const { return extents_; }
  // Distances in elements. An image's are its mapping's; the first call may map it.
  uint32_t row_stride();
  uint32_t plane_stride();
  // Size of a mapping, gaps included.
  uint64_t mapped_bytes();

  // Waits for the device, and gives the host all of the memory until unmap. Null on
  // failure, and where the host has no access. Maps don't nest.
  void* map();
  bool unmap();  // false when the device may miss what the host wrote

  // Fills it with zeros.
  [[nodiscard]] bool clear();

  // Moves `bytes` from the start on, an image's with the gaps of its mapping. False when
  // they don't fit.
  [[nodiscard]] bool write(const void* from, uint64_t bytes);
  [[nodiscard]] bool read(void* to, uint64_t bytes);

 private:
  enum class kind { buffer, image2d, image3d };

  ocl_memory(ocl_form form, uint32_t dtype, ocl_extents extents, ocl_extents alignments,
             ocl_access access = ocl_access::all);
  bool allocate();
  bool place_on(const ocl_memory& buffer, uint32_t byte_offset);
  cl_image_desc image_desc() const;
  bool learn_strides();
  cl_mem wrap_host_memory(cl_int* error);

  kind kind_;
  uint32_t dtype_;
  ocl_access access_;
  ocl_extents extents_;  // rounded up
  uint64_t bytes_;       // of a buffer
  uint32_t row_stride_ = 0, plane_stride_ = 0;
  cl_mem memory_ = nullptr;
  cl_mem buffer_ = nullptr;  // view of an image
  void* mapped_ = nullptr;
  int host_descriptor_ = -1;
  void* host_address_ = nullptr;
};
