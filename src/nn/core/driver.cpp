#include "nn/core/driver.h"

#include <cstdlib>
#include <cstring>

#include "nn/core/catalogue.h"
#include "nn/core/device.h"

namespace {

kelp_layer_lists active_lists(kelp_net* net) {
  if (!(net->flags & kelp_partial_run)) return layer_lists(net);
  auto* partial = reinterpret_cast<kelp_partial_net*>(net);
  return {&partial->inputs, &partial->layers, &partial->outputs};
}

kelp_ref op_of(kelp_net* net, kelp_ref layer) { return object_at<kelp_layer>(net, layer)->op; }

template <typename Function>
uint32_t for_each_constant(kelp_net* net, Function&& visit) {
  return for_each_layer(net, [&](kelp_ref ref) -> uint32_t {
    const kelp_ref_list& consts = object_at<kelp_layer>(net, ref)->consts;
    for (uint32_t i = 0; i < consts.count; ++i) {
      if (const uint32_t status = visit(element(net, consts, i))) return status;
    }
    return kelp_ok;
  });
}

// Releases constants up to `last`, itself included; 0 for all.
void release_constants(kelp_net* net, kelp_ref last) {
  const auto release = net->backend->ops->const_release;
  if (!release) return;
  static_cast<void>(for_each_constant(net, [&](kelp_ref tensor) -> uint32_t {
    release(net->backend, net, tensor);
    return tensor == last ? kelp_stopped : kelp_ok;
  }));
}

uint32_t bind_constants(kelp_net* net) {
  const auto prepare = net->backend->ops->const_prepare;
  if (!prepare) return kelp_ok;
  return for_each_constant(net, [&](kelp_ref tensor) {
    const uint32_t status = prepare(net->backend, net, tensor);
    if (status) release_constants(net, tensor);
    return status;
  });
}

// Undoes the environment and the operators of all layers up to `last`; 0 for all.
void deinit_ops(kelp_net* net, kelp_ref last) {
  if (!net->env) return;
  const auto* env = type_of<kelp_env_type>(net, net->env);
  for (uint32_t i = 0; i < net->tensors.count; ++i) {
    if (env->unbind) env->unbind(net, net->env, element(net, net->tensors, i));
  }
  static_cast<void>(for_each_layer(net, [&](kelp_ref layer) -> uint32_t {
    const kelp_ref op = op_of(net, layer);
    const auto* type = type_of<kelp_op_type>(net, op);
    if (type->destroy) type->destroy(net, op, layer, net->env);
    return layer == last ? kelp_stopped : kelp_ok;
  }));
  if (env->release) env->release(net, net->env);
}

uint32_t init_ops(kelp_net* net) {
  if (!net->env) return kelp_ok;
  const auto* env = type_of<kelp_env_type>(net, net->env);
  if (const uint32_t status = env->init ? env->init(net, net->env) : uint32_t{kelp_ok}) {
    if (env->release) env->release(net, net->env);
    return status;
  }
  kelp_net_bind_tensors(net);
  return for_each_layer(net, [&](kelp_ref layer) {
    const kelp_ref op = op_of(net, layer);
    const auto* type = type_of<kelp_op_type>(net, op);
    const uint32_t status =
        type->create ? type->create(net, op, layer, net->env) : uint32_t{kelp_ok};
    if (status) deinit_ops(net, layer);
    return status;
  });
}

// Resets the operators of one list whose bindings changed.
void reset_ops(kelp_net* net, const kelp_u32_array& list, uint32_t flag) {
  if (!(net->flags & flag)) return;
  for (uint32_t i = 0; i < list.count; ++i) {
    const kelp_ref layer = element(net, list, i);
    const kelp_ref op = op_of(net, layer);
    const auto* type = type_of<kelp_op_type>(net, op);
    if (type->reset) type->reset(net, op, layer);
  }
  net->flags = (net->flags & ~flag) | kelp_must_prepare;
}

template <typename T>
bool replace(void* field, const void* value) {
  T before, now;
  std::memcpy(&before, field, sizeof before);
  std::memcpy(&now, value, sizeof now);
  std::memcpy(field, value, sizeof now);
  return !(before == now);  // a NaN always counts as a change
}

}  // namespace

uint32_t kelp_net_attach(kelp_net* net) {
  const kelp_device_ops* ops = kelp_find_back_end(net->device_key)->device_ops;
  kelp_device* device = ops->instance();
  if (!device) return kelp_no_memory;
  net->backend = device;
  uint32_t status = ops->runtime_init ? ops->runtime_init(device) : uint32_t{kelp_ok};
  if (!status) {
    status = bind_constants(net);
    if (!status) {
      status = init_ops(net);
      if (status) release_constants(net, 0);
    }
  }
  if (status && ops->runtime_deinit) ops->runtime_deinit(device);
  return status;
}

void kelp_net_bind_tensors(kelp_net* net) {
  const auto bind = type_of<kelp_env_type>(net, net->env)->bind;
  for (uint32_t i = 0; bind && i < net->tensors.count; ++i) {
    bind(net, net->env, element(net, net->tensors, i));
  }
}

void kelp_net_detach(kelp_net* net) {
  deinit_ops(net, 0);
  release_constants(net, 0);
  kelp_net_clear_io_data(net);
  if (net->backend->ops->runtime_deinit) net->backend->ops->runtime_deinit(net->backend);
  kelp_net_free_workspace(net);
}

