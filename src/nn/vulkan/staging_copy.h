// Copies between a caller's dense buffer and staging memory, where items and rows of
// results lie further apart.
#pragma once

#include "nn/vulkan/environment.h"

// n items of `planes` planes of h rows of w elements.
struct kelp_staging_extents {
  uint32_t w, h, planes, n, element_bytes;
};

// Items start where planes are rounded up to quads.
uint64_t kelp_packed_bytes(const kelp_staging_extents& e);
[[nodiscard]] VkResult kelp_vk_upload_packed(const kelp_vk_tensor& staging, const void* source,
                                             const kelp_staging_extents& e);

// Rows are rounded up to quads too; then items have as many planes as there are.
uint64_t kelp_padded_bytes(const kelp_staging_extents& e);
[[nodiscard]] VkResult kelp_vk_download_unpacked(const kelp_vk_tensor& staging, void* out,
                                                 const kelp_staging_extents& e);
