/*
 * Loads the FastRPC library and fills the process's table of its functions. Unloading empties the
 * table before it closes the library, so no entry is left pointing into it.
 */
#include "nn/remote/fastrpc.h"

#include "platform/driver_library.h"

kelp_rpc_functions kelp_rpc;

namespace {

DriverLibrary library;

}  // namespace

int kelp_rpc_load_library() {
  if (library.handle) return 0;
  if (OpenDriverLibrary({"libcdsprpc.so"}, DriverSearch::kEveryWay, &library)) {
#define KELP_FIND_ENTRY(name, ...) kelp_rpc.name.set(FindDriverFunction(library, #name));
    KELP_FASTRPC_FUNCTIONS(KELP_FIND_ENTRY)
#undef KELP_FIND_ENTRY
  }
  // Only these two decide; other functions may be missing.
  if (kelp_rpc.remote_handle_open && kelp_rpc.rpcmem_alloc) return 0;
  kelp_rpc_unload_library();
  return -1;
}

// Runs behind the finalisers without priority, which may still call the DSP.
__attribute__((destructor(101))) void kelp_rpc_unload_library() {
  kelp_rpc = {};
  CloseDriverLibrary(&library);
}