void kelp_net_free_workspace(kelp_net* net) {
  if (!(net->flags & kelp_own_workspace)) return;
  std::free(reinterpret_cast<void*>(net->work_base + 8));
  net->flags &= ~kelp_own_workspace;
  net->work_base = 0;
}

uint32_t kelp_net_own_workspace(kelp_net* net) {
  net->work_base = 0;
  net->flags &= ~kelp_own_workspace;
  if (net->work_size == 0) return kelp_ok;
  void* workspace = std::calloc(1, net->work_size);
  if (!workspace) return kelp_no_memory;
  net->work_base = reinterpret_cast<uint64_t>(workspace) - 8;
  net->flags |= kelp_own_workspace;
  return kelp_ok;
}

uint32_t kelp_run_shape_rules(kelp_net* net) {
  const kelp_back_end* device = kelp_find_back_end(net->device_key);
  const bool needs_depth = device && device->trusts_depth;
  return for_each_layer(net, active_lists(net), [&](kelp_ref layer) -> uint32_t {
    const auto* type = type_of<kelp_layer_type>(net, layer);
    if (const uint32_t status = type->infer_shape ? type->infer_shape(net, layer) : 0) {
      return status;
    }
    return needs_depth && !kelp_keeps_planes(net, layer) ? kelp_bad_argument : kelp_ok;
  });
}

uint32_t kelp_net_infer_shapes(kelp_net* net) {
  if (const uint32_t status = kelp_run_shape_rules(net)) return status;
  const auto check = kelp_find_back_end(net->device_key)->check_shapes;
  return check && net->env ? check(net) : uint32_t{kelp_ok};
}

uint32_t kelp_net_prepare(kelp_net* net) {
  if (!(net->flags & (kelp_inputs_changed | kelp_outputs_changed | kelp_must_prepare))) {
    return kelp_ok;
  }
  if (!net->env) return kelp_net_infer_shapes(net);  // there are no operators
  reset_ops(net, net->inputs, kelp_inputs_changed);
  reset_ops(net, net->outputs, kelp_outputs_changed);
  if (const uint32_t status = kelp_net_infer_shapes(net)) return status;
  const uint32_t status = for_each_layer(net, [&](kelp_ref layer) -> uint32_t {
    const kelp_ref op = op_of(net, layer);
    const auto* type = type_of<kelp_op_type>(net, op);
    return type->prepare ? type->prepare(net, op, layer) : uint32_t{kelp_ok};
  });
  // A failed preparation is tried again by the next run.
  if (!status) net->flags &= ~kelp_must_prepare;
  return status;
}

uint32_t kelp_net_run_from(kelp_net* net, const void* options, kelp_resume* resume,
                           void (*callback)(kelp_resume*)) {
  kelp_resume at = resume ? *resume : kelp_resume{};
  if (at.phase > 1) return kelp_ok;
  if (!net->env) return kelp_not_ready;
  const kelp_layer_lists lists = active_lists(net);
  if (at.phase == 0) {
    if (lists[0]->count + lists[2]->count == 0) return kelp_overflow;  // a selection failed
    if (net->flags & kelp_accepts_options) {
      net->options = reinterpret_cast<uint64_t>(options);
    } else if (options) {
      return kelp_unsupported;
    }
    if (const uint32_t status = kelp_net_prepare(net)) return status;
    at = {};
  }
  for (; at.list < 3; ++at.list, at.index = 0) {
    for (; at.index < lists[at.list]->count; ++at.index) {
      const kelp_ref layer = element(net, *lists[at.list], at.index);
      const kelp_ref op = op_of(net, layer);
      const uint32_t status = type_of<kelp_op_type>(net, op)->run(net, op, layer);
      if (status) {
        if (resume)
          *resume = status == kelp_stopped ? kelp_resume{at.index, at.list, 1, 0} : kelp_resume{};
        return status;
      }
      if (!resume || !callback) continue;
      callback(resume);
      if (resume->stop) {
        *resume = {at.index + 1, at.list, 1, 0};
        return kelp_stopped;
      }
    }
  }
  return kelp_ok;
}

kelp_ref kelp_net_param_ref(const kelp_net* net, uint32_t key) {
  if (!(net->flags & kelp_accepts_options)) return 0;
  const uint32_t i = kelp_bsearch_u32(object_at<uint32_t>(net, net->param_keys.items),
                                      static_cast<int32_t>(net->param_keys.count), key);
  return i < net->param_values.count ? element(net, net->param_values, i) : 0;
}

void kelp_net_set_param(kelp_net* net, uint32_t key, const void* value, uint32_t dtype) {
  const kelp_ref ref = kelp_net_param_ref(net, key);
  if (!ref) return;
  void* field = object_at<void>(net, ref);
  const bool changed = dtype == kelp_f32   ? replace<float>(field, value)
                       : dtype == kelp_u8  ? replace<uint8_t>(field, value)
                       : dtype == kelp_i32 ? replace<int32_t>(field, value)
                       : dtype == kelp_u16 ? replace<uint16_t>(field, value)
                                           : false;
  if (changed) net->flags |= kelp_must_prepare;
}
