// Planning of a new network: its operators, their images in the pool, packed constants.
#include "nn/core/building.h"
#include "nn/vulkan/back_end.h"
#include "nn/vulkan/image_pool.h"
#include "nn/vulkan/operators.h"

namespace {

uint32_t plan_layer(kelp_net* net, kelp_ref ref) {
  auto* layer = object_at<kelp_layer>(net, ref);
  for (uint32_t i = 0; i < layer->outputs.count; ++i) {
    kelp_tensor* out = tensor_at(net, layer->outputs, i);
    kelp_vk_pool_take(net, net->env, out);
    if (!out->data) return kelp_no_memory;
  }
  return vk_plan(net, layer->op, ref);
}

uint32_t create_op(kelp_net* net, kelp_ref ref) {
  const uint32_t status = kelp_vk_back_end.device_ops->create_op(nullptr, net, ref);
  if (status != kelp_no_memory) return status;
  // Some operators come with stored networks only.
  const uint32_t kind = type_of<kelp_layer_type>(net, ref)->kind;
  for (const kelp_type_row& row : kelp_vk_back_end.types) {
    if (row.kind != kind || row.family != kelp_family::op || row.serves) continue;
    kelp_ref& op = object_at<kelp_layer>(net, ref)->op;
    op = kelp_object_create(net, row.code);
    return op ? kelp_ok : kelp_no_memory;
  }
  return status;
}

}  // namespace

uint32_t kelp_vk_plan(kelp_net* net) {
  if (kelp_vk_back_end.device_ops->create_env(nullptr, net, &net->env) || !net->env) {
    return kelp_no_memory;
  }
  uint32_t status = for_each_layer(net, [&](kelp_ref layer) { return create_op(net, layer); });
  if (status) return status;
  const auto plan = [&](kelp_ref layer) { return plan_layer(net, layer); };
  status = kelp_tensor_lives(net).walk(plan, [&](kelp_ref tensor) {
    kelp_vk_pool_give(net, net->env, object_at<kelp_tensor>(net, tensor)->data - 1);
  });
  if (status) return status;
  kelp_vk_env_type.finalize(net, net->env);
  return kelp_ok;
}
