#include "nn/vulkan/commands.h"

#include "nn/vulkan/environment.h"

namespace {

VkAccessFlags accesses_in(VkImageLayout layout) {
  switch (layout) {
    case VK_IMAGE_LAYOUT_GENERAL:
      return VK_ACCESS_SHADER_READ_BIT | VK_ACCESS_SHADER_WRITE_BIT;
    case VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL:
      return VK_ACCESS_SHADER_READ_BIT;
    case VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL:
      return VK_ACCESS_TRANSFER_WRITE_BIT;
    case VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL:
      return VK_ACCESS_TRANSFER_READ_BIT;
    default:
      return 0;
  }
}

VkResult allocate_commands(VkDevice device, VkCommandPool pool, VkCommandBuffer* out) {
  VkCommandBufferAllocateInfo info = {};
  info.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO;
  info.commandPool = pool;
  info.commandBufferCount = 1;
  return vk.AllocateCommandBuffers(device, &info, out);
}

}  // namespace

VkResult kelp_vk_cmd_create(const kelp_vk_device& device, kelp_vk_cmd* cmd) {
  VkCommandPoolCreateInfo pool = {};
  pool.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO;
  pool.flags = VK_COMMAND_POOL_CREATE_RESET_COMMAND_BUFFER_BIT;
  pool.queueFamilyIndex = device.queue_family;
  VkResult result = vk.CreateCommandPool(device.device, &pool, nullptr, &cmd->pool);
  if (!result) result = allocate_commands(device.device, cmd->pool, &cmd->dispatches);
  if (!result) result = allocate_commands(device.device, cmd->pool, &cmd->uploads);
  if (!result) result = kelp_vk_create_fence(device.device, &cmd->fence);
  VkQueryPoolCreateInfo queries = {};
  queries.sType = VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO;
  queries.queryType = VK_QUERY_TYPE_TIMESTAMP;
  queries.queryCount = kelp_vk_query_count;
  if (!result) result = vk.CreateQueryPool(device.device, &queries, nullptr, &cmd->queries);
  return result;
}

void kelp_vk_cmd_destroy(const kelp_vk_device& device, kelp_vk_cmd* cmd) {
  kelp_vk_cmd_release_queries(device, cmd);
  if (cmd->fence) vk.DestroyFence(device.device, cmd->fence, nullptr);
  if (cmd->pool) vk.DestroyCommandPool(device.device, cmd->pool, nullptr);  // with its buffers
  *cmd = {};
}

void kelp_vk_cmd_release_queries(const kelp_vk_device& device, kelp_vk_cmd* cmd) {
  if (!cmd->queries) return;
  vk.ResetCommandBuffer(cmd->dispatches, 0);
  vk.DestroyQueryPool(device.device, cmd->queries, nullptr);
  cmd->queries = {};
}

VkResult kelp_vk_create_fence(VkDevice device, VkFence* out) {
  VkFenceCreateInfo info = {};
  info.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO;
  return vk.CreateFence(device, &info, nullptr, out);
}

VkResult kelp_vk_reset_fences(VkDevice device, uint32_t count, const VkFence* fences) {
  return vk.ResetFences(device, count, fences);
}

void kelp_vk_memory_barrier(VkCommandBuffer commands, kelp_vk_use before, kelp_vk_use after) {
  VkMemoryBarrier barrier = {};
  barrier.sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER;
  barrier.srcAccessMask = before.access;
  barrier.dstAccessMask = after.access;
  vk.CmdPipelineBarrier(commands, before.stages, after.stages, 0, 1, &barrier, 0, nullptr, 0,
                        nullptr);
}

VkImageMemoryBarrier kelp_vk_transition(VkImage image, VkImageLayout before, VkImageLayout after) {
  VkImageMemoryBarrier barrier = {};
  barrier.sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER;
  barrier.srcAccessMask = accesses_in(before);
  barrier.dstAccessMask = accesses_in(after);
  barrier.oldLayout = before;
  barrier.newLayout = after;
  barrier.srcQueueFamilyIndex = barrier.dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED;
  barrier.image = image;
  barrier.subresourceRange = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
  return barrier;
}

void kelp_vk_image_barriers(VkCommandBuffer commands, const VkImageMemoryBarrier* barriers,
                            uint32_t count) {
  constexpr VkPipelineStageFlags stages =
      VK_PIPELINE_STAGE_TRANSFER_BIT | VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT;
  if (count) {
    vk.CmdPipelineBarrier(commands, stages, stages, 0, 0, nullptr, 0, nullptr, count, barriers);
  }
}

