// Device memory of one tensor: a buffer or an image, as the device does better. Both
// hold quads of four channels, 8-bit data in one 32-bit word a quad.
#pragma once

#include "nn/vulkan/device.h"

struct kelp_vk_tensor {
  VkBuffer buffer;  // one of buffer and image is set
  VkImage image;
  VkImageView view;
  VkDeviceMemory memory;
  bool borrows_memory;
  uint32_t memory_type;
  uint64_t memory_bytes;
  VkFormat format;
  VkImageLayout layout;  // where the last recording or upload leaves it
  int dimensions;        // images only, like the extents
  uint32_t width, height, depth;
  uint64_t bytes;  // buffers only
};

struct kelp_vk_extent {
  int dimensions;  // of the image, 1 to 3
  uint32_t width, height, depth;
};

struct kelp_vk_memory {
  bool host_visible = false;               // buffers only; else the device's own
  const kelp_vk_tensor* lender = nullptr;  // whose memory to use; must live longer
  bool unbound = false;                    // allocated, but not yet bound
};

// Texels of four channels; UNDEFINED for types that the device doesn't hold.
VkFormat kelp_vk_format(uint32_t dtype);

// Both leave *out null after a failure.
[[nodiscard]] VkResult kelp_vk_make_buffer(const kelp_vk_device& device, uint64_t bytes,
                                           const kelp_vk_memory& memory, kelp_vk_tensor** out);
[[nodiscard]] VkResult kelp_vk_make_image(const kelp_vk_device& device, VkFormat format,
                                          const kelp_vk_extent& extent,
                                          const kelp_vk_memory& memory, kelp_vk_tensor** out);
void kelp_vk_destroy_tensor(const kelp_vk_device& device, kelp_vk_tensor* tensor);

// Null when the memory can't be mapped.
[[nodiscard]] void* kelp_vk_map(const kelp_vk_device& device, const kelp_vk_tensor& tensor);
void kelp_vk_unmap(const kelp_vk_device& device, const kelp_vk_tensor& tensor);
