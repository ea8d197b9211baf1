// The catalogue of layer kinds: a row for each gives its object's size, how many
// inputs and outputs it takes, its shape rule and its parameters' defaults.
#include "nn/core/catalogue.h"

#include <array>
#include <cstring>
#include <utility>

#include "nn/core/image_layouts.h"
#include "nn/core/shape_rules.h"

namespace {

constexpr uint32_t many = UINT32_MAX;

uint32_t keep(shape_rule_context&) { return kelp_ok; }
uint32_t copy5(shape_rule_context& s) { return s.set(s.in()); }
uint32_t copy4(shape_rule_context& s) { return s.set4(s.in()); }
uint32_t copy_square(shape_rule_context& s) {
  const shape in = s.in();
  return in.h == in.w ? s.set(in) : uint32_t{kelp_bad_argument};
}

// What a new layer's parameters hold. Behind them all is 0.
struct initial_params {
  const void* values;
  uint32_t size;
};
template <typename Params>
constexpr Params new_params = {};
template <typename Params>
constexpr initial_params initial = {&new_params<Params>, sizeof(Params)};

constexpr kelp_fft_params new_inverse_fft = {.axes = {0, 1, 2, 3, 4}};
constexpr initial_params inverse_fft = {&new_inverse_fft, sizeof new_inverse_fft};

struct kind_row {
  uint32_t kind;
  const char* name;
  uint32_t object_size;
  uint32_t min_inputs, max_inputs, min_outputs, max_outputs;
  shape_rule rule;
  initial_params params;
};

// clang-format off
constexpr kind_row rows[] = {
    {2, "convolution", 172, 1, 3, 1, 1, infer_convolution, initial<kelp_conv_params>},
    {3, "pooling", 120, 1, 1, 1, many, infer_pooling, initial<kelp_pooling_params>},
    {4, "relu", 76, 1, 1, 1, 1, copy5, {}},
    {5, "innerproduct", 96, 1, 1, 1, 1, infer_innerproduct, initial<kelp_innerproduct_params>},
    {6, "softmax", 592, 1, 1, 1, 1, infer_softmax, initial<kelp_softmax_params>},
    {7, "permute", 124, 1, 1, 1, 1, infer_permute, initial<kelp_permute_params>},
    {8, "flatten", 69, 1, 1, 1, 1, infer_flatten, {}},
    {9, "concat", 116, 1, many, 1, 1, infer_concat, initial<kelp_concat_params>},
    {10, "reshape", 84, 1, 1, 1, 1, infer_reshape, initial<kelp_reshape_params>},
    {11, "sigmoid", 320, 1, 1, 1, 1, copy5, initial<kelp_table_params>},
    {12, "kind12", 68, 0, many, 0, many, keep, {}},
    {13, "kind13", 64, 1, 1, 1, 1, copy5, {}},
    {14, "kind14", 68, 1, 1, 1, 1, copy4, {}},
    {15, "eltwise", 116, 2, many, 1, 1, infer_eltwise, initial<kelp_eltwise_params>},
    {16, "prelu", 72, 1, 1, 1, 1, copy5, initial<kelp_prelu_params>},
    {17, "slice", 160, 1, 1, 1, many, infer_slice, initial<kelp_slice_params>},
    {18, "shufflechannel", 76, 1, 1, 1, 1, copy4, initial<kelp_shufflechannel_params>},
    {19, "upsample", 72, 1, 1, 1, 1, infer_upsample, initial<kelp_upsample_params>},
    {20, "priorbox", 488, 2, 2, 1, 1, infer_priorbox, initial<kelp_kind20_params>},
    {21, "deconvolution", 171, 1, 2, 1, 1, infer_deconvolution, initial<kelp_deconv_params>},
    {23, "resizeBilinear", 81, 1, 2, 1, 1, infer_resize_bilinear, initial<kelp_resize_bilinear_params>},
    {24, "kind24", 68, 1, 1, 1, 1, copy4, {}},
    {25, "scale", 80, 1, 1, 1, 1, copy5, initial<kelp_scale_params>},
    {26, "pad", 104, 1, 1, 1, 1, infer_pad, initial<kelp_pad_params>},
    {27, "transpose", 112, 1, 1, 1, 1, infer_transpose, initial<kelp_transpose_params>},
    {28, "depth_to_space", 76, 1, 1, 1, 1, infer_depth_to_space, initial<kelp_depth_to_space_params>},
    {29, "space_to_depth", 76, 1, 1, 1, 1, infer_space_to_depth, initial<kelp_depth_to_space_params>},
    {30, "kind30", 80, 1, 1, 1, 1, infer_kind30, initial<kelp_kind30_params>},
    {31, "kind31", 64, 1, 1, 1, 1, copy4, {}},
    {32, "kind32", 100, 1, 1, 1, 1, infer_kind32, initial<kelp_kind32_params>},
    {33, "resize_nearest_neighbor", 88, 1, 1, 1, 1, infer_resize_nearest, initial<kelp_resize_nearest_params>},
    {34, "relu6", 76, 1, 1, 1, 1, copy5, {}},
    {35, "instancenorm", 76, 1, 1, 1, 1, copy4, initial<kelp_instancenorm_params>},
    {36, "reduction", 92, 1, 1, 1, 1, infer_reduction, initial<kelp_reduction_params>},
    {37, "normalize", 100, 1, 1, 1, 1, copy4, initial<kelp_normalize_params>},
    {38, "nv21_to_rgb", 72, 1, 2, 1, 1, infer_nv21_to_rgb, initial<kelp_picture_params>},
    {39, "kind39", 80, 1, 1, 1, 1, copy5, {}},
    {40, "kind40", 116, 1, many, 1, 1, infer_kind40, initial<kelp_kind40_params>},
    {41, "unnormalize", 100, 1, 1, 1, 1, copy4, initial<kelp_unnormalize_params>},
    {42, "rgb_to_nv21", 72, 1, 1, 1, 1, infer_picture<plane_set::packed, 2>, initial<kelp_picture_params>},
    {43, "tanh", 320, 1, 1, 1, 1, copy4, initial<kelp_table_params>},
    {44, "clamp", 64, 1, 1, 1, many, copy4, {}},
    {45, "kind45", 88, 2, 2, 1, many, infer_kind45, initial<kelp_kind45_params>},
    {46, "math", 65, 1, 1, 1, 1, copy5, initial<kelp_math_params>},
    {47, "groupnorm", 80, 1, 1, 1, 1, copy5, initial<kelp_groupnorm_params>},
    {48, "tile", 84, 1, 1, 1, 1, infer_tile, initial<kelp_tile_params>},
    {49, "kind49", 64, 1, 1, 1, 1, copy4, {}},
    {50, "kind50", 80, 2, 3, 1, 1, infer_kind50, initial<kelp_kind50_params>},
    {51, "kind51", 116, 3, 3, 1, 1, infer_kind51, initial<kelp_kind51_params>},
    {52, "hardswish", 76, 1, 1, 1, 1, copy4, initial<kelp_hardswish_params>},
    {53, "kind53", 72, 1, 1, 1, 1, copy4, {}},
    {54, "kind54", 88, 3, 3, 1, many, infer_kind54, initial<kelp_kind54_params>},
    {55, "kind55", 76, 1, 1, 1, 1, copy4, initial<kelp_kind55_params>},
    {56, "kind56", 76, 1, 1, 1, 1, infer_kind56, initial<kelp_kind56_params>},
    {57, "conv3d", 192, 1, 1, 1, 1, infer_conv3d, initial<kelp_conv3d_params>},
    {58, "kind58", 76, 1, many, 1, 1, infer_kind58, initial<kelp_kind58_params>},
    {59, "kind59", 64, 2, 2, 1, 1, copy5, {}},
    {60, "kind60", 68, 1, 1, 1, 1, copy5, {}},
    {61, "strided_slice", 144, 1, 1, 1, many, infer_strided_slice, initial<kelp_strided_slice_params>},
    {62, "kind62", 84, 1, 1, 1, 1, copy5, initial<kelp_kind62_params>},
    {63, "kind63", 76, 1, 1, 1, 1, copy5, initial<kelp_kind63_params>},
    {64, "kind64", 84, 0, many, 0, many, keep, initial<kelp_kind64_params>},
    {65, "kind65", 144, 1, 1, 1, many, infer_pooling3d, initial<kelp_kind65_params>},
    {66, "kind66", 68, 1, many, 1, many, infer_kind66, initial<kelp_packing_params>},
    {67, "kind67", 68, 1, many, 1, many, infer_kind67, initial<kelp_packing_params>},
    {68, "pad2", 104, 1, 1, 1, 1, infer_pad2, initial<kelp_pad2_params>},
    {69, "crop", 80, 1, 3, 1, 1, infer_crop, initial<kelp_crop_params>},
    {70, "kind70", 68, 1, 1, 1, 1, copy5, initial<kelp_kind70_params>},
    {71, "kind71", 68, 1, 3, 1, 1, infer_picture<plane_set::y_v_u, 3>, initial<kelp_picture_params>},
    {72, "kind72", 72, 1, 1, 1, 1, copy5, initial<kelp_kind72_params>},
    {73, "kind73", 96, 1, 3, 1, 1, infer_picture<plane_set::y_v_u, 3, kelp_kind73_params>, initial<kelp_kind73_params>},
    {74, "kind74", 92, 1, 1, 1, 1, infer_picture<plane_set::packed, 0, kelp_kind74_params>, initial<kelp_kind74_params>},
    {75, "kind75", 68, 1, 1, 1, 1, infer_picture<plane_set::packed, 2>, initial<kelp_picture_params>},
    {76, "I420_to_rgb", 68, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3>, initial<kelp_picture_params>},
    {77, "rgb_to_I420", 68, 1, 1, 1, 1, infer_picture<plane_set::packed, 2>, initial<kelp_picture_params>},
    {78, "kind78", 68, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3>, initial<kelp_picture_params>},
    {79, "kind79", 68, 1, 1, 1, 1, infer_picture<plane_set::packed, 2>, initial<kelp_picture_params>},
    {80, "kind80", 68, 1, 1, 1, 1, infer_half_width_rgb, initial<kelp_picture_params>},
    {81, "kind81", 68, 1, 1, 1, 1, infer_double_width_gray, initial<kelp_picture_params>},
    {82, "kind82", 76, 1, 1, 1, 1, infer_picture<plane_set::packed, 0, kelp_kind82_params>, initial<kelp_kind82_params>},
    {83, "kind83", 96, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3, kelp_kind73_params>, initial<kelp_kind73_params>},
    {84, "kind84", 100, 1, 1, 1, 1, infer_picture<plane_set::packed, 0, kelp_kind84_params>, initial<kelp_kind84_params>},
    {85, "kind85", 116, 1, 1, 1, 1, infer_picture<plane_set::packed, 0, kelp_kind88_params>, initial<kelp_kind88_params>},
    {86, "kind86", 68, 1, 1, 1, 1, infer_kind86, initial<kelp_batch_to_space_params>},
    {87, "kind87", 72, 1, 1, 1, 1, infer_kind87, initial<kelp_batch_to_space_params>},
    {88, "kind88", 120, 1, 3, 1, 1, infer_picture<plane_set::y_v_u, 3, kelp_kind88_params>, initial<kelp_kind88_params>},
    {89, "kind89", 96, 1, 2, 1, 1, infer_picture<plane_set::y_uv, 3, kelp_kind73_params>, initial<kelp_kind73_params>},
    {90, "kind90", 120, 1, 2, 1, 1, infer_picture<plane_set::y_uv, 3, kelp_kind88_params>, initial<kelp_kind88_params>},
    {91, "kind91", 96, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3, kelp_kind73_params>, initial<kelp_kind73_params>},
    {92, "kind92", 120, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3, kelp_kind88_params>, initial<kelp_kind88_params>},
    {93, "kind93", 96, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, kelp_kind73_params>, initial<kelp_kind73_params>},
    {94, "kind94", 120, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, kelp_kind88_params>, initial<kelp_kind88_params>},
    {95, "kind95", 68, 1, 1, 1, 1, infer_picture<plane_set::packed, 1>, {}},
    {96, "kind96", 64, 1, 1, 1, 1, infer_picture<plane_set::packed, 1>, {}},
    {97, "kind97", 64, 1, 1, 1, 1, infer_half_width_gray, {}},
    {98, "kind98", 120, 1, 1, 1, 1, infer_picture<plane_set::packed, 1, kelp_kind88_params>, initial<kelp_kind88_params>},
    {99, "kind99", 116, 1, 1, 1, 1, infer_picture<plane_set::packed, 1, kelp_kind88_params>, initial<kelp_kind88_params>},
    {100, "kind100", 116, 1, 1, 1, 1, infer_picture<plane_set::packed, 1, kelp_kind88_params>, initial<kelp_kind88_params>},
    {101, "kind101", 120, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3, kelp_kind88_params>, initial<kelp_kind88_params>},
    {102, "matmul", 64, 1, 2, 1, 1, infer_matmul, initial<kelp_matmul_params>},
    {103, "kind103", 76, 2, 2, 1, 1, infer_kind103, initial<kelp_kind103_params>},
    {104, "argmax", 68, 1, 1, 1, 1, infer_arg_extremum, initial<kelp_argmax_params>},
    {105, "instancenorm_mad", 80, 3, 3, 1, 1, copy5, initial<kelp_instancenorm_mad_params>},
    {106, "kind106", 64, 1, 1, 1, 1, copy5, {}},
    {107, "gridsample", 76, 1, 2, 1, 1, infer_gridsample, initial<kelp_gridsample_params>},
    {108, "argmin", 68, 1, 1, 1, 1, infer_arg_extremum, initial<kelp_argmax_params>},
    {109, "elu", 68, 1, 1, 1, 1, copy5, initial<kelp_elu_params>},
    {110, "kind110", 64, 2, 2, 1, 1, copy5, {}},
    {111, "kind111", 72, 2, 2, 1, 1, infer_kind111, initial<kelp_kind111_params>},
    {112, "kind112", 72, 1, 1, 2, 2, infer_kind112, initial<kelp_kind112_params>},
    {113, "kind113", 92, 2, 2, 1, 1, infer_kind113, initial<kelp_kind113_params>},
    {114, "kind114", 68, 1, 1, 2, 2, infer_kind114, initial<kelp_kind114_params>},
    {115, "layernorm", 84, 1, 1, 1, 1, copy5, initial<kelp_layernorm_params>},
    {116, "kind116", 72, 1, 1, 1, 1, copy5, initial<kelp_kind116_params>},
    {117, "kind117", 64, 1, 2, 1, 1, infer_nv21_to_rgb, {}},
    {118, "kind118", 80, 1, 2, 1, 1, infer_limited_rgb, initial<kelp_crop_params>},
    {119, "kind119", 92, 1, 2, 1, 1, infer_picture<plane_set::y_uv, 3, kelp_kind74_params>, initial<kelp_kind74_params>},
    {120, "kind120", 64, 1, 1, 1, 1, infer_half_width_rgb, {}},
    {121, "kind121", 92, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, kelp_kind74_params>, initial<kelp_kind74_params>},
    {122, "kind122", 64, 1, 1, 1, 1, infer_half_width_gray, {}},
    {123, "kind123", 116, 1, 1, 1, 1, infer_picture<plane_set::packed, 1, kelp_kind88_params>, initial<kelp_kind88_params>},
    {124, "kind124", 68, 1, 1, 1, 1, infer_half_width_rgb, {}},
    {125, "kind125", 96, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, kelp_kind73_params>, initial<kelp_kind73_params>},
    {126, "kind126", 120, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, kelp_kind88_params>, initial<kelp_kind88_params>},
    {127, "kind127", 68, 1, 1, 1, 1, copy5, {}},
    {128, "kind128", 68, 1, many, 1, 1, copy5, {}},
    {129, "unfold", 104, 1, 1, 1, 1, infer_unfold, initial<kelp_unfold_params>},
    {130, "kind130", 64, 1, 1, 1, many, copy_square, {}},
    {131, "kind131", 100, 1, 1, 1, 1, infer_kind131, initial<kelp_kind131_params>},
    {132, "kind132", 68, 1, 1, 1, 1, copy4, {}},
    {133, "kind133", 116, 1, 1, 1, 1, infer_kind133, initial<kelp_kind133_params>},
    {134, "fft", 144, 0, many, 0, many, infer_fft, initial<kelp_fft_params>},
    {135, "ifft", 144, 0, many, 0, many, infer_ifft, inverse_fft},
    {136, "where", 136, 0, many, 1, 1, infer_where, initial<kelp_where_params>},
    {137, "kind137", 104, 0, many, 1, 1, infer_kind137, initial<kelp_kind137_params>},
};
// clang-format on

template <size_t row>
void construct(kelp_net* net, void* object) {
  kelp_layer_init(net, object);
  constexpr const initial_params& params = rows[row].params;
  static_assert(sizeof(kelp_layer) + params.size <= (rows[row].object_size + 7) / 8 * 8);
  if constexpr (params.size != 0)
    std::memcpy(static_cast<kelp_layer*>(object) + 1, params.values, params.size);
}

template <size_t row>
uint32_t infer(kelp_net* net, kelp_ref layer) {
  constexpr const kind_row& r = rows[row];
  if (!layer) return kelp_ok;
  shape_rule_context s(net, layer);
  if (s.input_count() < r.min_inputs || s.input_count() > r.max_inputs ||
      s.output_count() < r.min_outputs || s.output_count() > r.max_outputs) {
    return kelp_bad_argument;
  }
  return r.rule(s);
}

template <size_t... row>
constexpr auto make_types(std::index_sequence<row...>) {
  std::array<kelp_layer_type, kelp_kind_count> types = {};
  types[kind_output] = {sizeof(kelp_output_layer), kind_output, kelp_output_layer_init,
                        kelp_output_layer_infer_shape};
  types[kind_input] = {sizeof(kelp_input_layer), kind_input, kelp_input_layer_init,
                       kelp_input_layer_infer_shape};
  ((types[rows[row].kind] = {rows[row].object_size, rows[row].kind, construct<row>, infer<row>}),
   ...);
  for (const int kind : {4, 8, 10, 14, 16, 24, 25, 30, 34, 109}) types[kind].maps_elements = true;
  return types;
}

}  // namespace

