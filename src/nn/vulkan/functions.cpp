#include "nn/vulkan/functions.h"

#include <dlfcn.h>

kelp_vk_functions vk;

int kelp_vk_load_library() {
  void* library = dlopen("libvulkan.so", RTLD_NOW);
  if (!library) return -1;
  const auto find =
      reinterpret_cast<PFN_vkGetInstanceProcAddr>(dlsym(library, "vkGetInstanceProcAddr"));
  if (!find) {
    dlclose(library);
    return -1;
  }
  vk = {};
  vk.library = library;
  vk.GetInstanceProcAddr = find;
#define KELP_VK_LOAD(name) vk.name = reinterpret_cast<PFN_vk##name>(find(nullptr, "vk" #name));
  KELP_VK_LOAD(CreateInstance)
  KELP_VK_LOAD(EnumerateInstanceExtensionProperties)
  KELP_VK_LOAD(EnumerateInstanceLayerProperties)
  KELP_VK_LOAD(EnumerateInstanceVersion)
#undef KELP_VK_LOAD
  if (vk.CreateInstance && vk.EnumerateInstanceExtensionProperties &&
      vk.EnumerateInstanceLayerProperties) {
    return 0;
  }
  kelp_vk_unload_library();
  return -1;
}

void kelp_vk_unload_library() {
  if (vk.library) dlclose(vk.library);
  vk = {};
}

#define KELP_VK_SKIP(name)

bool kelp_vk_load_instance_functions(VkInstance instance) {
  bool complete = true;
#define KELP_VK_LOAD(name)                                                                \
  vk.name = reinterpret_cast<PFN_vk##name>(vk.GetInstanceProcAddr(instance, "vk" #name)); \
  complete &= vk.name != nullptr;
  KELP_VK_FUNCTIONS(KELP_VK_LOAD, KELP_VK_SKIP)
#undef KELP_VK_LOAD
  vk.GetPhysicalDeviceFeatures2KHR = reinterpret_cast<PFN_vkGetPhysicalDeviceFeatures2KHR>(
      vk.GetInstanceProcAddr(instance, "vkGetPhysicalDeviceFeatures2KHR"));
  return complete;
}

bool kelp_vk_load_device_functions(VkDevice device) {
  bool complete = true;
#define KELP_VK_LOAD(name)                                                            \
  vk.name = reinterpret_cast<PFN_vk##name>(vk.GetDeviceProcAddr(device, "vk" #name)); \
  complete &= vk.name != nullptr;
  KELP_VK_FUNCTIONS(KELP_VK_SKIP, KELP_VK_LOAD)
#undef KELP_VK_LOAD
  return complete;
}
