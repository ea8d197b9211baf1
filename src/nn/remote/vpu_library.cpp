#include "nn/remote/vpu_library.h"

#include <dlfcn.h>

#include <cstdio>
#include <initializer_list>

kelp_vpu_functions kelp_vpu;
VpuStream* kelp_vpu_stream;

namespace {

// Where a library lies on phones, and its name for the loader's own search.
struct library_paths {
  const char* vendor;
  const char* plain;
};
constexpr library_paths vpu_paths = {"/vendor/lib64/libvpu.so", "libvpu.so"};
constexpr library_paths mediatek_ion_paths = {"/vendor/lib64/libion_mtk.so", "libion_mtk.so"};

void* vpu_library;
void* mediatek_ion_library;
void* ion_library;
int client = -1;

bool exists(const char* path) {
  FILE* file = std::fopen(path, "rb");
  if (file) std::fclose(file);
  return file;
}

bool exists(const library_paths& paths) { return exists(paths.vendor) || exists(paths.plain); }

void* open_library(const library_paths& paths) {
  void* library = dlopen(paths.vendor, RTLD_NOW);
  return library ? library : dlopen(paths.plain, RTLD_NOW);
}

template <typename Entry>
bool find(void* library, const char* name, Entry* entry) {
  entry->set(dlsym(library, name));
  return static_cast<bool>(*entry);
}

bool open_libraries(uint32_t flags) {
  if (!exists(vpu_paths) || !exists(mediatek_ion_paths)) return false;
  vpu_library = open_library(vpu_paths);
  mediatek_ion_library = open_library(mediatek_ion_paths);
  ion_library = dlopen("libion.so", RTLD_NOW);
  if (!vpu_library || !mediatek_ion_library || !ion_library) return false;
  bool complete = find(vpu_library, "_ZN9VpuStream14createInstanceEv", &kelp_vpu.create_instance);
  if (flags & kelp_vpu_with_version) {
    complete &= find(vpu_library, "_Z13getVPUVersionv", &kelp_vpu.get_version);
  }
#define KELP_FIND_ENTRY(name, ...) complete &= find(ion_library, #name, &kelp_vpu.name);
  KELP_ION_FUNCTIONS(KELP_FIND_ENTRY)
#undef KELP_FIND_ENTRY
#define KELP_FIND_ENTRY(name, ...) complete &= find(mediatek_ion_library, #name, &kelp_vpu.name);
  KELP_MEDIATEK_ION_FUNCTIONS(KELP_FIND_ENTRY)
#undef KELP_FIND_ENTRY
  return complete;
}

}  // namespace

int kelp_vpu_load_libraries(uint32_t flags) {
  if (!open_libraries(flags)) {
    kelp_vpu_unload_libraries();
    return -1;
  }
  client = kelp_vpu.mt_ion_open("qel_rpc");
  if (client >= 1) kelp_vpu_stream = kelp_vpu.create_instance();
  return 0;
}

void kelp_vpu_unload_libraries() {
  if (kelp_vpu_stream) kelp_vpu_stream->Destroy();
  kelp_vpu_stream = nullptr;
  if (client >= 1) kelp_vpu.ion_close(client);
  client = -1;
  for (void** library : {&vpu_library, &mediatek_ion_library, &ion_library}) {
    if (*library) dlclose(*library);
    *library = nullptr;
  }
  kelp_vpu = {};
}
