#include "nn/core/subgraph.h"

#include "nn/core/arena.h"
#include "nn/core/catalogue.h"
#include "nn/core/driver.h"

namespace {

constexpr uint32_t context_flag_offset = 56;

kelp_partial_net* partial_of(kelp_net* net, uint32_t level) {
  const bool enabled = (net->flags & kelp_accepts_options) && net->partial_level >= level;
  return enabled ? reinterpret_cast<kelp_partial_net*>(net) : nullptr;
}

// References kept in the network's workspace, which is idle between runs.
class scratch_list {
 public:
  scratch_list(uint64_t address, uint32_t capacity)
      : items_(reinterpret_cast<kelp_ref*>(address)), capacity_(capacity) {}

  bool add(kelp_ref value) {
    if (count_ == capacity_) return false;
    items_[count_++] = value;
    return true;
  }
  bool contains(kelp_ref value) const {
    for (uint32_t i = 0; i < count_; ++i) {
      if (items_[i] == value) return true;
    }
    return false;
  }
  bool empty() const { return count_ == 0; }
  kelp_ref top() const { return items_[count_ - 1]; }
  void pop() { --count_; }

 private:
  kelp_ref* items_;
  uint32_t capacity_;
  uint32_t count_ = 0;
};

bool append(kelp_net* net, kelp_u32_array* array, kelp_ref layer) {
  const uint32_t before = array->count;
  kelp_u32_array_insert(net, array, before, layer);
  return array->count > before;
}

uint32_t append_chosen(kelp_net* net, const kelp_u32_array& from, const uint32_t* indexes,
                       uint32_t count, kelp_u32_array* to) {
  for (uint32_t i = 0; i < count; ++i) {
    if (indexes[i] >= from.count) return kelp_bad_argument;
    if (!append(net, to, element(net, from, indexes[i]))) return kelp_no_memory;
  }
  return kelp_ok;
}

// Marks everything that the chosen outputs need; 8 when that leaves the chosen
// inputs.
uint32_t collect(kelp_partial_net* partial, scratch_list* pending, scratch_list* visited) {
  kelp_net* net = &partial->net;
  for (uint32_t i = partial->outputs.count; i > 0; --i) {
    const kelp_ref output = element(net, partial->outputs, i - 1);
    if (!pending->contains(output) && !pending->add(output)) return kelp_overflow;
  }
  while (!pending->empty()) {
    const kelp_ref ref = pending->top();
    pending->pop();
    if (!visited->add(ref)) return kelp_overflow;
    if (kelp_u32_array_contains(net, partial->inputs, ref)) continue;
    const kelp_ref_list& inputs = object_at<kelp_layer>(net, ref)->inputs;
    if (inputs.count == 0) return kelp_overflow;
    for (uint32_t i = inputs.count; i > 0; --i) {
      const kelp_ref producer = object_at<kelp_tensor>(net, element(net, inputs, i - 1))->producer;
      if (!producer) return kelp_overflow;
      if (visited->contains(producer) || pending->contains(producer)) continue;
      if (!pending->add(producer)) return kelp_overflow;
    }
  }
  return kelp_ok;
}

// Fills the partial lists, which are empty.
uint32_t select(kelp_partial_net* partial, const uint32_t* inputs, uint32_t input_count,
                const uint32_t* outputs, uint32_t output_count) {
  kelp_net* net = &partial->net;
  if (!inputs || !outputs || !net->work_base || input_count > net->inputs.count ||
      output_count > net->outputs.count) {
    return kelp_bad_argument;
  }
  const uint32_t layers = net->inputs.count + net->layers.count + net->outputs.count;
  const uint64_t area = (uint64_t{layers} * sizeof(kelp_ref) + 127) / 128 * 128;
  if (128 + 2 * area > net->work_size) return kelp_no_memory;
  uint32_t status = append_chosen(net, net->inputs, inputs, input_count, &partial->inputs);
  if (status) return status;
  status = append_chosen(net, net->outputs, outputs, output_count, &partial->outputs);
  if (status) return status;

  const uint64_t scratch = net->work_base + 136;
  scratch_list pending(scratch, layers), visited(scratch + area, layers);
  status = collect(partial, &pending, &visited);
  if (status) return status;
  for (uint32_t i = 0; i < net->layers.count; ++i) {
    const kelp_ref layer = element(net, net->layers, i);
    if (visited.contains(layer) && !append(net, &partial->layers, layer)) return kelp_no_memory;
  }
  return kelp_ok;
}

}  // namespace

uint32_t kelp_net_context_setup(kelp_net* net, void* context, uint64_t argument) {
  kelp_partial_net* partial = partial_of(net, 1);
  if (!partial) return kelp_unsupported;
  partial->context = reinterpret_cast<uint64_t>(context);
  if (const auto setup = net->backend->ops->context_setup) {
    if (const uint32_t status = setup(net->backend, net, argument)) return status;
  }
  if (!net->env) return kelp_ok;  // there are no operators
  return for_each_layer(net, [&](kelp_ref layer) -> uint32_t {
    if (type_of<kelp_layer_type>(net, layer)->kind != kind_instancenorm) return kelp_ok;
    const kelp_ref op = object_at<kelp_layer>(net, layer)->op;
    const auto extra = type_of<kelp_op_type>(net, op)->extra;
    return extra ? extra(net, op, layer) : uint32_t{kelp_ok};
  });
}

uint32_t kelp_net_context_teardown(kelp_net* net) {
  if (!partial_of(net, 1)) return kelp_unsupported;
  const auto teardown = net->backend->ops->context_teardown;
  return teardown ? teardown(net->backend, net) : uint32_t{kelp_ok};
}

uint32_t kelp_net_set_context_flag(kelp_net* net, uint32_t value) {
  const kelp_partial_net* partial = partial_of(net, 1);
  if (!partial || !partial->context) return kelp_unsupported;
  auto* word = reinterpret_cast<uint32_t*>(partial->context + context_flag_offset);
  *word = (*word & ~1u) | (value == 0);
  return kelp_ok;
}

uint32_t kelp_net_select_subgraph(kelp_net* net, const uint32_t* inputs, uint32_t input_count,
                                  const uint32_t* outputs, uint32_t output_count) {
  kelp_partial_net* partial = partial_of(net, 2);
  if (!partial) return kelp_unsupported;
  const auto clear = [&] {
    partial->inputs.count = partial->layers.count = partial->outputs.count = 0;
  };
  clear();
  const uint32_t status = select(partial, inputs, input_count, outputs, output_count);
  if (status) clear();
  net->flags |= kelp_partial_run | kelp_must_prepare;
  return status;
}

uint32_t kelp_net_init_partial_lists(kelp_net* net) {
  kelp_partial_net* partial = partial_of(net, 2);
  if (!partial) return kelp_unsupported;
  kelp_u32_array_init(net, &partial->inputs, net->inputs.count);
  kelp_u32_array_init(net, &partial->layers, net->layers.count);
  kelp_u32_array_init(net, &partial->outputs, net->outputs.count);
  return kelp_ok;
}