constexpr std::array<kelp_layer_type, kelp_kind_count> kelp_layer_types =
    make_types(std::make_index_sequence<std::size(rows)>());

bool kelp_keeps_planes(kelp_net* net, kelp_ref ref) {
  const auto* layer = object_at<kelp_layer>(net, ref);
  const kelp_tensor *in = tensor_at(net, layer->inputs, 0),
                    *out = tensor_at(net, layer->outputs, 0);
  if (!in || !out) return true;
  const kelp_dims &from = in->dims, &to = out->dims;
  switch (type_of<kelp_layer_type>(net, ref)->kind) {
    case kind_reshape:
    case 27:  // transpose
      return element_count(from) == element_count(to);
    case 48:  // tile
      return from.d > 0 && to.d % from.d == 0;
    case 7:  // permute
    case 8:  // flatten
    case 14:
    case 18:  // shufflechannel
    case kind_upsample:
    case 24:
    case 28:  // depth_to_space
    case 29:  // space_to_depth
    case 31:
    case 32:
    case 33:  // resize_nearest_neighbor
    case kind_instancenorm:
    case 37:  // normalize
    case 40:
    case 41:  // unnormalize
    case 43:  // tanh
    case 44:  // clamp
    case 45:
    case 49:
    case 52:  // hardswish
    case 53:
    case 55:
    case 68:  // pad2
    case 69:  // crop
    case 86:
    case 87:
    case 132:
      return from.d == to.d;
    default:
      return true;
  }
}

const char* kelp_kind_name(uint32_t kind) {
  if (kind == kind_output) return "output";
  if (kind == kind_input) return "input";
  for (const kind_row& row : rows) {
    if (row.kind == kind) return row.name;
  }
  return "no such kind";
}
