#include "nn/core/tensor.h"

#include "nn/core/arena.h"
#include "nn/core/objects.h"

namespace {

void init_binding(kelp_binding* user) {
  user->user_data = 0;
  user->dtype = kelp_f32;
  for (uint32_t& align : user->align) align = 1;
  user->pack = 1;
  user->dims = {1, 1, 1, 1, 1};
}

// Stores a value and marks the side's next run when it differs from the old one.
template <typename T>
void store(kelp_net* net, kelp_side side, T* field, T value) {
  if (*field == value) return;
  *field = value;
  net->flags |= side == kelp_side::input ? kelp_inputs_changed : kelp_outputs_changed;
}

kelp_ref io_layer(const kelp_net* net, kelp_side side, uint32_t index) {
  if (!net) return 0;
  const kelp_u32_array& list = side == kelp_side::input ? net->inputs : net->outputs;
  return index < list.count ? element(net, list, index) : 0;
}

}  // namespace

kelp_ref kelp_tensor_create(kelp_net* net) {
  const kelp_ref ref = kelp_arena_alloc(net, sizeof(kelp_tensor));
  if (!ref) return 0;
  kelp_tensor tensor = {};
  tensor.dtype = kelp_f32;
  for (uint32_t& align : tensor.align) align = 1;
  tensor.pack = 1;
  tensor.dims = {1, 1, 1, 1, 1};
  tensor.scale = 1;
  *object_at<kelp_tensor>(net, ref) = tensor;
  return ref;
}

void kelp_tensor_destroy(kelp_net* net, kelp_ref tensor) {
  kelp_arena_free(net, tensor, sizeof(kelp_tensor));
}

void kelp_layer_init(kelp_net*, void* layer) {
  *static_cast<kelp_layer*>(layer) = {kelp_stored_type | 0x1, 0, {}, {}, {}};
}

void kelp_layer_release(kelp_net* net, void* object) {
  auto* layer = static_cast<kelp_layer*>(object);
  kelp_ref_list_release(net, &layer->outputs);
  kelp_ref_list_release(net, &layer->inputs);
  for (uint32_t i = 0; i < layer->consts.count; ++i) {
    kelp_tensor_destroy(net, element(net, layer->consts, i));
  }
  kelp_ref_list_release(net, &layer->consts);
}

void kelp_input_layer_init(kelp_net* net, void* object) {
  auto* layer = static_cast<kelp_input_layer*>(object);
  kelp_layer_init(net, layer);
  init_binding(&layer->user);
  layer->reserved = 0;
  layer->scale = 0;
  layer->zero_point = 0;
  layer->layer.type = kelp_stored_type | 0x7;
}

void kelp_output_layer_init(kelp_net* net, void* object) {
  auto* layer = static_cast<kelp_output_layer*>(object);
  kelp_layer_init(net, layer);
  init_binding(&layer->user);
  layer->layer.type = kelp_stored_type | 0x8;
}

uint32_t kelp_input_layer_infer_shape(kelp_net* net, kelp_ref ref) {
  const auto* layer = object_at<kelp_input_layer>(net, ref);
  if (kelp_tensor* tensor = tensor_at(net, layer->layer.outputs, 0))
    tensor->dims = layer->user.dims;
  return kelp_ok;
}

uint32_t kelp_output_layer_infer_shape(kelp_net* net, kelp_ref ref) {
  auto* layer = object_at<kelp_output_layer>(net, ref);
  if (const kelp_tensor* tensor = tensor_at(net, layer->layer.inputs, 0)) {
    layer->user.dims = tensor->dims;
  }
  return kelp_ok;
}

kelp_ref kelp_net_input_layer(const kelp_net* net, uint32_t index) {
  return io_layer(net, kelp_side::input, index);
}

kelp_ref kelp_net_output_layer(const kelp_net* net, uint32_t index) {
  return io_layer(net, kelp_side::output, index);
}

kelp_binding* kelp_find_binding(kelp_net* net, kelp_side side, uint32_t index) {
  // Both layer types keep the binding at the same place.
  const kelp_ref ref = io_layer(net, side, index);
  return ref ? &object_at<kelp_output_layer>(net, ref)->user : nullptr;
}

kelp_tensor* kelp_find_io_tensor(kelp_net* net, kelp_side side, uint32_t index) {
  const kelp_ref ref = io_layer(net, side, index);
  if (!ref) return nullptr;
  const auto* layer = object_at<kelp_layer>(net, ref);
  return tensor_at(net, side == kelp_side::input ? layer->outputs : layer->inputs, 0);
}

void kelp_set_data(kelp_net* net, kelp_side side, uint32_t index, uint64_t data) {
  if (kelp_binding* user = kelp_find_binding(net, side, index)) {
    store(net, side, &user->user_data, data);
  }
}

void kelp_set_dims(kelp_net* net, kelp_side side, uint32_t index, const int32_t* dims) {
  kelp_binding* user = kelp_find_binding(net, side, index);
  if (!user) return;
  int32_t* fields[] = {&user->dims.n, &user->dims.c, &user->dims.h, &user->dims.w, &user->dims.d};
  const int count = has_five_axes(user->layout) ? 5 : 4;
  for (int i = 0; i < count && dims[i] >= 1; ++i) store(net, side, fields[i], dims[i]);
}

void kelp_set_align(kelp_net* net, kelp_side side, uint32_t index, const int32_t* align) {
  kelp_binding* user = kelp_find_binding(net, side, index);
  if (!user) return;
  for (int i = 0; i < 4 && align[i] >= 1; ++i) {
    store(net, side, &user->align[i], static_cast<uint32_t>(align[i]));
  }
}

void kelp_set_type(kelp_net* net, kelp_side side, uint32_t index, uint32_t dtype) {
  if (kelp_binding* user = kelp_find_binding(net, side, index)) {
    store(net, side, &user->dtype, dtype);
  }
}

void kelp_set_layout(kelp_net* net, kelp_side side, uint32_t index, uint32_t layout) {
  if (kelp_binding* user = kelp_find_binding(net, side, index)) {
    store(net, side, &user->layout, layout);
  }
}

uint32_t kelp_get_dims(const kelp_binding& user, int32_t* out, uint32_t capacity) {
  const int32_t dims[] = {user.dims.n, user.dims.c, user.dims.h, user.dims.w, user.dims.d};
  uint32_t rank = 5;
  while (rank > 1 && dims[rank - 1] < 2) --rank;
  if (!out) return rank;
  const uint32_t copied = rank < capacity ? rank : capacity;
  if (rank < capacity) out[rank] = 0;
  for (uint32_t i = 0; i < copied; ++i) out[i] = dims[i];
  return copied;
}

uint32_t kelp_net_clear_io_data(kelp_net* net) {
  for (const kelp_side side : {kelp_side::input, kelp_side::output}) {
    for (uint32_t i = 0; kelp_binding* user = kelp_find_binding(net, side, i); ++i) {
      user->user_data = 0;
    }
  }
  return kelp_ok;
}