void kelp_vk_move_to(VkCommandBuffer commands, kelp_vk_tensor* tensor, VkImageLayout layout) {
  if (!tensor->image) return;
  const VkImageMemoryBarrier barrier = kelp_vk_transition(tensor->image, tensor->layout, layout);
  kelp_vk_image_barriers(commands, &barrier, 1);
  tensor->layout = layout;
}

void kelp_vk_cmd_dispatch(VkCommandBuffer commands, const kelp_vk_pipeline& pipeline,
                          const uint32_t* push, uint32_t push_count) {
  kelp_vk_cmd_bind_pipeline(commands, pipeline.pipeline);
  kelp_vk_cmd_bind_set(commands, pipeline.layout, pipeline.set);
  kelp_vk_cmd_push_constants(commands, pipeline.layout, push, push_count);
  uint32_t groups[3];
  for (int i = 0; i < 3; ++i) {
    groups[i] = (pipeline.global[i] + pipeline.local[i] - 1) / pipeline.local[i];
  }
  kelp_vk_cmd_dispatch_groups(commands, groups);
}

void kelp_vk_cmd_dispatch_timed(VkCommandBuffer commands, const kelp_vk_pipeline& pipeline,
                                const uint32_t* push, uint32_t push_count, VkQueryPool queries,
                                uint32_t pair) {
  constexpr VkPipelineStageFlagBits stage = VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT;
  vk.CmdResetQueryPool(commands, queries, 2 * pair, 2);
  vk.CmdWriteTimestamp(commands, stage, queries, 2 * pair);
  kelp_vk_cmd_dispatch(commands, pipeline, push, push_count);
  vk.CmdWriteTimestamp(commands, stage, queries, 2 * pair + 1);
}

void kelp_vk_cmd_bind_pipeline(VkCommandBuffer commands, VkPipeline pipeline) {
  vk.CmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_COMPUTE, pipeline);
}

void kelp_vk_cmd_bind_set(VkCommandBuffer commands, VkPipelineLayout layout, VkDescriptorSet set) {
  if (!set) return;
  vk.CmdBindDescriptorSets(commands, VK_PIPELINE_BIND_POINT_COMPUTE, layout, 0, 1, &set, 0,
                           nullptr);
}

void kelp_vk_cmd_push_constants(VkCommandBuffer commands, VkPipelineLayout layout,
                                const uint32_t* words, uint32_t count) {
  if (count == 0) return;
  vk.CmdPushConstants(commands, layout, VK_SHADER_STAGE_COMPUTE_BIT, 0, 4 * count, words);
}

void kelp_vk_cmd_dispatch_groups(VkCommandBuffer commands, const uint32_t counts[3]) {
  vk.CmdDispatch(commands, counts[0], counts[1], counts[2]);
}

VkResult kelp_vk_begin_command_buffer(VkCommandBuffer commands) {
  VkCommandBufferBeginInfo info = {};
  info.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO;
  return vk.BeginCommandBuffer(commands, &info);
}

VkResult kelp_vk_submit_and_wait(VkCommandBuffer commands, VkFence fence, bool locked) {
  const kelp_vk_device& device = kelp_vk_environment().device;
  if (const VkResult result = kelp_vk_reset_fences(device.device, 1, &fence)) return result;
  VkSubmitInfo info = {};
  info.sType = VK_STRUCTURE_TYPE_SUBMIT_INFO;
  info.commandBufferCount = 1;
  info.pCommandBuffers = &commands;
  VkResult result;
  {
    std::unique_lock guard(kelp_vk_mutex(), std::defer_lock);
    if (!locked) guard.lock();
    result = vk.QueueSubmit(device.queue, 1, &info, fence);
  }
  return result ? result : vk.WaitForFences(device.device, 1, &fence, VK_TRUE, UINT64_MAX);
}

float kelp_vk_measured_time(VkQueryPool queries, uint32_t pair) {
  const kelp_vk_device& device = kelp_vk_environment().device;
  uint64_t times[2];
  const VkResult result = vk.GetQueryPoolResults(device.device, queries, 2 * pair, 2, sizeof times,
                                                 times, sizeof times[0], VK_QUERY_RESULT_64_BIT);
  if (result) return 0;
  return device.timestamp_period * static_cast<float>(times[1] - times[0]) / 1000;
}
