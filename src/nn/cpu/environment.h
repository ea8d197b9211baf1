// The CPU environment: places all activation buffers of a network in one
// workspace. Its planning half is for whoever builds networks.
#pragma once

#include "nn/core/driver.h"

struct kelp_back_end;
extern const kelp_back_end kelp_cpu_back_end;
extern const kelp_device_ops kelp_cpu_device_ops;

// The plan slot, also for devices that run the CPU's operators.
[[nodiscard]] uint32_t kelp_cpu_plan(kelp_net* net);

struct kelp_cpu_env {
  uint32_t type;
  uint32_t work_bytes;           // span that holds all planned buffers
  uint32_t work_offset;          // added to every planned offset; set while loaded
  kelp_ref plan_pool;            // planning only
  kelp_ref plan_list;            // planning only: a record for each buffer
  kelp_ref_list tensor_offsets;  // planned offset of each buffer, number 1 first
};
static_assert(sizeof(kelp_cpu_env) == 28);

// Networks from this revision on keep their buffers on 16-byte boundaries.
constexpr uint32_t kelp_aligned_revision = 37;

// Whether a planned span lies inside the workspace, on an 8-byte boundary.
bool kelp_cpu_span_fits(const kelp_net* net, uint32_t offset, uint64_t bytes);
// Whether a buffer number is planned and `bytes` from its start lie inside the
// workspace.
bool kelp_cpu_plan_holds(const kelp_net* net, uint32_t buffer, uint64_t bytes);

// Planning. Offsets start at 8 and are multiples of 16 behind that; 0 means that
// there is no room.
uint32_t kelp_cpu_env_reserve(kelp_net* net, kelp_ref env, uint32_t bytes);
// Returns a span for reuse by buffers whose lives don't overlap.
void kelp_cpu_env_return(kelp_net* net, kelp_ref env, uint32_t offset, uint32_t bytes);
// Gives the offset the next buffer number, starting with 1; 0 without memory.
uint32_t kelp_cpu_env_add_buffer(kelp_net* net, kelp_ref env, uint32_t offset);
