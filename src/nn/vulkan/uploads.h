// Constants on their way to the device, and tensors on their way back.
#pragma once

#include "nn/vulkan/recording.h"

// A constant's extents as its tensor record has them: for weights `n` output and `c`
// input channels.
struct kelp_vk_constant {
  const void* data;
  kelp_dims dims;
  int32_t groups;  // below 2: none
  uint32_t layout;
  uint32_t dtype;
};

// Bytes that an upload reads, 0 for a layout that constants don't have.
uint64_t kelp_vk_constant_bytes(const kelp_vk_constant& constant);

// Uploads a constant as shaders read it and waits for the copy. Null for other layouts,
// for what the device can't hold, and when a step fails.
//   planar (0), bias (2)  a vector of n values, four a texel; in buffers n planes, too
//   weights (1, 3, 15)    packed; x input channel, y output channel / 4, z kernel cell
//   weights in 3-D (20)   the same, cells in the order depth, height, width
kelp_vk_tensor* kelp_vk_const_tensor_new(const kelp_vk_constant& constant, uint32_t slot);

// The same for transformed weights: 64 values for each quad of a and b.
kelp_vk_tensor* kelp_vk_tensor_from_host(const void* data, uint32_t a, uint32_t b, uint32_t dtype,
                                         uint32_t slot);

// Whole tensors, quads as shaders see them, through memory of the host. `bytes` may be
// less than the tensor holds: an upload fills the rest with zeros. Images are left in
// the given layout, and must be in the one noted.
[[nodiscard]] VkResult kelp_vk_upload(kelp_vk_tensor* tensor, const void* data, uint64_t bytes,
                                      VkImageLayout layout, uint32_t slot);
[[nodiscard]] VkResult kelp_vk_download(kelp_vk_tensor* tensor, void* data, uint64_t bytes,
                                        uint32_t slot);

// Planar values of 4 bytes to and from a tensor's quads; k planes of h rows of w values.
[[nodiscard]] VkResult kelp_vk_pack_c4(kelp_vk_tensor* tensor, const uint32_t* source, uint32_t w,
                                       uint32_t h, uint32_t k, uint32_t slot);
[[nodiscard]] VkResult kelp_vk_unpack_c4(uint32_t* out, kelp_vk_tensor* tensor, uint32_t w,
                                         uint32_t h, uint32_t k, uint32_t slot);
