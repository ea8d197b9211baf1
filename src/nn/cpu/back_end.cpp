// The CPU's row of the device table.
#include <algorithm>
#include <bit>

#include "nn/core/device.h"
#include "nn/cpu/capacity.h"
#include "nn/cpu/conv/layer.h"
#include "nn/cpu/environment.h"
#include "nn/cpu/operators.h"

namespace {

constexpr uint32_t floats = kelp_serves_floats, quantised = kelp_serves_quantised,
                   both = kelp_serves_both, volumes = kelp_serves_volumes, all = both | volumes;

// clang-format off
constexpr kelp_type_row types[] = {
    {0x6a, &kelp_cpu_env_type},
    {0x6b, &cpu_input, 1, all},
    {0x6c, &cpu_output, 0, all},
    {0x6d, &cpu_convolution, 2, both},
    {0x6e, &cpu_pooling, 3, both},
    {0x6f, &cpu_relu, 4, both},
    {0x70, &cpu_concat, 9, both},
    {0x71, &cpu_kind14, 14, both},
    {0x83, &cpu_eltwise, 15, both},
    {0x84, &cpu_deconvolution, 21, both},
    {0x85, &cpu_innerproduct, 5, both},
    {0x86, &cpu_softmax, 6, both},
    {0xfc, &cpu_flatten, 8, both},
    {0xfd, &cpu_permute, 7, both},
    {0xfe, &cpu_reshape, 10, both},
    {0xff, &cpu_slice, 17, both},
    {0x100, &cpu_upsample, 19, both},
    {0x101, &cpu_prelu, 16, both},
    {0x102, &cpu_sigmoid, 11, both},
    {0x103, &cpu_shufflechannel, 18, both},
    {0x104, &cpu_resizeBilinear, 23, both},
    {0x105, &cpu_relu6, 34, floats},
    {0x112, &cpu_reduction, 36, both},
    {0x17a, &cpu_kind20, 20, floats},
    {0x17b, &cpu_kind51, 51, floats},
    {0x198, &cpu_scale, 25, both},
    {0x199, &cpu_normalize, 37, floats},
    {0x19a, &cpu_resize_nearest_neighbor, 33, both},
    {0x1be, &cpu_kind55, 55, floats},
    {0x1c1, &cpu_transpose, 27, both},
    {0x1cb, &cpu_depth_to_space, 28, floats},
    {0x1dd, &cpu_instancenorm, 35, both},
    {0x267, &cpu_kind40, 40, both},
    {0x268, &cpu_tanh, 43, both},
    {0x26c, &cpu_kind60, 60, both},
    {0x26d, &cpu_hardswish, 52, both},
    {0x26e, &cpu_clamp, 44, floats},
    {0x26f, &cpu_kind59, 59, floats},
    {0x270, &cpu_kind50, 50, both},
    {0x275, &cpu_kind63, 63, floats},
    {0x284, &cpu_crop, 69, both},
    {0x285, &cpu_nv21_to_rgb, 38, both},
    {0x288, &cpu_kind71, 71, both},
    {0x28d, &cpu_kind73, 73, both},
    {0x2a9, &cpu_kind74, 74, both},
    {0x2aa, &cpu_kind75, 75, both},
    {0x2ab, &cpu_rgb_to_I420, 77, both},
    {0x2ac, &cpu_kind79, 79, both},
    {0x2ad, &cpu_I420_to_rgb, 76, both},
    {0x2ae, &cpu_kind78, 78, both},
    {0x2af, &cpu_rgb_to_nv21, 42, both},
    {0x2b0, &cpu_kind81, 81, both},
    {0x2b1, &cpu_kind80, 80, both},
    {0x2b5, &cpu_kind83, 83, both},
    {0x2bc, &cpu_kind85, 85, both},
    {0x2be, &cpu_kind66, 66, both},
    {0x2bf, &cpu_kind67, 67, both},
    {0x2c0, &cpu_kind64, 64, both},
    {0x2df, &cpu_kind89, 89, both},
    {0x2e0, &cpu_kind90, 90, both},
    {0x2e1, &cpu_kind88, 88, both},
    {0x2e2, &cpu_kind91, 91, both},
    {0x2e3, &cpu_kind92, 92, both},
    {0x2e4, &cpu_kind93, 93, both},
    {0x2e5, &cpu_kind94, 94, both},
    {0x2e6, &cpu_kind101, 101, both},
    {0x2e7, &cpu_kind98, 98, both},
    {0x2e8, &cpu_kind99, 99, both},
    {0x2e9, &cpu_kind100, 100, both},
    {0x338, &cpu_matmul, 102, floats},
    {0x33c, &cpu_dequantize, 13, floats},
    {0x33e, &cpu_kind45, 45, floats},
    {0x34a, &cpu_tile, 48, floats},
    {0x363, &cpu_conv3d, 57, volumes},
    {0x364, &cpu_kind65, 65, volumes},
    {0x365, &cpu_reshape_5d, 10, volumes},
    {0x366, &cpu_eltwise_5d, 15, volumes},
    {0x367, &cpu_transpose_5d, 27, volumes},
    {0x36f, &cpu_convolution_fast, 2},  // chosen where it can run
    {0x3d0, &cpu_kind116, 116, floats},
    {0x3df, &cpu_kind121, 121, both},
    {0x3e0, &cpu_kind119, 119, both},
    {0x3e7, &cpu_argmax, 104, both},
    {0x408, &cpu_tile_quant, 48, quantised},
    {0x40a, &cpu_strided_slice, 61, both},
    {0x412, &cpu_space_to_depth, 29, floats},
    {0x41c, &cpu_kind111, 111, floats},
    {0x41d, &cpu_kind70, 70, floats},
    {0x433, &cpu_elu, 109, floats},
    {0x442, &cpu_pad, 26, floats},
    {0x447, &cpu_math, 46, floats},
    {0x460, &cpu_kind130, 130, floats},
    {0x461, &cpu_kind130_quant, 130, quantised},
    {0x465, &cpu_layernorm, 115, floats},
};
// clang-format on

constexpr uint32_t max_alignment = 64;  // in elements

bool are_alignments(const uint32_t align[4], uint32_t pack) {
  const auto valid = [](uint32_t a) { return std::has_single_bit(a) && a <= max_alignment; };
  return std::all_of(align, align + 4, valid) && valid(pack);
}

bool check_alignments(kelp_net* net) {
  for (uint32_t i = 0; i < net->tensors.count; ++i) {
    const auto* tensor = object_at<kelp_tensor>(net, element(net, net->tensors, i));
    if (!are_alignments(tensor->align, tensor->pack)) return false;
  }
  for (const kelp_side side : {kelp_side::input, kelp_side::output}) {
    for (uint32_t i = 0; const kelp_binding* user = kelp_find_binding(net, side, i); ++i) {
      if (!are_alignments(user->align, user->pack)) return false;
    }
  }
  return true;
}

// Tensors and scratch memory that only a convolution operator names.
bool check_convolutions(kelp_net* net, const kelp_object_map& objects) {
  for (uint32_t i = 0; i < net->layers.count; ++i) {
    const kelp_ref ref = object_at<kelp_layer>(net, element(net, net->layers, i))->op;
    if (type_of<kelp_op_type>(net, ref) != &cpu_convolution) continue;
    const auto* op = object_at<convolution_op>(net, ref);
    if (op->scratch_offset && !kelp_cpu_span_fits(net, op->scratch_offset, op->scratch_bytes)) {
      return false;
    }
    for (const kelp_ref tensor : {op->multiplier_tensor, op->shift_tensor}) {
      if (tensor && !objects.is_tensor(tensor)) return false;
    }
  }
  return true;
}

uint32_t check(kelp_net* net, kelp_object_map& objects) {
  if (!check_alignments(net)) return kelp_bad_argument;
  if (net->scratch_tensor && !objects.is_tensor(net->scratch_tensor)) return kelp_bad_argument;
  if (!net->env) return kelp_ok;
  const auto* env = object_at<kelp_cpu_env>(net, net->env);
  if (env->plan_pool || env->plan_list || !objects.add_list(env->tensor_offsets) ||
      !check_convolutions(net, objects)) {
    return kelp_bad_argument;
  }
  // The plan was made for the stored shapes: what they need is what a buffer holds.
  if (const uint32_t status = kelp_run_shape_rules(net)) return status;
  return kelp_note_capacities(net);
}

uint32_t place_workspace(kelp_net* net, void* workspace, uint32_t) {
  const auto start = reinterpret_cast<uint64_t>(workspace);
  net->work_base = ((start + 15) & ~uint64_t{15}) - 8;
  return kelp_ok;
}

}  // namespace

const kelp_back_end kelp_cpu_back_end = {
    .key = kelp_device_cpu,
    .net_ops = &QelN_CPU,
    .device_ops = &kelp_cpu_device_ops,
    .types = types,
    .place_workspace = place_workspace,
    .check = check,
    .check_shapes = kelp_check_capacities,
    .plan = kelp_cpu_plan,
};
