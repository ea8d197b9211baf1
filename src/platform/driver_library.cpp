#include "platform/driver_library.h"

#include <dlfcn.h>

namespace {

constexpr int kFlags = RTLD_NOW | RTLD_GLOBAL;

// `file` null: the process itself.
VendorLoader FindLoader(const char* file) {
  VendorLoader loader = {};
  loader.handle = dlopen(file, kFlags);
  if (!loader.handle) return loader;
  loader.load =
      reinterpret_cast<decltype(loader.load)>(dlsym(loader.handle, "android_load_sphal_library"));
  loader.unload = reinterpret_cast<decltype(loader.unload)>(
      dlsym(loader.handle, "android_unload_sphal_library"));
  return loader;
}

}  // namespace

bool OpenDriverLibrary(std::initializer_list<const char*> names, DriverSearch search,
                       DriverLibrary* library) {
  *library = {};
  VendorLoader& loader = library->loader;
  if (search == DriverSearch::kEveryWay) {
    for (const char* file : {static_cast<const char*>(nullptr), "libvndksupport.so"}) {
      loader = FindLoader(file);
      if (loader.complete()) break;
      if (loader.handle) dlclose(loader.handle);
      loader = {};
    }
  } else {
    loader = FindLoader("libvndksupport.so");
  }
  if (loader.complete()) {
    for (const char* name : names) {
      library->handle = loader.load(name, kFlags);
      library->byLoader = library->handle;
      if (library->handle) return true;
    }
  }
  if (loader.handle && search == DriverSearch::kOneWay) return false;
  for (const char* name : names) {
    library->handle = dlopen(name, kFlags);
    if (library->handle) return true;
  }
  return false;
}

void* FindDriverFunction(const DriverLibrary& library, const char* name) {
  return library.handle ? dlsym(library.handle, name) : nullptr;
}

DriverCloseStatus CloseDriverLibrary(DriverLibrary* library) {
  DriverCloseStatus status = {};
  if (library->handle) {
    status.library =
        library->byLoader ? library->loader.unload(library->handle) : dlclose(library->handle);
  }
  if (library->loader.handle) status.loader = dlclose(library->loader.handle);
  *library = {};
  return status;
}
