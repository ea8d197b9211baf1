#include "nn/vulkan/tensors.h"

#include "nn/core/tensor.h"

namespace {

constexpr VkImageType image_types[] = {VK_IMAGE_TYPE_1D, VK_IMAGE_TYPE_2D, VK_IMAGE_TYPE_3D};
constexpr VkImageViewType view_types[] = {VK_IMAGE_VIEW_TYPE_1D, VK_IMAGE_VIEW_TYPE_2D,
                                          VK_IMAGE_VIEW_TYPE_3D};

// The first allowed memory type with all of the properties, UINT32_MAX when there is none.
uint32_t find_memory_type(const kelp_vk_device& device, uint32_t allowed,
                          VkMemoryPropertyFlags wanted) {
  VkPhysicalDeviceMemoryProperties memory;
  vk.GetPhysicalDeviceMemoryProperties(device.physical, &memory);
  for (uint32_t i = 0; i < memory.memoryTypeCount; ++i) {
    if (allowed >> i & 1 && (memory.memoryTypes[i].propertyFlags & wanted) == wanted) return i;
  }
  return UINT32_MAX;
}

// Allocates memory that meets the needs, or takes the lender's.
VkResult provide_memory(const kelp_vk_device& device, const VkMemoryRequirements& needs,
                        const kelp_vk_memory& from, kelp_vk_tensor* tensor) {
  if (const kelp_vk_tensor* lender = from.lender) {
    if (lender->memory_bytes < needs.size || !(needs.memoryTypeBits >> lender->memory_type & 1)) {
      return VK_ERROR_OUT_OF_DEVICE_MEMORY;
    }
    tensor->memory = lender->memory;
    tensor->memory_type = lender->memory_type;
    tensor->memory_bytes = lender->memory_bytes;
    tensor->borrows_memory = true;
    return VK_SUCCESS;
  }
  const VkMemoryPropertyFlags properties =
      from.host_visible ? VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT
                        : VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT;
  VkMemoryAllocateInfo info = {};
  info.sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO;
  info.allocationSize = needs.size;
  info.memoryTypeIndex = find_memory_type(device, needs.memoryTypeBits, properties);
  if (info.memoryTypeIndex == UINT32_MAX) return VK_ERROR_OUT_OF_DEVICE_MEMORY;
  tensor->memory_type = info.memoryTypeIndex;
  tensor->memory_bytes = needs.size;
  return vk.AllocateMemory(device.device, &info, nullptr, &tensor->memory);
}

VkResult fill_buffer(const kelp_vk_device& device, const kelp_vk_memory& memory,
                     kelp_vk_tensor* tensor) {
  VkBufferCreateInfo info = {};
  info.sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO;
  info.size = tensor->bytes;
  info.usage = VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT |
               VK_BUFFER_USAGE_STORAGE_BUFFER_BIT;
  if (const VkResult result = vk.CreateBuffer(device.device, &info, nullptr, &tensor->buffer)) {
    return result;
  }
  VkMemoryRequirements needs;
  vk.GetBufferMemoryRequirements(device.device, tensor->buffer, &needs);
  const VkResult result = provide_memory(device, needs, memory, tensor);
  if (result || memory.unbound) return result;
  return vk.BindBufferMemory(device.device, tensor->buffer, tensor->memory, 0);
}

VkResult fill_image(const kelp_vk_device& device, int dimensions, const kelp_vk_memory& memory,
                    kelp_vk_tensor* tensor) {
  VkImageCreateInfo info = {};
  info.sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO;
  info.flags = VK_IMAGE_CREATE_ALIAS_BIT;
  info.imageType = image_types[dimensions - 1];
  info.format = tensor->format;
  info.extent = {tensor->width, tensor->height, tensor->depth};
  info.mipLevels = info.arrayLayers = 1;
  info.samples = VK_SAMPLE_COUNT_1_BIT;
  info.tiling = VK_IMAGE_TILING_OPTIMAL;
  info.usage = VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT |
               VK_IMAGE_USAGE_SAMPLED_BIT | VK_IMAGE_USAGE_STORAGE_BIT;
  // Drivers needn't refuse what they can't hold.
  VkImageFormatProperties limits;
  VkResult result = vk.GetPhysicalDeviceImageFormatProperties(
      device.physical, info.format, info.imageType, info.tiling, info.usage, info.flags, &limits);
  if (result) return result;
  if (info.extent.width > limits.maxExtent.width || info.extent.height > limits.maxExtent.height ||
      info.extent.depth > limits.maxExtent.depth) {
    return VK_ERROR_FORMAT_NOT_SUPPORTED;
  }
  result = vk.CreateImage(device.device, &info, nullptr, &tensor->image);
  if (result) return result;
  VkMemoryRequirements needs;
  vk.GetImageMemoryRequirements(device.device, tensor->image, &needs);
  result = provide_memory(device, needs, memory, tensor);
  if (result || memory.unbound) return result;
  result = vk.BindImageMemory(device.device, tensor->image, tensor->memory, 0);
  if (result) return result;
  VkImageViewCreateInfo view = {};
  view.sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO;
  view.image = tensor->image;
  view.viewType = view_types[dimensions - 1];
  view.format = tensor->format;
  view.subresourceRange = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
  return vk.CreateImageView(device.device, &view, nullptr, &tensor->view);
}

// Hands the tensor over, or releases what a failed step left of it.
VkResult finish(const kelp_vk_device& device, VkResult result, kelp_vk_tensor* tensor,
                kelp_vk_tensor** out) {
  if (result) kelp_vk_destroy_tensor(device, tensor);
  *out = result ? nullptr : tensor;
  return result;
}

}  // namespace

