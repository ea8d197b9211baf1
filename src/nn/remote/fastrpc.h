// Qualcomm's FastRPC library: calls to a DSP, and memory that it can reach.
#pragma once

#include <cstddef>
#include <cstdint>

#include "nn/remote/driver_entry.h"

// An argument of a remote call.
struct remote_buffer {
  void* data;
  size_t bytes;
};

// Every function that is looked up, with its type: ENTRY(name, type).
// clang-format off
#define KELP_FASTRPC_FUNCTIONS(ENTRY)                                                    \
  ENTRY(remote_handle_open, int(const char* name, uint32_t* handle))                     \
  ENTRY(remote_handle64_open, int(const char* name, uint64_t* handle))                   \
  ENTRY(remote_handle_invoke, int(uint32_t handle, uint32_t scalars, remote_buffer*))    \
  ENTRY(remote_handle64_invoke, int(uint64_t handle, uint32_t scalars, remote_buffer*))  \
  ENTRY(remote_handle_close, int(uint32_t handle))                                       \
  ENTRY(remote_handle64_close, int(uint64_t handle))                                     \
  ENTRY(remote_handle_control, int(uint32_t request, void* data, uint32_t bytes))        \
  ENTRY(remote_handle64_control,                                                         \
        int(uint64_t handle, uint32_t request, void* data, uint32_t bytes))              \
  ENTRY(remote_session_control, int(uint32_t request, void* data, uint32_t bytes))       \
  ENTRY(remote_mmap, int(int fd, uint32_t flags, uint32_t in, int size, uint32_t* out))  \
  ENTRY(remote_munmap, int(uint32_t address, int size))                                  \
  ENTRY(remote_register_buf, void(void* buffer, int size, int fd))                       \
  ENTRY(remote_register_buf_attr, void(void* buffer, int size, int fd, int attributes))  \
  ENTRY(remote_register_dma_handle, int(int fd, uint32_t bytes))                         \
  ENTRY(remote_register_dma_handle_attr, int(int fd, uint32_t bytes, uint32_t attributes)) \
  ENTRY(remote_set_mode, int(uint32_t mode))                                             \
  ENTRY(remote_register_fd, void*(int fd, int size))                                     \
  ENTRY(rpcmem_alloc, void*(int heap, uint32_t flags, int size))                         \
  ENTRY(rpcmem_free, void(void* buffer))                                                 \
  ENTRY(rpcmem_to_fd, int(void* buffer))
// clang-format on

struct kelp_rpc_functions {
#define KELP_DECLARE_ENTRY(name, ...) driver_entry<__VA_ARGS__> name;
  KELP_FASTRPC_FUNCTIONS(KELP_DECLARE_ENTRY)
#undef KELP_DECLARE_ENTRY
};

// Empty while the library isn't loaded.
extern kelp_rpc_functions kelp_rpc;

// 0, or -1 when the phone has no FastRPC. Does nothing while it is loaded.
int kelp_rpc_load_library();
// May come more than once: from the exit of the process and from the unloading of
// this library.
void kelp_rpc_unload_library();
