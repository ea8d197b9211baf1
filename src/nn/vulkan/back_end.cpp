#include "nn/vulkan/back_end.h"

#include <algorithm>
#include <array>

#include "nn/vulkan/image_pool.h"
#include "nn/vulkan/operators.h"

namespace {

constexpr uint32_t floats = kelp_serves_floats, quantised = kelp_serves_quantised,
                   both = kelp_serves_both, stored = kelp_serves_none;

// An operator of the usual kind. Its object has one pipeline, at byte 4, unless `handles`
// says otherwise.
constexpr vk_operator op(uint32_t object_size, vk_function* describe,
                         std::array<uint16_t, 8> handles = {4}) {
  vk_operator made = {};
  made.object_size = object_size;
  made.create = vk_create;
  made.destroy = vk_destroy;
  made.prepare = vk_prepare;
  made.run = [](kelp_net*, kelp_ref, kelp_ref) -> uint32_t { return kelp_ok; };
  made.describe = describe;
  made.handles = handles;
  return made;
}

// Input and output operators also take part in runs.
constexpr vk_operator io(uint32_t object_size, vk_function* describe,
                         decltype(kelp_op_type::prepare) prepare, decltype(kelp_op_type::run) run) {
  vk_operator made = op(object_size, describe);
  made.prepare = prepare;
  made.run = run;
  made.reset = [](kelp_net*, kelp_ref, kelp_ref) {};
  made.tensors = {12, static_cast<uint16_t>(object_size == 28 ? 20 : 0)};
  made.mixes_types = true;
  return made;
}

struct type_row {
  uint32_t code;
  vk_operator type;
  uint32_t kind;    // of the layers that it runs
  uint32_t serves;  // a kelp_serves
};

// clang-format off
constexpr type_row operators[] = {
    {0x256, op(304, vk_convolution, {20, 60, 96, 132}), 2, floats},
    {0x25c, io(20, vk_input, vk_prepare_input, vk_run_input), 1, floats},
    {0x260, io(20, vk_output, vk_prepare_output, vk_run_output), 0, floats},
    {0x37e, op(56, vk_sigmoid), 11, floats},
    {0x38f, op(56, vk_elu), 109, both},
    {0x395, op(56, vk_tanh), 43, floats},
    {0x397, op(56, vk_relu6), 34, both},
    {0x398, op(56, vk_hardswish), 52, both},
    {0x3b8, op(56, vk_math), 46, both},
    {0x424, io(28, vk_input_quant, vk_prepare_input, vk_run_input), 1, quantised},
    {0x425, io(28, vk_output_quant, vk_prepare_output, vk_run_output), 0, quantised},
    {0x429, op(56, vk_sigmoid_quant), 11, quantised},
    {0x430, op(36, vk_relu), 4, floats},
    {0x466, op(36, vk_relu_quant), 4, quantised},
    {0x468, op(56, vk_tanh_quant), 43, quantised},
};
// clang-format on

constexpr auto types = [] {
  std::array<kelp_type_row, std::size(operators) + 1> rows;
  rows[0] = {0x255, &kelp_vk_env_type};
  for (size_t i = 0; i < std::size(operators); ++i) {
    const type_row& row = operators[i];
    rows[i + 1] = {row.code, &row.type, row.kind, row.serves};
  }
  return rows;
}();

kelp_device* instance() {
  static kelp_device device = {kelp_vk_back_end.device_ops, kelp_device_vulkan};
  return &device;
}

// Operators upload their constants themselves; the network only gives them back.
uint32_t prepare_constant(kelp_device*, kelp_net* net, kelp_ref ref) {
  object_at<kelp_tensor>(net, ref)->ptr = 0;
  return kelp_ok;
}
void release_constant(kelp_device*, kelp_net* net, kelp_ref ref) {
  auto* tensor = object_at<kelp_tensor>(net, ref);
  if (tensor->ptr) kelp_vk_tensor_free(reinterpret_cast<kelp_vk_tensor*>(tensor->ptr));
  tensor->ptr = 0;
}

uint32_t create_env(kelp_device*, kelp_net* net, kelp_ref* env) {
  const kelp_ref made = kelp_object_create(net, types[0].code);
  if (made) *env = made;
  return kelp_ok;
}

uint32_t create_op(kelp_device*, kelp_net* net, kelp_ref ref) {
  auto* layer = ref ? object_at<kelp_layer>(net, ref) : nullptr;
  if (!layer || layer->op) return kelp_bad_argument;
  const uint32_t kind = type_of<kelp_layer_type>(net, ref)->kind;
  const kelp_tensor* deciding = tensor_at(net, kind == 0 ? layer->inputs : layer->outputs, 0);
  if (!deciding) return kelp_no_memory;
  const bool is_quantised = deciding->dtype == kelp_u8 || deciding->dtype == kelp_u16;
  const uint32_t code = kelp_find_op(kelp_vk_back_end, kind,
                                     is_quantised ? kelp_serves_quantised : kelp_serves_floats);
  layer->op = code ? kelp_object_create(net, code) : 0;
  return layer->op ? kelp_ok : kelp_no_memory;
}

constexpr kelp_device_ops device_ops = {
    .instance = instance,
    .runtime_init = nullptr,
    .runtime_deinit = [](kelp_device*) { kelp_vk_release(); },
    .const_prepare = prepare_constant,
    .const_release = release_constant,
    .create_env = create_env,
    .create_op = create_op,
    .context_setup = nullptr,
    .context_teardown = nullptr,
};

uint32_t check(kelp_net* net, kelp_object_map& objects) {
  // Without the first input and the last output nothing would be recorded.
  if (net->env && (net->inputs.count == 0 || net->outputs.count == 0)) return kelp_bad_argument;
  return !net->env || kelp_vk_check_pool(net, objects) ? kelp_ok : kelp_bad_argument;
}

}  // namespace

const kelp_back_end kelp_vk_back_end = {
    .key = kelp_device_vulkan,
    .net_ops = &QelN_GPU,
    .device_ops = &device_ops,
    .types = types,
    .allocate_image = nullptr,
    .free_image = nullptr,
    .place_workspace = nullptr,
    .check = check,
    .check_shapes = kelp_vk_check_shapes,
    .plan = kelp_vk_plan,
};
