// MediaTek's libraries: the VPU's requests, and ION memory that it shares with the
// processor.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>

#include "nn/remote/driver_entry.h"
#include "nn/remote/vpu_platform.h"

// Every ION function that is looked up, with its type: ENTRY(name, type).
// clang-format off
#define KELP_ION_FUNCTIONS(ENTRY)                                                         \
  ENTRY(ion_close, int(int client))                                                       \
  ENTRY(ion_share, int(int client, int handle, int* share_fd))                            \
  ENTRY(ion_free, int(int client, int handle))                                            \
  ENTRY(ion_import, int(int client, int share_fd, int* handle))
#define KELP_MEDIATEK_ION_FUNCTIONS(ENTRY)                                                \
  ENTRY(ion_alloc_mm, int(int client, size_t bytes, size_t align, uint32_t heaps, int* handle)) \
  ENTRY(ion_mmap, void*(int client, void* address, size_t bytes, int protection, int flags, \
                        int share_fd, off_t offset))                                      \
  ENTRY(ion_munmap, int(int client, void* address, size_t bytes))                         \
  ENTRY(ion_share_close, int(int client, int share_fd))                                   \
  ENTRY(mt_ion_open, int(const char* name))                                               \
  ENTRY(ion_cache_sync_flush_all, int(int client))                                        \
  ENTRY(ion_custom_ioctl, int(int client, uint32_t command, void* record))
// clang-format on

struct kelp_vpu_functions {
#define KELP_DECLARE_ENTRY(name, ...) driver_entry<__VA_ARGS__> name;
  KELP_ION_FUNCTIONS(KELP_DECLARE_ENTRY)
  KELP_MEDIATEK_ION_FUNCTIONS(KELP_DECLARE_ENTRY)
#undef KELP_DECLARE_ENTRY
  driver_entry<VpuStream*()> create_instance;
  driver_entry<int()> get_version;
};

// Empty while the libraries aren't loaded.
extern kelp_vpu_functions kelp_vpu;
// The stream that requests of the whole process share; null when there is none.
extern VpuStream* kelp_vpu_stream;

enum kelp_vpu_load_flags : uint32_t { kelp_vpu_with_version = 1 };

// 0, or -1 when a library or one of its functions is missing; then nothing is left
// open. Without the VPU's own client there is no stream, which is no failure.
int kelp_vpu_load_libraries(uint32_t flags);
void kelp_vpu_unload_libraries();
