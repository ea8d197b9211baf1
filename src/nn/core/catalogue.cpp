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

constexpr int32_t bits(float value) { return std::bit_cast<int32_t>(value); }

uint32_t keep(shape_rule_context&) { return kelp_ok; }
uint32_t copy5(shape_rule_context& s) { return s.set(s.in()); }
uint32_t copy4(shape_rule_context& s) { return s.set4(s.in()); }
uint32_t copy_square(shape_rule_context& s) {
  const shape in = s.in();
  return in.h == in.w ? s.set(in) : uint32_t{kelp_bad_argument};
}

// Parameter words from first to last that start with another value than 0.
struct preset {
  uint8_t first, last;
  int32_t value;
};

struct kind_row {
  uint32_t kind;
  const char* name;
  uint32_t object_size;
  uint32_t min_inputs, max_inputs, min_outputs, max_outputs;
  shape_rule rule;
  preset presets[8];
};

// clang-format off
constexpr kind_row rows[] = {
    {2, "convolution", 172, 1, 3, 1, 1, infer_convolution, {{12, 19, 1}, {25, 25, 1}}},
    {3, "pooling", 120, 1, 1, 1, many, infer_pooling, {{12, 15, 1}}},
    {4, "relu", 76, 1, 1, 1, 1, copy5, {}},
    {5, "innerproduct", 96, 1, 1, 1, 1, infer_innerproduct, {{10, 10, 1}, {12, 15, 1}}},
    {6, "softmax", 592, 1, 1, 1, 1, infer_softmax, {{8, 10, 1}}},
    {7, "permute", 124, 1, 1, 1, 1, infer_permute, {{9, 9, 2}, {10, 10, 3}, {11, 11, 1}, {21, 21, 4}, {22, 22, 1}}},
    {8, "flatten", 69, 1, 1, 1, 1, infer_flatten, {}},
    {9, "concat", 116, 1, many, 1, 1, infer_concat, {{8, 8, 1}, {19, 19, 22}}},
    {10, "reshape", 84, 1, 1, 1, 1, infer_reshape, {{8, 11, 1}, {13, 13, 1}}},
    {11, "sigmoid", 320, 1, 1, 1, 1, copy5, {}},
    {12, "kind12", 68, 0, many, 0, many, keep, {}},
    {13, "kind13", 64, 1, 1, 1, 1, copy5, {}},
    {14, "kind14", 68, 1, 1, 1, 1, copy4, {}},
    {15, "eltwise", 116, 2, many, 1, 1, infer_eltwise, {{8, 8, 1}, {19, 19, 22}}},
    {16, "prelu", 72, 1, 1, 1, 1, copy5, {}},
    {17, "slice", 160, 1, 1, 1, many, infer_slice, {}},
    {18, "shufflechannel", 76, 1, 1, 1, 1, copy4, {{8, 8, 1}}},
    {19, "upsample", 72, 1, 1, 1, 1, infer_upsample, {{8, 8, bits(1.0f)}, {9, 9, 2}}},
    {20, "priorbox", 488, 2, 2, 1, 1, infer_priorbox, {{110, 110, bits(0.5f)}, {112, 112, 1}}},
    {21, "deconvolution", 171, 1, 2, 1, 1, infer_deconvolution, {{12, 19, 1}}},
    {23, "resizeBilinear", 81, 1, 2, 1, 1, infer_resize_bilinear, {{15, 15, 0x100}}},
    {24, "kind24", 68, 1, 1, 1, 1, copy4, {}},
    {25, "scale", 80, 1, 1, 1, 1, copy5, {}},
    {26, "pad", 104, 1, 1, 1, 1, infer_pad, {}},
    {27, "transpose", 112, 1, 1, 1, 1, infer_transpose, {}},
    {28, "depth_to_space", 76, 1, 1, 1, 1, infer_depth_to_space, {{9, 9, 1}}},
    {29, "space_to_depth", 76, 1, 1, 1, 1, infer_space_to_depth, {{9, 9, 1}}},
    {30, "kind30", 80, 1, 1, 1, 1, infer_kind30, {{8, 11, 1}}},
    {31, "kind31", 64, 1, 1, 1, 1, copy4, {}},
    {32, "kind32", 100, 1, 1, 1, 1, infer_kind32, {{8, 8, 2}, {13, 16, 1}}},
    {33, "resize_nearest_neighbor", 88, 1, 1, 1, 1, infer_resize_nearest, {}},
    {34, "relu6", 76, 1, 1, 1, 1, copy5, {}},
    {35, "instancenorm", 76, 1, 1, 1, 1, copy4, {}},
    {36, "reduction", 92, 1, 1, 1, 1, infer_reduction, {}},
    {37, "normalize", 100, 1, 1, 1, 1, copy4, {}},
    {38, "nv21_to_rgb", 72, 1, 2, 1, 1, infer_nv21_to_rgb, {}},
    {39, "kind39", 80, 1, 1, 1, 1, copy5, {}},
    {40, "kind40", 116, 1, many, 1, 1, infer_kind40, {{8, 8, 1}, {19, 19, 22}}},
    {41, "unnormalize", 100, 1, 1, 1, 1, copy4, {{16, 16, 1}}},
    {42, "rgb_to_nv21", 72, 1, 1, 1, 1, infer_picture<plane_set::packed, 2>, {}},
    {43, "tanh", 320, 1, 1, 1, 1, copy4, {}},
    {44, "clamp", 64, 1, 1, 1, many, copy4, {}},
    {45, "kind45", 88, 2, 2, 1, many, infer_kind45, {}},
    {46, "math", 65, 1, 1, 1, 1, copy5, {{8, 8, 2}}},
    {47, "groupnorm", 80, 1, 1, 1, 1, copy5, {{9, 9, 1}}},
    {48, "tile", 84, 1, 1, 1, 1, infer_tile, {}},
    {49, "kind49", 64, 1, 1, 1, 1, copy4, {}},
    {50, "kind50", 80, 2, 3, 1, 1, infer_kind50, {{10, 10, 22}}},
    {51, "kind51", 116, 3, 3, 1, 1, infer_kind51, {{9, 9, 1}, {12, 12, bits(0.3f)}, {13, 13, 1}, {14, 14, bits(1.0f)}, {15, 15, 1}, {17, 17, -1}}},
    {52, "hardswish", 76, 1, 1, 1, 1, copy4, {}},
    {53, "kind53", 72, 1, 1, 1, 1, copy4, {}},
    {54, "kind54", 88, 3, 3, 1, many, infer_kind54, {}},
    {55, "kind55", 76, 1, 1, 1, 1, copy4, {}},
    {56, "kind56", 76, 1, 1, 1, 1, infer_kind56, {{8, 10, 1}}},
    {57, "conv3d", 192, 1, 1, 1, 1, infer_conv3d, {{12, 13, 1}, {15, 16, 1}, {18, 19, 1}, {21, 22, 1}, {30, 30, 1}}},
    {58, "kind58", 76, 1, many, 1, 1, infer_kind58, {{9, 9, 1}}},
    {59, "kind59", 64, 2, 2, 1, 1, copy5, {}},
    {60, "kind60", 68, 1, 1, 1, 1, copy5, {}},
    {61, "strided_slice", 144, 1, 1, 1, many, infer_strided_slice, {{8, 12, -1}, {23, 27, 1}}},
    {62, "kind62", 84, 1, 1, 1, 1, copy5, {{8, 8, 5}}},
    {63, "kind63", 76, 1, 1, 1, 1, copy5, {{8, 8, bits(2.0f)}, {9, 9, 1}, {10, 10, bits(1e-12f)}}},
    {64, "kind64", 84, 0, many, 0, many, keep, {}},
    {65, "kind65", 144, 1, 1, 1, many, infer_pooling3d, {}},
    {66, "kind66", 68, 1, many, 1, many, infer_kind66, {{8, 8, 1}}},
    {67, "kind67", 68, 1, many, 1, many, infer_kind67, {{8, 8, 1}}},
    {68, "pad2", 104, 1, 1, 1, 1, infer_pad2, {}},
    {69, "crop", 80, 1, 3, 1, 1, infer_crop, {}},
    {70, "kind70", 68, 1, 1, 1, 1, copy5, {}},
    {71, "kind71", 68, 1, 3, 1, 1, infer_picture<plane_set::y_v_u, 3>, {}},
    {72, "kind72", 72, 1, 1, 1, 1, copy5, {{8, 8, bits(1.0f)}}},
    {73, "kind73", 96, 1, 3, 1, 1, infer_picture<plane_set::y_v_u, 3, 15, 14>, {}},
    {74, "kind74", 92, 1, 1, 1, 1, infer_picture<plane_set::packed, 0, 14, 13>, {}},
    {75, "kind75", 68, 1, 1, 1, 1, infer_picture<plane_set::packed, 2>, {}},
    {76, "I420_to_rgb", 68, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3>, {}},
    {77, "rgb_to_I420", 68, 1, 1, 1, 1, infer_picture<plane_set::packed, 2>, {}},
    {78, "kind78", 68, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3>, {}},
    {79, "kind79", 68, 1, 1, 1, 1, infer_picture<plane_set::packed, 2>, {}},
    {80, "kind80", 68, 1, 1, 1, 1, infer_half_width_rgb, {}},
    {81, "kind81", 68, 1, 1, 1, 1, infer_double_width_gray, {}},
    {82, "kind82", 76, 1, 1, 1, 1, infer_picture<plane_set::packed, 0, 0, 9>, {}},
    {83, "kind83", 96, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3, 15, 14>, {}},
    {84, "kind84", 100, 1, 1, 1, 1, infer_picture<plane_set::packed, 0, 15, 16>, {}},
    {85, "kind85", 116, 1, 1, 1, 1, infer_picture<plane_set::packed, 0, 19, 20>, {}},
    {86, "kind86", 68, 1, 1, 1, 1, infer_kind86, {{8, 8, 1}}},
    {87, "kind87", 72, 1, 1, 1, 1, infer_kind87, {{8, 8, 1}}},
    {88, "kind88", 120, 1, 3, 1, 1, infer_picture<plane_set::y_v_u, 3, 19, 20>, {}},
    {89, "kind89", 96, 1, 2, 1, 1, infer_picture<plane_set::y_uv, 3, 15, 14>, {}},
    {90, "kind90", 120, 1, 2, 1, 1, infer_picture<plane_set::y_uv, 3, 19, 20>, {}},
    {91, "kind91", 96, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3, 15, 14>, {}},
    {92, "kind92", 120, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3, 19, 20>, {}},
    {93, "kind93", 96, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, 15, 14>, {}},
    {94, "kind94", 120, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, 19, 20>, {}},
    {95, "kind95", 68, 1, 1, 1, 1, infer_picture<plane_set::packed, 1>, {}},
    {96, "kind96", 64, 1, 1, 1, 1, infer_picture<plane_set::packed, 1>, {}},
    {97, "kind97", 64, 1, 1, 1, 1, infer_half_width_gray, {}},
    {98, "kind98", 120, 1, 1, 1, 1, infer_picture<plane_set::packed, 1, 19, 20>, {}},
    {99, "kind99", 116, 1, 1, 1, 1, infer_picture<plane_set::packed, 1, 19, 20>, {}},
    {100, "kind100", 116, 1, 1, 1, 1, infer_picture<plane_set::packed, 1, 19, 20>, {}},
    {101, "kind101", 120, 1, 3, 1, 1, infer_picture<plane_set::y_u_v, 3, 19, 20>, {}},
    {102, "matmul", 64, 1, 2, 1, 1, infer_matmul, {{12, 12, 22}}},
    {103, "kind103", 76, 2, 2, 1, 1, infer_kind103, {}},
    {104, "argmax", 68, 1, 1, 1, 1, infer_arg_extremum, {}},
    {105, "instancenorm_mad", 80, 3, 3, 1, 1, copy5, {}},
    {106, "kind106", 64, 1, 1, 1, 1, copy5, {}},
    {107, "gridsample", 76, 1, 2, 1, 1, infer_gridsample, {}},
    {108, "argmin", 68, 1, 1, 1, 1, infer_arg_extremum, {}},
    {109, "elu", 68, 1, 1, 1, 1, copy5, {}},
    {110, "kind110", 64, 2, 2, 1, 1, copy5, {}},
    {111, "kind111", 72, 2, 2, 1, 1, infer_kind111, {}},
    {112, "kind112", 72, 1, 1, 2, 2, infer_kind112, {}},
    {113, "kind113", 92, 2, 2, 1, 1, infer_kind113, {}},
    {114, "kind114", 68, 1, 1, 2, 2, infer_kind114, {}},
    {115, "layernorm", 84, 1, 1, 1, 1, copy5, {}},
    {116, "kind116", 72, 1, 1, 1, 1, copy5, {}},
    {117, "kind117", 64, 1, 2, 1, 1, infer_nv21_to_rgb, {}},
    {118, "kind118", 80, 1, 2, 1, 1, infer_limited_rgb, {}},
    {119, "kind119", 92, 1, 2, 1, 1, infer_picture<plane_set::y_uv, 3, 14, 13>, {}},
    {120, "kind120", 64, 1, 1, 1, 1, infer_half_width_rgb, {}},
    {121, "kind121", 92, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, 14, 13>, {}},
    {122, "kind122", 64, 1, 1, 1, 1, infer_half_width_gray, {}},
    {123, "kind123", 116, 1, 1, 1, 1, infer_picture<plane_set::packed, 1, 19, 20>, {}},
    {124, "kind124", 68, 1, 1, 1, 1, infer_half_width_rgb, {}},
    {125, "kind125", 96, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, 15, 14>, {}},
    {126, "kind126", 120, 1, 1, 1, 1, infer_picture<plane_set::packed, 3, 19, 20>, {}},
    {127, "kind127", 68, 1, 1, 1, 1, copy5, {}},
    {128, "kind128", 68, 1, many, 1, 1, copy5, {}},
    {129, "unfold", 104, 1, 1, 1, 1, infer_unfold, {{8, 13, 1}}},
    {130, "kind130", 64, 1, 1, 1, many, copy_square, {}},
    {131, "kind131", 100, 1, 1, 1, 1, infer_kind131, {{9, 9, -1}}},
    {132, "kind132", 68, 1, 1, 1, 1, copy4, {}},
    {133, "kind133", 116, 1, 1, 1, 1, infer_kind133, {{10, 10, bits(1.0f)}, {14, 14, bits(1.0f)}}},
    {134, "fft", 144, 0, many, 0, many, infer_fft, {{8, 8, -1}, {9, 9, 1}, {13, 27, -1024}}},
    {135, "ifft", 144, 0, many, 0, many, infer_ifft, {{8, 8, -1}, {9, 9, 1}, {13, 17, -1024}, {19, 19, 1}, {20, 20, 2}, {21, 21, 3}, {22, 22, 4}, {23, 27, -1024}}},
    {136, "where", 136, 0, many, 1, 1, infer_where, {{8, 10, -1}, {11, 25, 1}}},
    {137, "kind137", 104, 0, many, 1, 1, infer_kind137, {{10, 12, -1}, {13, 17, 1}}},
};
// clang-format on

template <size_t row>
void construct(kelp_net* net, void* object) {
  kelp_layer_init(net, object);
  for (const preset& p : rows[row].presets) {
    for (int word = p.first; p.last != 0 && word <= p.last; ++word) {
      std::memcpy(static_cast<char*>(object) + 4 * word, &p.value, sizeof p.value);
    }
  }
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

const char* kelp_kind_name(uint32_t kind) {
  if (kind == kind_output) return "output";
  if (kind == kind_input) return "input";
  for (const kind_row& row : rows) {
    if (row.kind == kind) return row.name;
  }
  return "no such kind";
}
