// Android's way into the vendor partition.
#include <dlfcn.h>

#include "phone.h"

extern "C" void* android_load_sphal_library(const char* name, int flags) {
  return ThePhone().missing.count(name) ? nullptr : dlopen(name, flags);
}

extern "C" int android_unload_sphal_library(void* library) { return dlclose(library); }
