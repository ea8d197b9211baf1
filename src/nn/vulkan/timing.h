// How long shaders take: a table for whole networks, the fastest work-group size of one
// shader, and the contents of a tensor to look at.
//
// It is for tools and tests that examine a device. Networks only fill the table, by the first
// two functions; they never read it, and call nothing else here.
#pragma once

#include <string>
#include <vector>

#include "nn/vulkan/recording.h"

// From now on each run of the pipeline is measured, if the device can; there is room for 999 in
// a network.
void kelp_vk_time_pipeline(kelp_vk_pipeline* pipeline, const std::string& name);

// Adds the last run's time to the table, where the pipeline is measured.
void kelp_vk_profile_op(const kelp_vk_pipeline* pipeline);

struct kelp_vk_timing {
  std::string name;
  float microseconds;
};
// The table, largest first; empties it.
std::vector<kelp_vk_timing> kelp_vk_close_timings();

// Runs one dispatch alone. Returns microseconds, below 0 after a failure and on devices that
// write no times.
float kelp_vk_time_dispatch(const kelp_vk_pipeline& pipeline, const kelp_vk_binding* bindings,
                            uint32_t binding_count, const uint32_t* push, uint32_t push_count);

// Tries all work-group sizes of all named shaders, whose names tell by "w4", "h2" or "c2"
// how much an invocation does, with the words that a layer would push. Results are kept for
// the next call. Null when none runs.
kelp_vk_pipeline* kelp_vk_tune_work_groups(const kelp_vk_pipeline_request& request,
                                           const std::vector<const char*>& names,
                                           const uint32_t* push);

// Writes every value on a line of ./vulkan_dump/NUMBER_NAME.txt, channel by channel.
// Quantised data is written as numbers.
void kelp_vk_dump_tensor(kelp_vk_tensor* tensor, const kelp_tensor& shape, const char* name);
