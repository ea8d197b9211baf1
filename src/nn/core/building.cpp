#include "nn/core/building.h"

#include <algorithm>

#include "nn/core/arena.h"

void kelp_net_append_layer(kelp_net* net, kelp_ref layer) {
  kelp_u32_array_insert(net, &net->layers, net->layers.count, layer);
}

uint32_t kelp_net_create_ops(kelp_net* net, const kelp_device_ops& ops) {
  return for_each_layer(net,
                        [&](kelp_ref layer) { return ops.create_op(ops.instance(), net, layer); });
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
  static_cast<void>(for_each_layer(net, [&](kelp_ref ref) -> uint32_t {
    const auto* layer = object_at<kelp_layer>(net, ref);
    const auto step = static_cast<uint32_t>(layers_.size());
    layers_.push_back(ref);
    for (uint32_t i = 0; i < layer->outputs.count; ++i) {
      const kelp_ref tensor = element(net, layer->outputs, i);
      object_at<kelp_tensor>(net, tensor)->producer = ref;
      object_at<kelp_tensor>(net, tensor)->ref_count = 1;
      lives_.push_back({tensor, step});
    }
    for (uint32_t i = 0; i < layer->inputs.count; ++i) {
      const kelp_ref tensor = element(net, layer->inputs, i);
      ++object_at<kelp_tensor>(net, tensor)->ref_count;
      last_use(tensor) = step;
    }
    return kelp_ok;
  }));
}

uint32_t& kelp_tensor_lives::last_use(kelp_ref tensor) {
  return std::find_if(lives_.begin(), lives_.end(),
                      [=](const life& l) { return l.tensor == tensor; })
      ->last_use;
}
