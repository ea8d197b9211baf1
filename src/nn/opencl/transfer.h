// Moves tensors between the host's arrays and device memory, whatever their pitches.
#pragma once

#include "nn/opencl/memory.h"

// Distances in elements: from row to row, from plane to plane along D, and from one
// channel's planes to the next channel's.
struct ocl_pitches {
  uint32_t row, plane, block;
  bool operator==(const ocl_pitches&) const = default;
};

// A tensor's pitches in its memory. Packed tensors in buffers have them in `align`.
ocl_pitches device_pitches(const kelp_tensor& tensor);

// All wait until the data has moved, and return false when it couldn't. Uploads clear the
// gaps between rows and planes. Images have pitches of their own: `device` is ignored.
[[nodiscard]] bool upload(uint32_t element_bytes, const kelp_dims& dims, const void* from,
                          const ocl_pitches& host, ocl_memory* to, const ocl_pitches& device);
[[nodiscard]] bool download(uint32_t element_bytes, const kelp_dims& dims, ocl_memory* from,
                            const ocl_pitches& device, void* to, const ocl_pitches& host);

// Frames of a luma plane and one of chroma pairs, half as high: n of w x h pixels. The
// host's must be dense; a device's frame takes two planes.
[[nodiscard]] bool upload_frames(uint32_t element_bytes, const kelp_dims& dims, const void* from,
                                 const ocl_pitches& host, ocl_memory* to,
                                 const ocl_pitches& device);
[[nodiscard]] bool download_frames(uint32_t element_bytes, const kelp_dims& dims, ocl_memory* from,
                                   const ocl_pitches& device, void* to, const ocl_pitches& host);

// Uploads (value - zero point) * scale as 16-bit floats; the values are bytes or 32-bit
// integers.
[[nodiscard]] bool upload_dequantized(const kelp_dims& dims, const void* from, uint32_t dtype,
                                      const ocl_pitches& host, ocl_memory* to,
                                      const ocl_pitches& device, int32_t zero_point, float scale);

// Enqueues a copy from buffer to buffer.
[[nodiscard]] bool copy_rows(uint32_t element_bytes, const kelp_dims& dims, cl_mem from,
                             const ocl_pitches& source, cl_mem to, const ocl_pitches& target);
