// The tests' libvulkan.so; see support/vulkan_driver.h.
#include <dlfcn.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <type_traits>
#include <vector>

#include "nn/vulkan/functions.h"
#include "support/vulkan_driver.h"

extern "C" __attribute__((visibility("default"))) VulkanDriver vulkanDriver;
VulkanDriver vulkanDriver;

namespace {

constexpr VkResult kForcedError = VK_ERROR_OUT_OF_DEVICE_MEMORY;

PFN_vkGetInstanceProcAddr RealLookup() {
  static const auto lookup = [] {
    // Once unloaded, the validation layer's leaks could no longer be told from ours.
    for (const char* kept : {"libvulkan_lvp.so", "libVkLayer_khronos_validation.so"}) {
      dlopen(kept, RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    }
    return reinterpret_cast<PFN_vkGetInstanceProcAddr>(
        dlsym(dlopen("libvulkan.so.1", RTLD_NOW | RTLD_LOCAL), "vkGetInstanceProcAddr"));
  }();
  return lookup;
}

VKAPI_ATTR VkBool32 VKAPI_CALL CountMessage(VkDebugUtilsMessageSeverityFlagBitsEXT,
                                            VkDebugUtilsMessageTypeFlagsEXT,
                                            const VkDebugUtilsMessengerCallbackDataEXT* data,
                                            void*) {
  std::fprintf(stderr, "%s\n", data->pMessage);
  std::atomic_ref(vulkanDriver.messages).fetch_add(1);
  return VK_FALSE;
}

VkDebugUtilsMessengerEXT activeMessenger;  // of the one instance that there is

// Of all the shaders only an instance's first can fail: there are hundreds.
bool hasShaders;

bool MustFail() {
  std::atomic_ref(vulkanDriver.calls).fetch_add(1);
  return vulkanDriver.failingCall != 0 && std::atomic_ref(vulkanDriver.failingCall)-- == 1;
}

// What each function answers: the driver's own result unless an overload below knows
// better.
#define DECLARE_TAG(name)                             \
  struct tag_##name {                                 \
    static constexpr std::string_view label = #name;  \
    using Type = std::remove_pointer_t<PFN_vk##name>; \
    static inline Type* real;                         \
  };
DECLARE_TAG(CreateInstance)
DECLARE_TAG(EnumerateInstanceExtensionProperties)
DECLARE_TAG(EnumerateInstanceLayerProperties)
KELP_VK_FUNCTIONS(DECLARE_TAG, DECLARE_TAG)

template <typename Tag, typename... Arguments>
auto Answer(Tag, Arguments... arguments) {
  return Tag::real(arguments...);
}

VkResult Answer(tag_CreateInstance, const VkInstanceCreateInfo* info,
                const VkAllocationCallbacks* memory, VkInstance* instance) {
  if (!vulkanDriver.validates) return tag_CreateInstance::real(info, memory, instance);
  VkDebugUtilsMessengerCreateInfoEXT messenger = {};
  messenger.sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_MESSENGER_CREATE_INFO_EXT;
  messenger.messageSeverity = VK_DEBUG_UTILS_MESSAGE_SEVERITY_WARNING_BIT_EXT |
                              VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT;
  messenger.messageType = VK_DEBUG_UTILS_MESSAGE_TYPE_VALIDATION_BIT_EXT;
  messenger.pfnUserCallback = CountMessage;
  const VkValidationFeatureEnableEXT enabled =
      VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT;
  VkValidationFeaturesEXT features = {};
  features.sType = VK_STRUCTURE_TYPE_VALIDATION_FEATURES_EXT;
  features.pNext = &messenger;
  features.enabledValidationFeatureCount = 1;
  features.pEnabledValidationFeatures = &enabled;
  std::vector<const char*> extensions(info->ppEnabledExtensionNames,
                                      info->ppEnabledExtensionNames + info->enabledExtensionCount);
  extensions.push_back(VK_EXT_DEBUG_UTILS_EXTENSION_NAME);
  const char* layer = "VK_LAYER_KHRONOS_validation";
  VkInstanceCreateInfo validated = *info;
  validated.pNext = &features;
  validated.enabledLayerCount = 1;
  validated.ppEnabledLayerNames = &layer;
  validated.enabledExtensionCount = static_cast<uint32_t>(extensions.size());
  validated.ppEnabledExtensionNames = extensions.data();
  const VkResult result = tag_CreateInstance::real(&validated, memory, instance);
  if (result) {
    std::fprintf(stderr, "the validation layers are missing\n");
    ++vulkanDriver.messages;
    return result;
  }
  const auto create = reinterpret_cast<PFN_vkCreateDebugUtilsMessengerEXT>(
      RealLookup()(*instance, "vkCreateDebugUtilsMessengerEXT"));
  return create(*instance, &messenger, nullptr, &activeMessenger);
}

void Answer(tag_DestroyInstance, VkInstance instance, const VkAllocationCallbacks* memory) {
  const auto destroy = reinterpret_cast<PFN_vkDestroyDebugUtilsMessengerEXT>(
      RealLookup()(instance, "vkDestroyDebugUtilsMessengerEXT"));
  if (activeMessenger) destroy(instance, activeMessenger, nullptr);
  activeMessenger = {};
  tag_DestroyInstance::real(instance, memory);
}

void Answer(tag_GetPhysicalDeviceProperties, VkPhysicalDevice device,
            VkPhysicalDeviceProperties* properties) {
  tag_GetPhysicalDeviceProperties::real(device, properties);
  const VulkanDriver& d = vulkanDriver;
  if (d.vendor) properties->vendorID = d.vendor;
  if (d.apiVersion) properties->apiVersion = d.apiVersion;
  if (d.maxInvocations) properties->limits.maxComputeWorkGroupInvocations = d.maxInvocations;
  if (d.maxBuffer) properties->limits.maxStorageBufferRange = d.maxBuffer;
}

VkResult Answer(tag_EnumerateDeviceExtensionProperties, VkPhysicalDevice device, const char* layer,
                uint32_t* count, VkExtensionProperties* properties) {
  const VkResult result =
      tag_EnumerateDeviceExtensionProperties::real(device, layer, count, properties);
  const char* hidden = vulkanDriver.hiddenExtension;
  if (!hidden || !properties) return result;
  uint32_t kept = 0;
  for (uint32_t i = 0; i < *count; ++i) {
    const bool hides = !*hidden || std::strcmp(properties[i].extensionName, hidden) == 0;
    if (!hides) properties[kept++] = properties[i];
  }
  *count = kept;
  return result;
}

VkResult Answer(tag_AllocateMemory, VkDevice device, const VkMemoryAllocateInfo* info,
                const VkAllocationCallbacks* memory, VkDeviceMemory* out) {
  std::atomic_ref(vulkanDriver.allocations).fetch_add(1);
  return tag_AllocateMemory::real(device, info, memory, out);
}

VkResult Answer(tag_BeginCommandBuffer, VkCommandBuffer commands,
                const VkCommandBufferBeginInfo* info) {
  std::atomic_ref(vulkanDriver.recordings).fetch_add(1);
  return tag_BeginCommandBuffer::real(commands, info);
}

VkResult Answer(tag_QueueSubmit, VkQueue queue, uint32_t count, const VkSubmitInfo* infos,
                VkFence fence) {
  std::atomic_ref(vulkanDriver.submissions).fetch_add(1);
  return tag_QueueSubmit::real(queue, count, infos, fence);
}

template <typename Tag, typename Type = typename Tag::Type>
struct Entry;

template <typename Tag, typename Result, typename... Arguments>
struct Entry<Tag, Result(Arguments...)> {
  static Result Call(Arguments... arguments) {
    if constexpr (std::is_same_v<Result, VkResult>) {
      constexpr bool isShader = std::is_same_v<Tag, tag_CreateShaderModule>;
      const bool counts = !isShader || !hasShaders;
      hasShaders = (hasShaders || isShader) && !std::is_same_v<Tag, tag_CreateInstance>;
      if (counts && MustFail()) {
        // A lost device has stopped working, and a broken recording has ended.
        constexpr bool ends =
            std::is_same_v<Tag, tag_WaitForFences> || std::is_same_v<Tag, tag_EndCommandBuffer>;
        if constexpr (ends) Tag::real(arguments...);
        return kForcedError;
      }
      const VkResult result = Answer(Tag(), arguments...);
      const bool makes = Tag::label.starts_with("Create") || Tag::label == "AllocateMemory";
      if (makes && !result) std::atomic_ref(vulkanDriver.objects).fetch_add(1);
      return result;
    } else {
      const bool ends = Tag::label.starts_with("Destroy") || Tag::label == "FreeMemory";
      if (ends) std::atomic_ref(vulkanDriver.objects).fetch_sub(1);
      return Answer(Tag(), arguments...);
    }
  }
};

template <typename Tag>
PFN_vkVoidFunction Wrap(PFN_vkVoidFunction real) {
  if (!real) return nullptr;
  Tag::real = reinterpret_cast<typename Tag::Type*>(real);
  return reinterpret_cast<PFN_vkVoidFunction>(Entry<Tag>::Call);
}

#define SKIP(name)
#define WRAP(name) \
  if (std::strcmp(wanted, "vk" #name) == 0) return Wrap<tag_##name>(real);

PFN_vkVoidFunction FindOfDevice(VkDevice device, const char* wanted) {
  const PFN_vkVoidFunction real = tag_GetDeviceProcAddr::real(device, wanted);
  KELP_VK_FUNCTIONS(SKIP, WRAP)
  return real;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) PFN_vkVoidFunction vkGetInstanceProcAddr(
    VkInstance instance, const char* wanted) {
  const PFN_vkVoidFunction real = RealLookup()(instance, wanted);
  WRAP(CreateInstance)
  WRAP(EnumerateInstanceExtensionProperties)
  WRAP(EnumerateInstanceLayerProperties)
  if (std::strcmp(wanted, "vkGetDeviceProcAddr") == 0) {
    tag_GetDeviceProcAddr::real = reinterpret_cast<PFN_vkGetDeviceProcAddr>(real);
    return reinterpret_cast<PFN_vkVoidFunction>(FindOfDevice);
  }
  KELP_VK_FUNCTIONS(WRAP, SKIP)
  return real;
}
