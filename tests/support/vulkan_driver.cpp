#include "support/vulkan_driver.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>

VulkanDriver& Vulkan() {
  static VulkanDriver* const driver = [] {
    void* library = dlopen("libvulkan.so", RTLD_NOW);
    void* found = library ? dlsym(library, "vulkanDriver") : nullptr;
    if (!found) {
      std::fprintf(stderr, "the tests' libvulkan.so was not found\n");
      std::abort();
    }
    return static_cast<VulkanDriver*>(found);
  }();
  return *driver;
}
