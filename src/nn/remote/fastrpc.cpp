#include "nn/remote/fastrpc.h"

#include <dlfcn.h>

kelp_rpc_functions kelp_rpc;

namespace {

constexpr int open_flags = RTLD_NOW | RTLD_GLOBAL;
constexpr char library_name[] = "libcdsprpc.so";

struct library_state {
  bool loaded = false;
  void* loader = nullptr;  // where the functions below were found
  void* library = nullptr;
  bool opened_plainly = false;
  // Android's way into the vendor partition.
  driver_entry<void*(const char* name, int flags)> load_sphal = {};
  driver_entry<int(void* library)> unload_sphal = {};
};
constinit library_state state;

// Looks for the vendor loader in a library; null: in the process itself.
bool find_vendor_loader(const char* name) {
  state.loader = dlopen(name, open_flags);
  if (!state.loader) return false;
  state.load_sphal.set(dlsym(state.loader, "android_load_sphal_library"));
  state.unload_sphal.set(dlsym(state.loader, "android_unload_sphal_library"));
  if (state.load_sphal && state.unload_sphal) return true;
  dlclose(state.loader);
  state = {.loaded = true};
  return false;
}

}  // namespace

int kelp_rpc_load_library() {
  if (state.loaded) return 0;
  state = {.loaded = true};
  if (find_vendor_loader(nullptr) || find_vendor_loader("libvndksupport.so")) {
    state.library = state.load_sphal(library_name, open_flags);
  }
  if (!state.library) {
    state.library = dlopen(library_name, open_flags);
    state.opened_plainly = true;
  }
  if (state.library) {
#define KELP_FIND_ENTRY(name, ...) kelp_rpc.name.set(dlsym(state.library, #name));
    KELP_FASTRPC_FUNCTIONS(KELP_FIND_ENTRY)
#undef KELP_FIND_ENTRY
  }
  if (kelp_rpc.remote_handle_open && kelp_rpc.rpcmem_alloc) return 0;
  kelp_rpc_unload_library();
  return -1;
}

// Runs behind the finalisers without priority, which may still call the DSP.
__attribute__((destructor(101))) void kelp_rpc_unload_library() {
  if (!state.loaded) return;
  if (state.library) {
    if (state.opened_plainly) {
      dlclose(state.library);
    } else {
      state.unload_sphal(state.library);
    }
  }
  if (state.loader) dlclose(state.loader);
  state = {};
  kelp_rpc = {};
}
