#include "nn/core/interfaces.h"

#include <cstring>

#include "nn/core/device.h"
#include "nn/core/options.h"
#include "nn/core/subgraph.h"

const uint32_t kelp_version[4] = {1, 2, 0, 596};

namespace {

// Queries that ask what a device can do with a model.
enum query_key : uint32_t {
  query_work_size = 0x40000001,
  query_feature1 = 0x80000001,
  query_feature2 = 0x80000002,
  query_feature4 = 0x80000004,
};

template <const kelp_net_ops* ops>
uint32_t create(kelp_net**, kelp_net* net, uint32_t, const void*, uint32_t, void* workspace,
                uint32_t work_size, const kelp_options* options) {
  if (!workspace && work_size != 0) return kelp_bad_argument;
  net->ops = ops;
  if (ops == &QelN_GPU) {
    if (net->flags & kelp_accepts_options) {
      net->options = reinterpret_cast<uint64_t>(options);
    } else if (options) {
      return kelp_unsupported;
    }
  }
  return kelp_net_attach(net);
}

template <const kelp_net_ops* ops>
uint32_t create_own_workspace(kelp_net**, kelp_net* net, uint32_t, const void*, uint32_t,
                              const kelp_options*) {
  net->ops = ops;
  if (const uint32_t status = kelp_net_own_workspace(net)) return status;
  const uint32_t status = kelp_net_attach(net);
  if (status) kelp_net_free_workspace(net);
  return status;
}

uint32_t cpu_forward(kelp_net* net, const kelp_options* options) {
  if (!net->work_base || !net->const_base) return kelp_not_ready;
  return kelp_net_run_from(net, options, nullptr, nullptr);
}

uint32_t gpu_forward(kelp_net* net, const kelp_options* options) {
  if (options && options->mode != 0) return kelp_unsupported;
  return kelp_net_run_from(net, options, nullptr, nullptr);
}

uint32_t release(kelp_net* net) {
  kelp_net_detach(net);
  kelp_free_image(*kelp_find_back_end(net->device_key), net);
  return kelp_ok;
}

template <kelp_side side>
void get_tensor(kelp_net* net, uint32_t index, uint64_t* tensor) {
  const kelp_tensor* found = kelp_find_io_tensor(net, side, index);
  if (found && tensor) *tensor = reinterpret_cast<uint64_t>(found);
}

template <kelp_side side, auto set>
void setter(kelp_net* net, uint32_t index, auto value) {
  set(net, side, index, value);
}

template <kelp_side side>
float tensor_scale(kelp_net* net, uint32_t index) {
  const kelp_tensor* tensor = kelp_find_io_tensor(net, side, index);
  return tensor ? tensor->scale : 1.0f;
}

template <kelp_side side>
int32_t tensor_zero_point(kelp_net* net, uint32_t index) {
  const kelp_tensor* tensor = kelp_find_io_tensor(net, side, index);
  return tensor ? tensor->zero_point : 0;
}

float layer_scale(kelp_net* net, uint32_t index) {
  const kelp_ref layer = kelp_net_input_layer(net, index);
  return layer ? object_at<kelp_input_layer>(net, layer)->scale : 1.0f;
}

int32_t layer_zero_point(kelp_net* net, uint32_t index) {
  const kelp_ref layer = kelp_net_input_layer(net, index);
  return layer ? object_at<kelp_input_layer>(net, layer)->zero_point : 0;
}

template <kelp_side side>
uint32_t get_dims(kelp_net* net, uint32_t index, int32_t* dims, uint32_t capacity) {
  // Output extents are known only once shapes are inferred. A failure comes back from
  // the next run.
  if (side == kelp_side::output) static_cast<void>(kelp_net_prepare(net));
  const kelp_binding* user = kelp_find_binding(net, side, index);
  return user ? kelp_get_dims(*user, dims, capacity) : 0;
}

template <kelp_side side>
uint32_t get_type(kelp_net* net, uint32_t index) {
  const kelp_binding* user = kelp_find_binding(net, side, index);
  return user ? user->dtype : UINT32_MAX;
}

template <kelp_side side>
uint32_t get_layout(kelp_net* net, uint32_t index) {
  const kelp_binding* user = kelp_find_binding(net, side, index);
  return user ? user->layout : UINT32_MAX;
}

template <auto list>
uint32_t get_count(kelp_net* net) {
  return (net->*list).count;
}

uint32_t query(const kelp_net* header, uint32_t key) {
  if (key == query_work_size) return header->work_size;
  return key == query_feature1 || key == query_feature2 || key == query_feature4;
}

uint32_t get_version(uint32_t version[4]) {
  std::memcpy(version, kelp_version, sizeof kelp_version);
  return kelp_ok;
}

template <kelp_side side>
constexpr kelp_io_ops io_ops() {
  return {
      .set_data = setter<side, kelp_set_data>,
      .set_dims = setter<side, kelp_set_dims>,
      .set_align = setter<side, kelp_set_align>,
      .set_type = setter<side, kelp_set_type>,
      .set_layout = setter<side, kelp_set_layout>,
      .get_scale = tensor_scale<side>,
      .get_zero_point = tensor_zero_point<side>,
      .get_dims = get_dims<side>,
      .get_type = get_type<side>,
      .get_layout = get_layout<side>,
      .get_count = get_count < side == kelp_side::input ? &kelp_net::inputs : &kelp_net::outputs >,
  };
}

// What the graph driver offers alike to processors and GPUs.
constexpr kelp_net_ops graph_ops() {
  kelp_net_ops ops = {};
  ops.release = release;
  ops.inputs = io_ops<kelp_side::input>();
  ops.outputs = io_ops<kelp_side::output>();
  ops.query = query;
  ops.set_param = kelp_net_set_param;
  return ops;
}

constexpr kelp_net_ops cpu_ops() {
  kelp_net_ops ops = graph_ops();
  ops.create = create<&QelN_CPU>;
  ops.create_own_workspace = create_own_workspace<&QelN_CPU>;
  ops.forward = cpu_forward;
  ops.inputs.get_scale = layer_scale;
  ops.inputs.get_zero_point = layer_zero_point;
  return ops;
}

constexpr kelp_net_ops gpu_ops() {
  kelp_net_ops ops = graph_ops();
  ops.create = create<&QelN_GPU>;
  ops.create_own_workspace = create_own_workspace<&QelN_GPU>;
  ops.forward = gpu_forward;
  ops.inputs.get_tensor = get_tensor<kelp_side::input>;
  ops.outputs.get_tensor = get_tensor<kelp_side::output>;
  ops.get_version = get_version;
  ops.context_setup = kelp_net_context_setup;
  ops.context_teardown = kelp_net_context_teardown;
  ops.set_context_flag = kelp_net_set_context_flag;
  ops.select_subgraph = kelp_net_select_subgraph;
  return ops;
}

}  // namespace

constexpr kelp_net_ops QelN_CPU = cpu_ops();
constexpr kelp_net_ops QelN_GPU = gpu_ops();
