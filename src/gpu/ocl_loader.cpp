#include "gpu/ocl_loader.h"

#include <dlfcn.h>

#include "platform/log.h"

OpenCLSymbolTable openCL;

namespace {

constexpr char kTag[] = "QEL_OCL_INFO";
constexpr int kFlags = RTLD_NOW | RTLD_GLOBAL;

// Looks up one of the vendor loader's functions.
template <typename Function>
bool FindVendorFunction(void* vendorLoader, const char* name, Function** out) {
  *out = reinterpret_cast<Function*>(dlsym(vendorLoader, name));
  if (!*out) __android_log_print(kLogError, kTag, "Error: dlsym %s not found.\n", name);
  return *out != nullptr;
}

void* OpenThroughVendorLoader(void* vendorLoader) {
  __android_log_print(kLogInfo, kTag, "Info: dlopen libvndksupport.so successfully.\n");
  if (!FindVendorFunction(vendorLoader, "android_load_sphal_library",
                          &openCL.android_load_sphal_library) ||
      !FindVendorFunction(vendorLoader, "android_unload_sphal_library",
                          &openCL.android_unload_sphal_library)) {
    return nullptr;
  }
  void* library = openCL.android_load_sphal_library("libOpenCL.so", kFlags);
  __android_log_print(library ? kLogInfo : kLogError, kTag,
                      library ? "Info: load libOpenCL.so via vndk successfully.\n"
                              : "Error: load libOpenCL.so via vndk failed.\n");
  return library;
}

void* OpenDirectly() {
  __android_log_print(kLogInfo, kTag, "Info: dlopen libvndksupport.so failed.\n");
  void* library = dlopen("libOpenCL.so", kFlags);
  // Linux distributions install the bare name for developers only.
  if (!library) library = dlopen("libOpenCL.so.1", kFlags);
  __android_log_print(library ? kLogInfo : kLogError, kTag,
                      library ? "Info: dlopen libOpenCL.so successfully.\n"
                              : "Error: dlopen libOpenCL.so failed.\n");
  return library;
}

}  // namespace

void LogMissingOpenCLEntry(const char* name) {
  __android_log_print(kLogError, kTag, "Error: %s = %p.\n", name, nullptr);
}

int LoadOpenCLLibrary(void** vendorLoader, void** library) {
  *library = nullptr;
  *vendorLoader = dlopen("libvndksupport.so", kFlags);
  *library = *vendorLoader ? OpenThroughVendorLoader(*vendorLoader) : OpenDirectly();
  if (!*library) return -1;
#define QHDR_FIND_ENTRY(name, ...) openCL.name.Set(dlsym(*library, #name));
  QHDR_OPENCL_FUNCTIONS(QHDR_FIND_ENTRY)
#undef QHDR_FIND_ENTRY
  return 0;
}

int UnloadOpenCLLibrary(void* vendorLoader, void* library) {
  int status = 0;
  if (library) {
    if (!vendorLoader) {
      status = dlclose(library);
    } else {
      status =
          openCL.android_unload_sphal_library ? openCL.android_unload_sphal_library(library) : -1;
    }
    if (status) __android_log_print(kLogError, kTag, "Error: unload libOpenCL.so failed.\n");
  }
  if (vendorLoader) {
    status = dlclose(vendorLoader);
    if (status) {
      __android_log_print(kLogError, kTag, "Error: dlclose libvndksupport.so failed.\n");
    }
  }
  openCL.android_load_sphal_library = nullptr;
  openCL.android_unload_sphal_library = nullptr;
  return status;
}
