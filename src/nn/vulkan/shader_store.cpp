#include "nn/vulkan/shader_store.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstring>

namespace {

const kelp_shader* find_shader(const kelp_vk_shader_store& store, const char* name) {
  const kelp_shader* end = store.table + store.count;
  const kelp_shader* row = std::lower_bound(
      store.table, end, name,
      [](const kelp_shader& shader, const char* key) { return std::strcmp(shader.name, key) < 0; });
  return row != end && std::strcmp(row->name, name) == 0 ? row : nullptr;
}

VkResult make_module(VkDevice device, const kelp_shader& shader, VkShaderModule* out) {
  VkShaderModuleCreateInfo info = {};
  info.sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO;
  info.codeSize = shader.bytes;
  info.pCode = shader.words;
  return vk.CreateShaderModule(device, &info, nullptr, out);
}

}  // namespace

VkResult kelp_vk_preload_shader_modules(VkDevice device, bool make_modules,
                                        kelp_vk_shader_store* store) {
  *store = {};
  store->library = dlopen("libqel_hdr_shaders.so", RTLD_NOW | RTLD_LOCAL);
  if (!store->library) return VK_SUCCESS;
  store->table = static_cast<const kelp_shader*>(dlsym(store->library, "kelp_shader_table"));
  while (store->table && store->table[store->count].name) ++store->count;
  if (!make_modules || store->count == 0) return VK_SUCCESS;
  store->modules = new VkShaderModule[store->count]();
  for (uint32_t i = 0; i < store->count; ++i) {
    const VkResult result = make_module(device, store->table[i], &store->modules[i]);
    if (result) return result;
  }
  return VK_SUCCESS;
}

void kelp_vk_destroy_shader_modules(VkDevice device, kelp_vk_shader_store* store) {
  for (uint32_t i = 0; store->modules && i < store->count; ++i) {
    if (store->modules[i]) vk.DestroyShaderModule(device, store->modules[i], nullptr);
  }
  delete[] store->modules;
  if (store->library) dlclose(store->library);
  *store = {};
}

VkShaderModule kelp_vk_shader_module(const kelp_vk_shader_store& store, const char* name) {
  const kelp_shader* row = store.modules ? find_shader(store, name) : nullptr;
  return row ? store.modules[row - store.table] : VkShaderModule{};
}

VkShaderModule kelp_vk_make_shader_module(VkDevice device, const kelp_vk_shader_store& store,
                                          const char* name) {
  const kelp_shader* row = find_shader(store, name);
  VkShaderModule module = {};
  if (row && make_module(device, *row, &module)) module = {};
  return module;
}
