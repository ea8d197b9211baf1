// Planning of a new network: its operators, their images in the pool, packed constants.
#include <map>

#include "nn/vulkan/back_end.h"
#include "nn/vulkan/image_pool.h"
#include "nn/vulkan/operators.h"

namespace {

// Each activation's last user, by its place in the running order.
std::map<kelp_ref, uint32_t> last_uses(kelp_net* net) {
  std::map<kelp_ref, uint32_t> last;
  uint32_t step = 0;
  for (const kelp_u32_array* list : layer_lists(net)) {
    for (uint32_t i = 0; i < list->count; ++i, ++step) {
      const auto* layer = object_at<kelp_layer>(net, element(net, *list, i));
      for (const kelp_ref_list* tensors : {&layer->inputs, &layer->outputs}) {
        for (uint32_t k = 0; k < tensors->count; ++k) last[element(net, *tensors, k)] = step;
      }
    }
  }
  return last;
}

uint32_t plan_layer(kelp_net* net, kelp_ref ref) {
  auto* layer = object_at<kelp_layer>(net, ref);
  for (uint32_t i = 0; i < layer->outputs.count; ++i) {
    kelp_tensor* out = tensor_at(net, layer->outputs, i);
    out->producer = ref;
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
  for (const kelp_u32_array* list : layer_lists(net)) {
    for (uint32_t i = 0; i < list->count; ++i) {
      if (const uint32_t status = create_op(net, element(net, *list, i))) return status;
    }
  }
  const std::map<kelp_ref, uint32_t> last = last_uses(net);
  uint32_t step = 0;
  for (const kelp_u32_array* list : layer_lists(net)) {
    for (uint32_t i = 0; i < list->count; ++i, ++step) {
      if (const uint32_t status = plan_layer(net, element(net, *list, i))) return status;
      for (const auto& [tensor, use] : last) {
        if (use == step)
          kelp_vk_pool_give(net, net->env, object_at<kelp_tensor>(net, tensor)->data - 1);
      }
    }
  }
  kelp_vk_env_type.finalize(net, net->env);
  return kelp_ok;
}
