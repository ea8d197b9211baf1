#include "nn/vulkan/staging_copy.h"

#include <cstring>

namespace {

uint64_t round_up4(uint64_t value) { return (value + 3) / 4 * 4; }

uint64_t plane_bytes(const kelp_staging_extents& e, uint64_t row) {
  return row * e.h * e.element_bytes;
}

// From item to item of a result.
uint64_t result_stride(const kelp_staging_extents& e) {
  const uint64_t planes = e.w % 4 == 0 ? round_up4(e.planes) : e.planes;
  return plane_bytes(e, round_up4(e.w)) * planes;
}

}  // namespace

uint64_t kelp_packed_bytes(const kelp_staging_extents& e) {
  return plane_bytes(e, e.w) * ((e.n - uint64_t{1}) * round_up4(e.planes) + e.planes);
}

VkResult kelp_vk_upload_packed(const kelp_vk_tensor& staging, const void* source,
                               const kelp_staging_extents& e) {
  const kelp_vk_device& device = kelp_vk_environment().device;
  auto* out = static_cast<char*>(kelp_vk_map(device, staging));
  if (!out) return VK_ERROR_MEMORY_MAP_FAILED;
  const uint64_t bytes = plane_bytes(e, e.w) * e.planes;
  const uint64_t stride = plane_bytes(e, e.w) * round_up4(e.planes);
  for (uint64_t n = 0; n < e.n; ++n) {
    std::memcpy(out + n * stride, static_cast<const char*>(source) + n * bytes, bytes);
  }
  kelp_vk_unmap(device, staging);
  return VK_SUCCESS;
}

uint64_t kelp_padded_bytes(const kelp_staging_extents& e) {
  return (e.n - uint64_t{1}) * result_stride(e) + plane_bytes(e, round_up4(e.w)) * e.planes;
}

VkResult kelp_vk_download_unpacked(const kelp_vk_tensor& staging, void* out,
                                   const kelp_staging_extents& e) {
  const kelp_vk_device& device = kelp_vk_environment().device;
  const auto* source = static_cast<const char*>(kelp_vk_map(device, staging));
  if (!source) return VK_ERROR_MEMORY_MAP_FAILED;
  auto* to = static_cast<char*>(out);
  // Rows without a gap are copied together.
  const bool is_dense = e.w % 4 == 0;
  const uint64_t rows = uint64_t{e.planes} * e.h;
  const uint64_t bytes = uint64_t{e.w} * e.element_bytes * (is_dense ? rows : 1);
  const uint64_t row = round_up4(e.w) * e.element_bytes;
  for (uint64_t n = 0; n < e.n; ++n) {
    for (uint64_t y = 0; y < (is_dense ? 1 : rows); ++y, to += bytes) {
      std::memcpy(to, source + n * result_stride(e) + y * row, bytes);
    }
  }
  kelp_vk_unmap(device, staging);
  return VK_SUCCESS;
}
