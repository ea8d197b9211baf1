// Compute pipelines, each with its shader chosen by name and its bindings fixed.
#pragma once

#include <string>

#include "nn/vulkan/tensors.h"

enum class kelp_vk_access {
  constant,  // uploaded once, or a placeholder
  read,
  write,
};

struct kelp_vk_binding {
  kelp_vk_tensor* tensor;
  kelp_vk_access access;
};
constexpr uint32_t kelp_vk_max_bindings = 10;
constexpr uint32_t kelp_vk_max_spec = 24;
constexpr uint32_t kelp_vk_max_push = 32;  // all that a device must offer

struct kelp_vk_pipeline {
  VkDescriptorSetLayout set_layout;
  VkDescriptorPool descriptor_pool;
  VkDescriptorSet set;
  VkPipelineLayout layout;
  VkPipeline pipeline;
  uint32_t local[3];
  uint32_t global[3];
  uint32_t slot;
  std::string timed_name;  // empty: runs aren't timed
  uint32_t query;          // its pair of timestamps
};

struct kelp_vk_pipeline_request {
  const char* name;  // without the suffixes that tell modes and types apart
  const kelp_vk_binding* bindings;
  uint32_t binding_count;
  const int32_t* spec;  // constants behind the three of the work-group size
  uint32_t spec_count;
  uint32_t push_count;  // words
  uint32_t global[3];
  uint32_t local[3];
  uint32_t dtype;
  uint32_t slot;
};

// The shader that serves a base name on this device: "eltwise_buffer_half_sa".
std::string kelp_vk_shader_name(const char* base, uint32_t dtype);

// Null when there is no such shader, or the device can't run it. The bound tensors must
// live as long as the pipeline.
[[nodiscard]] kelp_vk_pipeline* kelp_vk_get_pipeline(const kelp_vk_pipeline_request& request);
void kelp_vk_destroy_pipeline(kelp_vk_pipeline* pipeline);

// One step of it: the layout for the pipeline's set and so many words.
[[nodiscard]] VkResult kelp_vk_create_pipeline_layout(VkDevice device, uint32_t push_count,
                                                      kelp_vk_pipeline* pipeline);

// Compiled pipelines can be kept between runs of a program. The data is malloc'd.
//
// This is for tools and tests, which may put a cache into the environment. No network calls
// anything from here on.
[[nodiscard]] VkResult kelp_vk_pipeline_cache_create(VkDevice device, const void* data,
                                                     size_t bytes, VkPipelineCache* out);
[[nodiscard]] VkResult kelp_vk_pipeline_cache_data(VkDevice device, VkPipelineCache cache,
                                                   void** data, size_t* bytes);
[[nodiscard]] VkResult kelp_vk_pipeline_cache_merge(VkDevice device, const VkPipelineCache* sources,
                                                    uint32_t count, VkPipelineCache destination);
void kelp_vk_pipeline_cache_destroy(VkDevice device, VkPipelineCache cache);
// Whether another device or driver wrote the data.
bool kelp_vk_cache_header_mismatch(const kelp_vk_device& device, const void* data, size_t bytes);
