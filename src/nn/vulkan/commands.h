// Command buffers of one network, and what is recorded into them.
#pragma once

#include "nn/vulkan/pipelines.h"

struct kelp_vk_cmd {
  VkCommandPool pool;
  VkCommandBuffer dispatches;  // recorded by a preparation, submitted by each run
  VkCommandBuffer uploads;     // submitted at once
  VkFence fence;
  VkQueryPool queries;  // timestamps
};
constexpr uint32_t kelp_vk_query_count = 2000;

// After a failure the record holds what was made; destroying it is up to the caller.
[[nodiscard]] VkResult kelp_vk_cmd_create(const kelp_vk_device& device, kelp_vk_cmd* cmd);
void kelp_vk_cmd_destroy(const kelp_vk_device& device, kelp_vk_cmd* cmd);
// Gives the timestamps back early. What was recorded may write them, so that goes, too.
void kelp_vk_cmd_release_queries(const kelp_vk_device& device, kelp_vk_cmd* cmd);

[[nodiscard]] VkResult kelp_vk_create_fence(VkDevice device, VkFence* out);
[[nodiscard]] VkResult kelp_vk_reset_fences(VkDevice device, uint32_t count, const VkFence* fences);

// How memory is used before or after a barrier.
struct kelp_vk_use {
  VkPipelineStageFlags stages;
  VkAccessFlags access;
};
constexpr kelp_vk_use kelp_vk_shaders = {VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT,
                                         VK_ACCESS_SHADER_READ_BIT | VK_ACCESS_SHADER_WRITE_BIT};
constexpr kelp_vk_use kelp_vk_copies = {VK_PIPELINE_STAGE_TRANSFER_BIT,
                                        VK_ACCESS_TRANSFER_READ_BIT | VK_ACCESS_TRANSFER_WRITE_BIT};
constexpr kelp_vk_use kelp_vk_host_reads = {VK_PIPELINE_STAGE_HOST_BIT, VK_ACCESS_HOST_READ_BIT};

void kelp_vk_memory_barrier(VkCommandBuffer commands, kelp_vk_use before, kelp_vk_use after);

// Takes an image to another layout, or orders its uses in the same one.
VkImageMemoryBarrier kelp_vk_transition(VkImage image, VkImageLayout before, VkImageLayout after);
void kelp_vk_image_barriers(VkCommandBuffer commands, const VkImageMemoryBarrier* barriers,
                            uint32_t count);
// Both for one image, from the layout that it notes; does nothing with buffers.
void kelp_vk_move_to(VkCommandBuffer commands, kelp_vk_tensor* tensor, VkImageLayout layout);

// Covers the pipeline's global size with work groups.
void kelp_vk_cmd_dispatch(VkCommandBuffer commands, const kelp_vk_pipeline& pipeline,
                          const uint32_t* push, uint32_t push_count);
// The same between a pair of timestamps.
void kelp_vk_cmd_dispatch_timed(VkCommandBuffer commands, const kelp_vk_pipeline& pipeline,
                                const uint32_t* push, uint32_t push_count, VkQueryPool queries,
                                uint32_t pair);
// Its steps, for who records them in another order. The second does nothing without a set,
// the third without words.
void kelp_vk_cmd_bind_pipeline(VkCommandBuffer commands, VkPipeline pipeline);
void kelp_vk_cmd_bind_set(VkCommandBuffer commands, VkPipelineLayout layout, VkDescriptorSet set);
void kelp_vk_cmd_push_constants(VkCommandBuffer commands, VkPipelineLayout layout,
                                const uint32_t* words, uint32_t count);
void kelp_vk_cmd_dispatch_groups(VkCommandBuffer commands, const uint32_t counts[3]);

[[nodiscard]] VkResult kelp_vk_begin_command_buffer(VkCommandBuffer commands);
// Submits and waits. Networks share the queue, so the environment's lock is held
// around the submission, as long as `locked` isn't set because the caller has it.
[[nodiscard]] VkResult kelp_vk_submit_and_wait(VkCommandBuffer commands, VkFence fence,
                                               bool locked = false);

// Microseconds between the pair of timestamps; 0 where they weren't written.
float kelp_vk_measured_time(VkQueryPool queries, uint32_t pair);
