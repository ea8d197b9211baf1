// A network's command buffer: recorded by each preparation, run by each forward.
#pragma once

#include "nn/vulkan/environment.h"

// Between these two every dispatch goes into the slot's command buffer. Images start in
// the general layout and are taken back to it, so that the recording can run any number
// of times, or never.
[[nodiscard]] VkResult kelp_vk_begin_commands(uint32_t slot);
[[nodiscard]] VkResult kelp_vk_end_commands(uint32_t slot);

// Runs what was recorded last, and waits for it.
[[nodiscard]] VkResult kelp_vk_submit_wait(uint32_t slot);

// Records one dispatch and the barriers that its tensors need. Null tensors are skipped.
void kelp_vk_record_dispatch(const kelp_vk_pipeline& pipeline, const kelp_vk_binding* bindings,
                             uint32_t binding_count, const uint32_t* push, uint32_t push_count);

// The bindings' barriers alone, in any command buffer of the slot.
void kelp_vk_record_barriers(VkCommandBuffer commands, uint32_t slot,
                             const kelp_vk_binding* bindings, uint32_t binding_count);

// Takes the images that they moved back to the general layout.
void kelp_vk_return_images(VkCommandBuffer commands, uint32_t slot);

// Reduces a wanted work-group size to what the device allows.
void kelp_vk_fit_local_size(const uint32_t wanted[3], uint32_t local[3]);
// Chooses a work-group size by the global one, which grows to whole groups.
void kelp_vk_dispatch_sizes(uint32_t global[3], uint32_t local[3]);

// New images for activations start in the general layout.
[[nodiscard]] VkResult kelp_vk_make_general(uint32_t slot, kelp_vk_tensor* const* images,
                                            uint32_t count);

// The slot's upload buffer: records from the first call on, runs and waits at the second.
[[nodiscard]] VkResult kelp_vk_begin_upload(uint32_t slot);
[[nodiscard]] VkResult kelp_vk_end_upload_wait(uint32_t slot);
