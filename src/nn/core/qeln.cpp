#include "nn/core/qeln.h"

#include <cstring>

#include "nn/core/device.h"

namespace {

constexpr uint32_t query_bytes = 160;
constexpr uint32_t path_bytes = 1025;

const kelp_net_ops* ops(const kelp_net* net) { return net ? net->ops : nullptr; }
const kelp_io_ops* inputs(const kelp_net* net) { return ops(net) ? &net->ops->inputs : nullptr; }
const kelp_io_ops* outputs(const kelp_net* net) { return ops(net) ? &net->ops->outputs : nullptr; }

// Calls a slot of the network's interface. Slots that the device leaves empty
// answer `otherwise`.
template <typename Ops, typename Result, typename... Parameters, typename... Arguments>
Result call(const Ops* ops, Result (*Ops::*slot)(kelp_net*, Parameters...), Result otherwise,
            kelp_net* net, Arguments... arguments) {
  const auto function = ops ? ops->*slot : nullptr;
  return function ? function(net, arguments...) : otherwise;
}

template <typename Ops, typename... Parameters, typename... Arguments>
void call(const Ops* ops, void (*Ops::*slot)(kelp_net*, Parameters...), kelp_net* net,
          Arguments... arguments) {
  const auto function = ops ? ops->*slot : nullptr;
  if (function) function(net, arguments...);
}

template <typename... Parameters, typename... Arguments>
uint32_t call_for_status(kelp_net* net, uint32_t (*kelp_net_ops::*slot)(kelp_net*, Parameters...),
                         Arguments... arguments) {
  if (!net) return kelp_null_network;
  return call(net->ops, slot, uint32_t{kelp_unsupported}, net, arguments...);
}

uint64_t address(const void* data) { return reinterpret_cast<uint64_t>(data); }

}  // namespace

uint32_t QelN_header_size() { return query_bytes; }

uint32_t QelN_query_model(const void* graph, uint32_t key) {
  if (!graph) return 0;
  // The caller may hold no more than these bytes, and at any address.
  kelp_net header = {};
  std::memcpy(&header, graph, query_bytes);
  switch (key) {
    case kelp_query_arena_size:
      return header.arena_size;
    case kelp_query_const_size:
      return header.const_size;
    case kelp_query_work_size:
      return header.work_size;
    case kelp_query_device_key:
      return header.device_key;
    default:
      const kelp_back_end* device = kelp_find_back_end(header.device_key);
      return device && device->net_ops->query ? device->net_ops->query(&header, key) : 0;
  }
}

void QelN_get_version(uint32_t version[4]) {
  std::memcpy(version, kelp_version, sizeof kelp_version);
}

uint32_t QelN_device_version(uint32_t device_key, uint32_t version[4]) {
  const kelp_back_end* device = kelp_find_back_end(device_key);
  if (!device) return kelp_no_interface;
  const auto get_version = device->net_ops->get_version;
  return get_version ? get_version(version) : uint32_t{kelp_unsupported};
}

uint32_t QelN_check_model(const void* graph, const void* weights, uint32_t version[4]) {
  if (!graph || !weights) return kelp_bad_argument;
  // The weights repeat the graph's version record and identifier.
  const char* record = static_cast<const char*>(graph) + offsetof(kelp_net, version);
  if (std::memcmp(record, weights, 24) != 0) return kelp_mismatch;
  std::memcpy(version, record, 16);
  return kelp_ok;
}

uint32_t QelN_use_network_buffer(kelp_net** handle, void* buffer, uint32_t size) {
  if (!handle) return kelp_bad_argument;
  *handle = nullptr;
  auto* net = static_cast<kelp_net*>(buffer);
  if (!net) return kelp_bad_argument;
  if (size < sizeof(kelp_net) || net->arena_size > size) return kelp_no_memory;
  *handle = net;
  return kelp_ok;
}

uint32_t QelN_forward(kelp_net* net, const kelp_options* options) {
  return call_for_status(net, &kelp_net_ops::forward, options);
}

uint32_t QelN_release(kelp_net* net) { return call_for_status(net, &kelp_net_ops::release); }

