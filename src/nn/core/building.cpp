#include "nn/core/building.h"

#include <algorithm>

#include "nn/core/arena.h"

void kelp_net_append_layer(kelp_net* net, kelp_ref layer) {
  kelp_u32_array_insert(net, &net->layers, net->layers.count, layer);
}

uint32_t kelp_net_create_ops(kelp_net* net, const kelp_device_ops& ops) {
  for (const kelp_u32_array* list : layer_lists(net)) {
    for (uint32_t i = 0; i < list->count; ++i) {
      const uint32_t status = ops.create_op(ops.instance(), net, element(net, *list, i));
      if (status) return status;
    }
  }
  return kelp_ok;
}

void kelp_net_destroy_objects(kelp_net* net) {
  for (kelp_u32_array* list : layer_lists(net)) {
    for (uint32_t i = 0; i < list->count; ++i) kelp_object_destroy(net, element(net, *list, i));
    kelp_u32_array_release(net, list);
  }
  for (uint32_t i = 0; i < net->tensors.count; ++i) {
    kelp_tensor_destroy(net, element(net, net->tensors, i));
  }
  kelp_u32_array_release(net, &net->tensors);
}

uint32_t kelp_net_add_param_key(kelp_net* net, uint32_t key) {
  if (!(net->flags & kelp_accepts_options)) return kelp_ok;
  if (kelp_u32_array_contains(net, net->param_keys, key)) return kelp_bad_argument;
  kelp_u32_array_insert(net, &net->param_keys, net->param_keys.count, key);
  return kelp_ok;
}

void kelp_net_append_param_value(kelp_net* net, kelp_ref value) {
  if (!(net->flags & kelp_accepts_options)) return;
  kelp_u32_array_insert(net, &net->param_values, net->param_values.count, value);
}

kelp_tensor_lives::kelp_tensor_lives(kelp_net* net) {
  for (const kelp_u32_array* list : layer_lists(net)) {
    for (uint32_t i = 0; i < list->count; ++i) {
      const kelp_ref ref = element(net, *list, i);
      const auto* layer = object_at<kelp_layer>(net, ref);
      const auto step = static_cast<uint32_t>(layers_.size());
      layers_.push_back(ref);
      for (uint32_t k = 0; k < layer->outputs.count; ++k) {
        const kelp_ref tensor = element(net, layer->outputs, k);
        object_at<kelp_tensor>(net, tensor)->producer = ref;
        object_at<kelp_tensor>(net, tensor)->ref_count = 1;
        lives_.push_back({tensor, step});
      }
      for (uint32_t k = 0; k < layer->inputs.count; ++k) {
        const kelp_ref tensor = element(net, layer->inputs, k);
        ++object_at<kelp_tensor>(net, tensor)->ref_count;
        last_use(tensor) = step;
      }
    }
  }
}

uint32_t& kelp_tensor_lives::last_use(kelp_ref tensor) {
  return std::find_if(lives_.begin(), lives_.end(),
                      [=](const life& l) { return l.tensor == tensor; })
      ->last_use;
}
