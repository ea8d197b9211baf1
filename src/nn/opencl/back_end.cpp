// The row of the device table for GPUs that run OpenCL.
#include <algorithm>
#include <bit>
#include <cstring>

#include "nn/core/device.h"
#include "nn/opencl/environment.h"
#include "nn/opencl/ops/operators.h"

namespace {

uint32_t do_nothing(kelp_net*, kelp_ref, kelp_ref) { return kelp_ok; }
constexpr kelp_op_type ocl_noop = {.object_size = 4, .run = do_nothing};

// clang-format off
constexpr kelp_type_row types[] = {
    {0x7b, &ocl_conv, 2},
    {0x7c, &ocl_input, 1},
    {0x7d, &ocl_output, 0},
    {0x7e, &ocl_pooling, 3},
    {0x7f, &ocl_inner_product, 5},
    {0x80, &ocl_relu, 4},
    {0x81, &ocl_softmax, 6},
    {0x82, &kelp_ocl_env_type},
    {0xc2, &ocl_concat, 9},
    {0x109, &ocl_eltwise, 15},
    {0x113, &ocl_noop, 12},
    {0x113, &ocl_noop, 64},
    {0x114, &ocl_deconv, 21},
    {0x115, &ocl_depth_to_space, 28},
    {0x116, &ocl_noop, 12},
    {0x116, &ocl_noop, 64},
    {0x117, &ocl_reshape_chw, 8},
    {0x117, &ocl_reshape_chw, 10},
    {0x118, &ocl_instance_norm, 35},
    {0x119, &ocl_permute, 7},
    {0x11a, &ocl_relu, 16},
    {0x11b, &ocl_priorbox, 20},
    {0x11c, &ocl_relu, 34},
    {0x11d, &ocl_reshape_hwc, 10},
    {0x11e, &ocl_resize_bilinear, 23},
    {0x11f, &ocl_scale, 25},
    {0x120, &ocl_shuffle_channel, 18},
    {0x121, &ocl_sigmoid, 11},
    {0x122, &ocl_slice, 17},
    {0x123, &ocl_space_to_depth, 29},
    {0x124, &ocl_transpose, 27},
    {0x125, &ocl_upsample, 19},
    {0x128, &ocl_tanh, 43},
    {0x12d, &ocl_clamp, 44},
    {0x12e, &ocl_noop, 12},
    {0x12e, &ocl_noop, 64},
    {0x12f, &ocl_resize_nearest, 33},
    {0x136, &ocl_tile, 48},
    {0x137, &ocl_group_norm, 47},
    {0x138, &ocl_conv_winograd, 2},
    {0x13b, &ocl_softplus, 49},
    {0x13c, &ocl_reduction, 36},
    {0x186, &ocl_gman, 53},
    {0x189, &ocl_bilateral_slice_apply, 54},
    {0x19d, &ocl_max_select_norm, 55},
    {0x1bf, &ocl_upsample3d, 56},
    {0x1c0, &ocl_conv3d, 57},
    {0x1c2, &ocl_constexpand, 58},
    {0x1c5, &ocl_conv3d_winograd, 57},
    {0x1ce, &ocl_equal_select, 59},
    {0x1d5, &ocl_hardswish, 52},
    {0x261, &ocl_nv21_to_rgb, 38},
    {0x262, &ocl_rgb_to_nv21, 42},
    {0x269, &ocl_max_select, 60},
    {0x280, &ocl_conv_nchw_to_oihw, 2},
    {0x283, &ocl_shuffle_channel_concat, 40},
    {0x2a6, &ocl_lstm, 30},
    {0x2ba, &ocl_batch_to_space, 86},
    {0x2bb, &ocl_space_to_batch, 87},
    {0x2bd, &ocl_normalising_scale, 24},
    {0x2dc, &ocl_padding3d, 26},
    {0x2dd, &ocl_padding, 68},
    {0x2de, &ocl_matmul, 102},
    {0x31a, &ocl_math_function, 46},
    {0x31b, &ocl_strided_slice, 61},
    {0x337, &ocl_normalising_scale, 24},
    {0x33d, &ocl_pooling3d, 65},
    {0x340, &ocl_normalizenn, 63},
    {0x343, &ocl_argmax, 104},
    {0x348, &ocl_instance_norm_mad, 105},
    {0x368, &ocl_grid_sample, 107},
    {0x369, &ocl_argmin, 108},
    {0x36c, &ocl_elu, 109},
    {0x377, &ocl_topk, 112},
    {0x378, &ocl_gather, 111},
    {0x379, &ocl_crop, 69},
    {0x38c, &ocl_layer_norm, 115},
    {0x3b9, &ocl_cost_volume, 113},
    {0x40e, &ocl_compare, 128},
    {0x410, &ocl_hardsigmoid, 116},
    {0x42f, &ocl_inverse, 130},
    {0x43a, &ocl_gelu, 132},
    {0x44e, &ocl_fft, 134},
    {0x44f, &ocl_ifft, 135},
    {0x452, &ocl_where, 136},
    {0x456, &ocl_unfold, 129},
    {0x459, &ocl_scatter_elements, 137},
    {0x469, &ocl_rotate, 32},
};
// clang-format on

bool are_alignments(const uint32_t (&align)[4]) {
  return std::all_of(align, align + 4, [](uint32_t a) { return std::has_single_bit(a); });
}

// Buffers and their numbers; every activation names one of them, or none.
bool check_environment(const kelp_net* net, kelp_object_map& objects) {
  const auto& env = *object_at<kelp_ocl_env>(net, net->env);
  if (!objects.add_array(env.numbers) || !objects.add_array(env.buffers)) return false;
  for (uint32_t i = 0; i < env.buffers.count; ++i) {
    const kelp_ref ref = element(net, env.buffers, i);
    if (!objects.add(ref, sizeof(kelp_ocl_env_buffer)) ||
        object_at<kelp_ocl_env_buffer>(net, ref)->tensor.ptr) {
      return false;
    }
  }
  for (uint32_t i = 0; i < env.numbers.count; ++i) {
    const kelp_ref ref = element(net, env.numbers, i);
    if (!objects.add(ref, sizeof(kelp_ocl_env_number)) ||
        object_at<kelp_ocl_env_number>(net, ref)->buffer >= env.buffers.count) {
      return false;
    }
  }
  for (uint32_t i = 0; i < net->tensors.count; ++i) {
    const auto* tensor = object_at<kelp_tensor>(net, element(net, net->tensors, i));
    if (tensor->data > env.numbers.count) return false;
  }
  return true;
}

bool check_layer(kelp_net* net, const kelp_layer& layer) {
  for (uint32_t i = 0; i < layer.consts.count; ++i) {
    const kelp_tensor& constant = *tensor_at(net, layer.consts, i);
    // Packed ones have their pitches there.
    const bool packed = ocl_form_of(constant.layout) == ocl_form::packed;
    if (!packed && !are_alignments(constant.align)) return false;
  }
  return true;
}

uint32_t check(kelp_net* net, kelp_object_map& objects) {
  for (const kelp_u32_array* list : layer_lists(net)) {
    for (uint32_t i = 0; i < list->count; ++i) {
      if (!check_layer(net, *object_at<kelp_layer>(net, element(net, *list, i)))) {
        return kelp_bad_argument;
      }
    }
  }
  for (const kelp_side side : {kelp_side::input, kelp_side::output}) {
    for (uint32_t i = 0; const kelp_binding* user = kelp_find_binding(net, side, i); ++i) {
      if (!are_alignments(user->align)) return kelp_bad_argument;
    }
  }
  return !net->env || check_environment(net, objects) ? kelp_ok : kelp_bad_argument;
}

// Its first bytes hold what all constants share, which begins as nothing.
uint32_t place_workspace(kelp_net* net, void* workspace, uint32_t bytes) {
  if (net->work_size > bytes) return kelp_mismatch;
  if (!workspace && net->work_size) return kelp_bad_argument;
  if (workspace) std::memset(workspace, 0, bytes);
  net->work_base = reinterpret_cast<uint64_t>(workspace) - 8;
  return kelp_ok;
}

}  // namespace

extern const kelp_back_end kelp_ocl_back_end;
const kelp_back_end kelp_ocl_back_end = {
    .key = kelp_device_opencl,
    .net_ops = &QelN_GPU,
    .device_ops = &kelp_ocl_device_ops,
    .types = types,
    .place_workspace = place_workspace,
    .check = check,
    .trusts_depth = true,
    .plan = kelp_ocl_plan,
};