void QelN_set_input_data(kelp_net* net, uint32_t index, const void* data) {
  call(inputs(net), &kelp_io_ops::set_data, net, index, address(data));
}
void QelN_get_input_tensor(kelp_net* net, uint32_t index, uint64_t* tensor) {
  call(inputs(net), &kelp_io_ops::get_tensor, net, index, tensor);
}
void QelN_set_input_dims(kelp_net* net, uint32_t index, const int32_t* dims) {
  call(inputs(net), &kelp_io_ops::set_dims, net, index, dims);
}
void QelN_set_input_align(kelp_net* net, uint32_t index, const int32_t* align) {
  call(inputs(net), &kelp_io_ops::set_align, net, index, align);
}
void QelN_set_input_type(kelp_net* net, uint32_t index, uint32_t dtype) {
  call(inputs(net), &kelp_io_ops::set_type, net, index, dtype);
}
void QelN_set_input_layout(kelp_net* net, uint32_t index, uint32_t layout) {
  call(inputs(net), &kelp_io_ops::set_layout, net, index, layout);
}
float QelN_get_input_scale(kelp_net* net, uint32_t index) {
  return call(inputs(net), &kelp_io_ops::get_scale, 1.0f, net, index);
}
int32_t QelN_get_input_zero_point(kelp_net* net, uint32_t index) {
  return call(inputs(net), &kelp_io_ops::get_zero_point, 0, net, index);
}
uint32_t QelN_get_input_dims(kelp_net* net, uint32_t index, int32_t* dims, uint32_t capacity) {
  return call(inputs(net), &kelp_io_ops::get_dims, 0u, net, index, dims, capacity);
}
uint32_t QelN_get_input_type(kelp_net* net, uint32_t index) {
  return call(inputs(net), &kelp_io_ops::get_type, UINT32_MAX, net, index);
}
uint32_t QelN_get_input_layout(kelp_net* net, uint32_t index) {
  return call(inputs(net), &kelp_io_ops::get_layout, UINT32_MAX, net, index);
}
uint32_t QelN_get_input_count(kelp_net* net) {
  return call(inputs(net), &kelp_io_ops::get_count, 0u, net);
}

void QelN_set_output_data(kelp_net* net, uint32_t index, void* data) {
  call(outputs(net), &kelp_io_ops::set_data, net, index, address(data));
}
void QelN_get_output_tensor(kelp_net* net, uint32_t index, uint64_t* tensor) {
  call(outputs(net), &kelp_io_ops::get_tensor, net, index, tensor);
}
void QelN_set_output_dims(kelp_net* net, uint32_t index, const int32_t* dims) {
  call(outputs(net), &kelp_io_ops::set_dims, net, index, dims);
}
void QelN_set_output_align(kelp_net* net, uint32_t index, const int32_t* align) {
  call(outputs(net), &kelp_io_ops::set_align, net, index, align);
}
void QelN_set_output_type(kelp_net* net, uint32_t index, uint32_t dtype) {
  call(outputs(net), &kelp_io_ops::set_type, net, index, dtype);
}
void QelN_set_output_layout(kelp_net* net, uint32_t index, uint32_t layout) {
  call(outputs(net), &kelp_io_ops::set_layout, net, index, layout);
}
float QelN_get_output_scale(kelp_net* net, uint32_t index) {
  return call(outputs(net), &kelp_io_ops::get_scale, 1.0f, net, index);
}
int32_t QelN_get_output_zero_point(kelp_net* net, uint32_t index) {
  return call(outputs(net), &kelp_io_ops::get_zero_point, 0, net, index);
}
uint32_t QelN_get_output_dims(kelp_net* net, uint32_t index, int32_t* dims, uint32_t capacity) {
  return call(outputs(net), &kelp_io_ops::get_dims, 0u, net, index, dims, capacity);
}
uint32_t QelN_get_output_type(kelp_net* net, uint32_t index) {
  return call(outputs(net), &kelp_io_ops::get_type, UINT32_MAX, net, index);
}
uint32_t QelN_get_output_layout(kelp_net* net, uint32_t index) {
  return call(outputs(net), &kelp_io_ops::get_layout, UINT32_MAX, net, index);
}
uint32_t QelN_get_output_count(kelp_net* net) {
  return call(outputs(net), &kelp_io_ops::get_count, 0u, net);
}

