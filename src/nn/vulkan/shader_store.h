// The shaders lie beside this library in one of their own, so that they can be
// replaced without it. It exports kelp_shader_table, which an empty name ends.
#pragma once

#include "nn/vulkan/device.h"

struct kelp_shader {
  const char* name;
  const uint32_t* words;  // SPIR-V
  uint64_t bytes;
};

struct kelp_vk_shader_store {
  void* library;
  const kelp_shader* table;  // ascending by name
  uint32_t count;
  VkShaderModule* modules;  // one for each row of the table
};

// Without a library the store stays empty, which is no failure. Drivers that can't keep
// modules apart from pipelines get none made here.
[[nodiscard]] VkResult kelp_vk_preload_shader_modules(VkDevice device, bool make_modules,
                                                      kelp_vk_shader_store* store);
void kelp_vk_destroy_shader_modules(VkDevice device, kelp_vk_shader_store* store);

// Null for an unknown name.
VkShaderModule kelp_vk_shader_module(const kelp_vk_shader_store& store, const char* name);
// A module that the caller destroys.
VkShaderModule kelp_vk_make_shader_module(VkDevice device, const kelp_vk_shader_store& store,
                                          const char* name);
