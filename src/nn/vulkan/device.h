// The Vulkan instance and device that all networks of the process share.
#pragma once

#include "nn/vulkan/functions.h"

struct kelp_vk_device {
  VkDevice device;
  VkPhysicalDevice physical;
  VkQueue queue;  // computes and copies
  uint32_t queue_family;
  uint32_t api_version, driver_version, vendor_id, device_id;
  uint8_t pipeline_cache_uuid[VK_UUID_SIZE];
  uint32_t max_invocations;
  uint32_t max_group_size[3];
  uint32_t max_group_count[3];
  uint32_t max_extent;     // of a 3-D image
  uint32_t max_buffer;     // bytes that a shader reaches
  float timestamp_period;  // nanoseconds; 0 when the queue writes no times
  // Versions of the extensions in use, 0 where the device has none.
  uint32_t float16_int8, storage_8bit, storage_16bit, integer_dot_product;
  uint32_t subgroup_size;
};

constexpr int32_t kelp_vk_any_device = -1;

[[nodiscard]] VkResult kelp_vk_create_instance(VkInstance* instance);
void kelp_vk_destroy_instance(VkInstance instance);

// Takes the first device of a VkPhysicalDeviceType, or simply the first for
// kelp_vk_any_device; VK_ERROR_DEVICE_LOST when there is none that computes. Options
// that nobody filled in ask for type 0: where no device has it, the first serves too.
[[nodiscard]] VkResult kelp_vk_create_device(VkInstance instance, int32_t type,
                                             kelp_vk_device* out);
void kelp_vk_destroy_device(const kelp_vk_device& device);

[[nodiscard]] VkResult kelp_vk_create_sampler(VkDevice device, VkFilter filter,
                                              VkSamplerAddressMode mode, VkSampler* out);

// The first requested layer that isn't there gives VK_ERROR_UNKNOWN.
[[nodiscard]] VkResult kelp_vk_layers_present(const char* const* requested, uint32_t count,
                                              const VkLayerProperties* layers,
                                              uint32_t layer_count);

const char* kelp_vk_result_name(VkResult result);