void QelN_set_param(kelp_net* net, uint32_t key, const void* value, uint32_t dtype) {
  call(ops(net), &kelp_net_ops::set_param, net, key, value, dtype);
}

uint32_t QelN_context_setup(kelp_net* net, void* context, uint64_t argument) {
  return call_for_status(net, &kelp_net_ops::context_setup, context, argument);
}
uint32_t QelN_reserved26(kelp_net* net, void* context, uint64_t argument) {
  return call_for_status(net, &kelp_net_ops::context_exchange, context, argument);
}
uint32_t QelN_context_teardown(kelp_net* net) {
  return call_for_status(net, &kelp_net_ops::context_teardown);
}
uint32_t QelN_set_context_flag(kelp_net* net, uint32_t value) {
  return call_for_status(net, &kelp_net_ops::set_context_flag, value);
}
uint32_t QelN_select_subgraph(kelp_net* net, const uint32_t* inputs, uint32_t input_count,
                              const uint32_t* outputs, uint32_t output_count) {
  return call_for_status(net, &kelp_net_ops::select_subgraph, inputs, input_count, outputs,
                         output_count);
}

kelp_options* QelN_init_options(void* block, uint32_t size) {
  if (!block || size < sizeof(kelp_options)) return nullptr;
  std::memset(block, 0, size);
  auto* options = static_cast<kelp_options*>(block);
  options->size = size;
  options->kind = 2;
  return options;
}

uint32_t QelN_set_option_kind(kelp_options* options, uint32_t kind) {
  if (!options) return kelp_bad_argument;
  options->kind = kind;
  return kelp_ok;
}

uint32_t QelN_options_set_flag(kelp_options* options, uint32_t flag) {
  if (!options || flag > 255) return kelp_bad_argument;
  options->flags[flag / 8] |= static_cast<uint8_t>(1u << flag % 8);
  return kelp_ok;
}

uint32_t QelN_options_clear_flag(kelp_options* options, uint32_t flag) {
  if (!options || flag > 255) return kelp_bad_argument;
  options->flags[flag / 8] &= static_cast<uint8_t>(~(1u << flag % 8));
  return kelp_ok;
}

uint32_t QelN_options_set_mode(kelp_options* options) {
  if (!options) return kelp_bad_argument;
  options->mode = 1;
  return kelp_ok;
}

uint32_t QelN_options_clear_mode(kelp_options* options) {
  if (!options) return kelp_bad_argument;
  options->mode = 0;
  return kelp_ok;
}

kelp_run_options* QelN_init_run_options(void* block, uint32_t size) {
  if (!block || size < sizeof(kelp_run_options)) return nullptr;
  std::memset(block, 0, size);
  auto* options = static_cast<kelp_run_options*>(block);
  *options = {size, {0, UINT32_MAX, UINT32_MAX}};
  return options;
}

uint32_t QelN_run_options_set_field1(kelp_run_options* options, uint32_t value) {
  if (!options) return kelp_bad_argument;
  options->fields[0] = value;
  return kelp_ok;
}

uint32_t QelN_run_options_set_field2(kelp_run_options* options, uint32_t value) {
  if (!options) return kelp_bad_argument;
  options->fields[1] = value;
  return kelp_ok;
}

uint32_t QelN_run_options_set_field3(kelp_run_options* options, uint32_t value) {
  if (!options) return kelp_bad_argument;
  options->fields[2] = value;
  return kelp_ok;
}

uint32_t QelN_set_path(const char* path) {
  static char stored[path_bytes];
  const size_t length = path ? strnlen(path, path_bytes) : path_bytes;
  if (length == path_bytes) return kelp_bad_argument;
  std::memcpy(stored, path, length + 1);
  return kelp_ok;
}

uint32_t QelN_nop() { return kelp_ok; }

uint32_t QelN_reserved(kelp_net* net, uint64_t) {
  return net ? kelp_unsupported : kelp_null_network;
}
