// The networks' device memory: a few buffers that all activations share, and copies of
// the constants.
#pragma once

#include "nn/core/driver.h"
#include "nn/opencl/memory.h"

struct kelp_back_end;
extern const kelp_back_end kelp_ocl_back_end;
extern const kelp_device_ops kelp_ocl_device_ops;
extern const kelp_env_type kelp_ocl_env_type;

// Makes a new network ready for these devices; see building.h. In planner.cpp.
[[nodiscard]] uint32_t kelp_ocl_plan(kelp_net* net);

// Constants begin behind a header of the weights; offsets count from 8 bytes before those.
constexpr uint32_t constants_start = 136;

struct kelp_ocl_env {
  uint32_t type;
  kelp_u32_array numbers;  // kelp_ocl_env_number; activations name theirs, 1 is the first
  kelp_u32_array buffers;  // kelp_ocl_env_buffer
};
static_assert(sizeof(kelp_ocl_env) == 28);

struct kelp_ocl_env_number {
  uint32_t buffer;
  uint32_t reserved;
};

struct kelp_ocl_env_buffer {
  uint32_t reserved[2];
  kelp_tensor tensor;  // align: extents that every tensor in the buffer fits into
};
static_assert(offsetof(kelp_ocl_env_buffer, tensor) == 8);

// Texels hold four columns.
inline int32_t round_up4(int32_t extent) { return (extent + 3) & ~3; }

inline ocl_memory* memory_of(const kelp_tensor& tensor) {
  return reinterpret_cast<ocl_memory*>(tensor.ptr);
}

// Whether a tensor with these extents and pitches lies inside its memory.
bool fits_memory(const kelp_tensor& tensor);

// Gives a tensor the memory of one of the environment's buffers; -1 leaves it as it is.
// False when there is no such buffer, or the tensor doesn't fit.
[[nodiscard]] bool bind_env_buffer(kelp_net* net, int32_t buffer, kelp_tensor* tensor);

// Gives quantised constants copies in 16-bit floats, for operators that compute in those.
// Returns 0, 1 (no memory) or 7.
[[nodiscard]] uint32_t convert_constants_to_half(kelp_net* net, const kelp_ref_list& constants);

// The caller's block of a partial network. Null when the network takes none, or has none.
struct ocl_context_block {
  uint8_t reserved0[40];
  uint32_t bytes;
  uint8_t reserved1[8];
  uint8_t wants_device_copy;  // bit 0
  uint8_t reserved2[3];
  uint32_t refresh;  // bit 0: compute statistics anew
  uint8_t reserved3[12];
  uint32_t memory_offset;  // in the block, of the device copy's ocl_memory*
};
static_assert(offsetof(ocl_context_block, bytes) == 40 &&
              offsetof(ocl_context_block, wants_device_copy) == 52 &&
              offsetof(ocl_context_block, refresh) == 56 &&
              offsetof(ocl_context_block, memory_offset) == 72);

bool accepts_context(const kelp_net* net);
ocl_context_block* context_block(const kelp_net* net);
ocl_memory* context_memory(const ocl_context_block& block);
