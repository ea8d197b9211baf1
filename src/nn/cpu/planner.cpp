// Makes a new network ready for the CPU: its operators, and one workspace in which tensors
// whose lives don't overlap share memory.
#include <algorithm>

#include "nn/core/building.h"
#include "nn/core/catalogue.h"
#include "nn/cpu/capacity.h"
#include "nn/cpu/environment.h"
#include "nn/cpu/operators.h"

namespace {

uint32_t bytes_of(const kelp_tensor& tensor) {
  return static_cast<uint32_t>(kelp_tensor_bytes(tensor));
}

}  // namespace

uint32_t kelp_cpu_plan(kelp_net* net) {
  uint32_t status = kelp_net_create_ops(net, kelp_cpu_device_ops);
  if (!status) status = kelp_cpu_device_ops.create_env(nullptr, net, &net->env);
  if (status) return status;

  std::vector<uint32_t> offsets;  // of each buffer
  const auto place = [&](kelp_ref ref) -> uint32_t {
    auto* tensor = object_at<kelp_tensor>(net, ref);
    const uint32_t bytes = bytes_of(*tensor);
    const uint32_t offset = bytes ? kelp_cpu_env_reserve(net, net->env, bytes) : 0;
    offsets.push_back(offset);
    tensor->data = offset ? kelp_cpu_env_add_buffer(net, net->env, offset) : 0;
    return tensor->data ? kelp_ok : kelp_no_memory;
  };
  if (net->scratch_tensor) status = place(net->scratch_tensor);
  if (status) return status;
  kelp_tensor_lives lives(net);
  for (size_t step = lives.layers().size(); step-- > 0;) {
    const kelp_ref ref = lives.layers()[step];
    const uint32_t kind = type_of<kelp_layer_type>(net, ref)->kind;
    if (kind != kind_pack && kind != kind_unpack) continue;
    // These may let their output be the input's buffer.
    const auto* layer = object_at<kelp_layer>(net, ref);
    uint32_t& end = lives.last_use(element(net, layer->inputs, 0));
    end = std::max(end, lives.last_use(element(net, layer->outputs, 0)));
  }
  const auto place_outputs = [&](kelp_ref layer) -> uint32_t {
    const kelp_ref_list& outputs = object_at<kelp_layer>(net, layer)->outputs;
    for (uint32_t i = 0; i < outputs.count; ++i) {
      if (const uint32_t failure = place(element(net, outputs, i))) return failure;
    }
    return kelp_ok;
  };
  status = lives.walk(place_outputs, [&](kelp_ref ref) {
    const auto* tensor = object_at<kelp_tensor>(net, ref);
    kelp_cpu_env_return(net, net->env, offsets[tensor->data - 1], bytes_of(*tensor));
  });
  if (status) return status;
  kelp_cpu_env_type.finalize(net, net->env);
  net->work_size = object_at<kelp_cpu_env>(net, net->env)->work_bytes + 8;
  return kelp_ok;
}
