// The Vulkan driver's functions, found at run time: vk.CreateBuffer(...).
#pragma once

#define VK_NO_PROTOTYPES
#include <vulkan/vulkan_core.h>

// Each function once, with who answers for it.
// clang-format off
#define KELP_VK_FUNCTIONS(instance, device)                                                     \
  device(AllocateCommandBuffers) device(AllocateDescriptorSets) device(AllocateMemory)          \
  device(BeginCommandBuffer) device(BindBufferMemory) device(BindImageMemory)                   \
  device(CmdBindDescriptorSets) device(CmdBindPipeline) device(CmdCopyBuffer)                   \
  device(CmdCopyBufferToImage) device(CmdCopyImage) device(CmdCopyImageToBuffer)                \
  device(CmdCopyQueryPoolResults) device(CmdDispatch) device(CmdExecuteCommands)                \
  device(CmdPipelineBarrier) device(CmdPushConstants) device(CmdResetQueryPool)                 \
  device(CmdWriteTimestamp) device(CreateBuffer) device(CreateBufferView)                       \
  device(CreateCommandPool) device(CreateComputePipelines) device(CreateDescriptorPool)         \
  device(CreateDescriptorSetLayout) instance(CreateDevice) device(CreateFence)                  \
  device(CreateImage) device(CreateImageView) device(CreatePipelineCache)                       \
  device(CreatePipelineLayout) device(CreateQueryPool) device(CreateSampler)                    \
  device(CreateShaderModule) device(DestroyBuffer) device(DestroyBufferView)                    \
  device(DestroyCommandPool) device(DestroyDescriptorPool) device(DestroyDescriptorSetLayout)   \
  device(DestroyDevice) device(DestroyFence) device(DestroyImage) device(DestroyImageView)      \
  instance(DestroyInstance) device(DestroyPipeline) device(DestroyPipelineCache)                \
  device(DestroyPipelineLayout) device(DestroyQueryPool) device(DestroySampler)                 \
  device(DestroyShaderModule) device(EndCommandBuffer)                                          \
  instance(EnumerateDeviceExtensionProperties) instance(EnumerateDeviceLayerProperties)         \
  instance(EnumeratePhysicalDevices) device(FreeCommandBuffers) device(FreeDescriptorSets)      \
  device(FreeMemory) device(GetBufferMemoryRequirements) instance(GetDeviceProcAddr)            \
  device(GetDeviceQueue) device(GetImageMemoryRequirements) device(GetImageSubresourceLayout)   \
  instance(GetPhysicalDeviceFeatures) instance(GetPhysicalDeviceFormatProperties)               \
  instance(GetPhysicalDeviceImageFormatProperties) instance(GetPhysicalDeviceMemoryProperties)  \
  instance(GetPhysicalDeviceProperties) instance(GetPhysicalDeviceQueueFamilyProperties)        \
  instance(GetPhysicalDeviceSparseImageFormatProperties) device(GetPipelineCacheData)           \
  device(GetQueryPoolResults) device(MapMemory) device(MergePipelineCaches) device(QueueSubmit) \
  device(ResetCommandBuffer) device(ResetCommandPool) device(ResetFences) device(UnmapMemory)   \
  device(UpdateDescriptorSets) device(WaitForFences)
// clang-format on

// Filled while the first network acquires the environment, read by every thread that
// runs one.
struct kelp_vk_functions {
  void* library;
  PFN_vkGetInstanceProcAddr GetInstanceProcAddr;
  PFN_vkCreateInstance CreateInstance;
  PFN_vkEnumerateInstanceExtensionProperties EnumerateInstanceExtensionProperties;
  PFN_vkEnumerateInstanceLayerProperties EnumerateInstanceLayerProperties;
  PFN_vkEnumerateInstanceVersion EnumerateInstanceVersion;  // null before Vulkan 1.1
#define KELP_VK_DECLARE(name) PFN_vk##name name;
  KELP_VK_FUNCTIONS(KELP_VK_DECLARE, KELP_VK_DECLARE)
#undef KELP_VK_DECLARE
  PFN_vkGetPhysicalDeviceFeatures2KHR GetPhysicalDeviceFeatures2KHR;  // null without extension
};
extern kelp_vk_functions vk;

// Opens the system's Vulkan library. Returns 0, or -1 when there is none.
[[nodiscard]] int kelp_vk_load_library();
void kelp_vk_unload_library();

// Both return whether the driver offers all that can't be done without.
[[nodiscard]] bool kelp_vk_load_instance_functions(VkInstance instance);
[[nodiscard]] bool kelp_vk_load_device_functions(VkDevice device);