VkFormat kelp_vk_format(uint32_t dtype) {
  switch (dtype) {
    case kelp_f32:
      return VK_FORMAT_R32G32B32A32_SFLOAT;
    case kelp_f16:
      return VK_FORMAT_R16G16B16A16_SFLOAT;
    case kelp_u8:
      return VK_FORMAT_R32_UINT;
    case kelp_i32:
      return VK_FORMAT_R32G32B32A32_SINT;
    case kelp_u16:
      return VK_FORMAT_R16G16B16A16_UINT;
    default:
      return VK_FORMAT_UNDEFINED;
  }
}

VkResult kelp_vk_make_buffer(const kelp_vk_device& device, uint64_t bytes,
                             const kelp_vk_memory& memory, kelp_vk_tensor** out) {
  auto* tensor = new kelp_vk_tensor();
  tensor->bytes = bytes;
  const VkResult result =
      bytes ? fill_buffer(device, memory, tensor) : VK_ERROR_INITIALIZATION_FAILED;
  return finish(device, result, tensor, out);
}

VkResult kelp_vk_make_image(const kelp_vk_device& device, VkFormat format,
                            const kelp_vk_extent& extent, const kelp_vk_memory& memory,
                            kelp_vk_tensor** out) {
  auto* tensor = new kelp_vk_tensor();
  tensor->format = format;
  tensor->dimensions = extent.dimensions;
  tensor->width = extent.width;
  tensor->height = extent.height;
  tensor->depth = extent.depth;
  const bool exists =
      format != VK_FORMAT_UNDEFINED && extent.width && extent.height && extent.depth;
  const VkResult result = exists ? fill_image(device, extent.dimensions, memory, tensor)
                                 : VK_ERROR_FORMAT_NOT_SUPPORTED;
  return finish(device, result, tensor, out);
}

void kelp_vk_destroy_tensor(const kelp_vk_device& device, kelp_vk_tensor* tensor) {
  if (!tensor) return;
  if (tensor->buffer) vk.DestroyBuffer(device.device, tensor->buffer, nullptr);
  if (tensor->view) vk.DestroyImageView(device.device, tensor->view, nullptr);
  if (tensor->image) vk.DestroyImage(device.device, tensor->image, nullptr);
  if (tensor->memory && !tensor->borrows_memory) {
    vk.FreeMemory(device.device, tensor->memory, nullptr);
  }
  delete tensor;
}

void* kelp_vk_map(const kelp_vk_device& device, const kelp_vk_tensor& tensor) {
  void* host = nullptr;
  const VkResult result = vk.MapMemory(device.device, tensor.memory, 0, VK_WHOLE_SIZE, 0, &host);
  return result ? nullptr : host;
}

void kelp_vk_unmap(const kelp_vk_device& device, const kelp_vk_tensor& tensor) {
  vk.UnmapMemory(device.device, tensor.memory);
}
