// Operators that map each value on its own, or by constants of its channel.
#include <limits>

#include "nn/vulkan/operators.h"

namespace {

constexpr vk_size any_size = {32, 32, 32};
constexpr vk_place standard = {.local = 12};

// What the shader can compute; the first seven are the codes of math layers.
enum function : int32_t {
  clamping = 7,
  sigmoid = 8,
  hyperbolic_tangent = 9,
  hardswish = 10,
  elu = 11
};

struct mapping {
  const char* name;
  int32_t function;
  vk_words words;         // the operator's own
  int32_t extent_at = 0;  // where the result's width stands in them
  float argument = 0;
  vk_place place = standard;
  vk_size wanted = any_size;
};

uint32_t map(vk_call& call, const mapping& m) {
  const kelp_tensor &in = call.in(), &out = call.out();
  vk_words push =
      m.words + vk_words{planes(out), out.dims.d, out.dims.c, m.argument} + codes(in, out);
  while (push.size() < kelp_vk_max_push) push += 0;  // the shader's array is that long
  return call.pass({.place = m.place,
                    .name = m.name,
                    .bindings = {call.reads(in), call.writes(out)},
                    .spec = {m.function, m.extent_at, m.words.size()},
                    .push = push,
                    .global = cells(out),
                    .wanted = m.wanted});
}

constexpr float no_limit = std::numeric_limits<float>::infinity();

uint32_t sigmoid_of(vk_call& call, bool is_quantised) {
  vk_words words = ranked_plane_shape(call.in()) + ranked_plane_shape(call.out());
  if (is_quantised) words = words + codes(call.in(), call.out());
  return map(call, {.name = is_quantised ? "sigmoid_quant" : "sigmoid",
                    .function = sigmoid,
                    .words = words,
                    .extent_at = 6});
}
uint32_t tanh_of(vk_call& call, bool is_quantised) {
  vk_words words = all_extents(call.out());
  if (is_quantised) words = words + codes(call.in(), call.out());
  return map(call, {.name = is_quantised ? "tanh_quant" : "tanh",
                    .function = hyperbolic_tangent,
                    .words = words});
}

}  // namespace

uint32_t vk_relu(vk_call& call) {
  return map(call, {.name = "relu6",
                    .function = clamping,
                    .words = extents(call.out()),
                    .argument = no_limit,
                    .place = {}});
}
uint32_t vk_relu_quant(vk_call& call) {
  return map(call, {.name = "relu_quant",
                    .function = clamping,
                    .words = extents(call.out()) + codes(call.in(), call.out()),
                    .argument = no_limit,
                    .place = {},
                    .wanted = {}});
}
uint32_t vk_relu6(vk_call& call) {
  return map(call,
             {.name = "relu6", .function = clamping, .words = extents(call.out()), .argument = 6});
}

uint32_t vk_sigmoid(vk_call& call) { return sigmoid_of(call, false); }
uint32_t vk_sigmoid_quant(vk_call& call) { return sigmoid_of(call, true); }
uint32_t vk_tanh(vk_call& call) { return tanh_of(call, false); }
uint32_t vk_tanh_quant(vk_call& call) { return tanh_of(call, true); }
uint32_t vk_hardswish(vk_call& call) {
  return map(call, {.name = "hardswish", .function = hardswish, .words = extents(call.out())});
}
uint32_t vk_elu(vk_call& call) {
  const float alpha = call.params<kelp_elu_params>().alpha;
  return map(call, {.name = "elu",
                    .function = elu,
                    .words = vk_words{alpha} + extents(call.out()),
                    .extent_at = 1,
                    .argument = alpha,
                    .wanted = {}});
}
uint32_t vk_math(vk_call& call) {
  const auto& p = call.params<kelp_math_params>();
  if (p.function < 0 || p.function >= clamping) return kelp_unsupported;
  return map(call, {.name = "math",
                    .function = p.function,
                    .words = extents(call.out()) + vk_words{p.exponent},
                    .argument = p.exponent});
}
