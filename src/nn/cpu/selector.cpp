// Which operator runs a layer.
#include "nn/cpu/selector.h"

#include <algorithm>
#include <iterator>

#include "nn/core/catalogue.h"
#include "nn/core/shape.h"

namespace {

constexpr uint32_t cpu_output_code = 0x6c;
constexpr uint32_t general_convolution = 0x6d;
constexpr uint32_t fast_convolution = 0x36f;

struct choice {
  uint32_t kind;
  uint32_t float_op;  // type codes; 0 is none
  uint32_t quantised_op;
};

// clang-format off
constexpr choice choices[] = {
    {1, 0x6b, 0x6b}, {2, 0x6d, 0x6d}, {3, 0x6e, 0x6e}, {4, 0x6f, 0x6f}, {5, 0x85, 0x85},
    {6, 0x86, 0x86}, {7, 0xfd, 0xfd}, {8, 0xfc, 0xfc}, {9, 0x70, 0x70}, {10, 0xfe, 0xfe},
    {11, 0x102, 0x102}, {13, 0x33c, 0}, {14, 0x71, 0x71}, {15, 0x83, 0x83}, {16, 0x101, 0x101},
    {17, 0xff, 0xff}, {18, 0x103, 0x103}, {19, 0x100, 0x100}, {20, 0x17a, 0}, {21, 0x84, 0x84},
    {23, 0x104, 0x104}, {25, 0x198, 0x198}, {26, 0x442, 0}, {27, 0x1c1, 0x1c1}, {28, 0x1cb, 0},
    {29, 0x412, 0}, {33, 0x19a, 0x19a}, {34, 0x105, 0}, {35, 0x1dd, 0x1dd}, {36, 0x112, 0x112},
    {37, 0x199, 0}, {38, 0x285, 0x285}, {40, 0x267, 0x267}, {42, 0x2af, 0x2af},
    {43, 0x268, 0x268}, {44, 0x26e, 0}, {45, 0x33e, 0}, {46, 0x447, 0}, {48, 0x34a, 0x408},
    {50, 0x270, 0x270}, {51, 0x17b, 0}, {52, 0x26d, 0x26d}, {55, 0x1be, 0}, {59, 0x26f, 0},
    {60, 0x26c, 0x26c}, {61, 0x40a, 0x40a}, {63, 0x275, 0}, {64, 0x2c0, 0x2c0},
    {66, 0x2be, 0x2be}, {67, 0x2bf, 0x2bf}, {69, 0x284, 0x284}, {70, 0x41d, 0},
    {71, 0x288, 0x288}, {73, 0x28d, 0x28d}, {74, 0x2a9, 0x2a9}, {75, 0x2aa, 0x2aa},
    {76, 0x2ad, 0x2ad}, {77, 0x2ab, 0x2ab}, {78, 0x2ae, 0x2ae}, {79, 0x2ac, 0x2ac},
    {80, 0x2b1, 0x2b1}, {81, 0x2b0, 0x2b0}, {83, 0x2b5, 0x2b5}, {85, 0x2bc, 0x2bc},
    {88, 0x2e1, 0x2e1}, {89, 0x2df, 0x2df}, {90, 0x2e0, 0x2e0}, {91, 0x2e2, 0x2e2},
    {92, 0x2e3, 0x2e3}, {93, 0x2e4, 0x2e4}, {94, 0x2e5, 0x2e5}, {98, 0x2e7, 0x2e7},
    {99, 0x2e8, 0x2e8}, {100, 0x2e9, 0x2e9}, {101, 0x2e6, 0x2e6}, {102, 0x338, 0},
    {104, 0x3e7, 0x3e7}, {109, 0x433, 0}, {111, 0x41c, 0}, {115, 0x465, 0}, {116, 0x3d0, 0},
    {119, 0x3e0, 0x3e0}, {121, 0x3df, 0x3df}, {130, 0x460, 0x461},
};
constexpr choice choices5[] = {  // five-dimensional tensors, both families alike
    {1, 0x6b, 0x6b}, {10, 0x365, 0x365}, {15, 0x366, 0x366}, {27, 0x367, 0x367},
    {57, 0x363, 0x363}, {65, 0x364, 0x364},
};
// clang-format on

template <size_t count>
uint32_t find_op(const choice (&table)[count], uint32_t kind, bool quantised) {
  for (const choice& row : table) {
    if (row.kind == kind) return quantised ? row.quantised_op : row.float_op;
  }
  return 0;
}

bool is_quantised(uint32_t dtype) { return dtype == kelp_u8 || dtype == kelp_u16; }

// The memory geometry that CPU operators expect of a type.
void set_alignment(kelp_tensor* tensor, uint32_t dtype, bool five = false) {
  std::fill_n(tensor->align, 4, 1u);
  tensor->pack = 1;
  if (five) {
    tensor->pack = dtype == kelp_u8 ? 8 : 4;
  } else if (dtype == kelp_u8) {
    tensor->align[3] = 8;
  } else if (dtype == kelp_f16 || dtype == kelp_u16) {
    tensor->align[3] = 4;
  } else {
    tensor->align[1] = 4;
  }
}

// Whether the fast operator takes a convolution.
bool is_fast(kelp_net* net, kelp_ref layer, uint32_t dtype) {
  const shape_rule_context s(net, layer);
  if (dtype != kelp_f32 && dtype != kelp_f16 && dtype != kelp_u8) return false;
  if (s.input_count() != 1 || s.output_count() != 1) return false;
  const auto both = [&](int word, int value) {
    return s.w(word) == value && s.w(word + 1) == value;
  };
  const bool kernel3 = both(14, 3) && (both(16, 1) || both(16, 2)) && both(18, 1);
  const bool kernel1 = both(14, 1) && both(16, 1) && both(18, 1);
  const i32 group = s.w(12);
  const bool depthwise = group == s.in().c && group == s.out().c;
  if (depthwise ? !kernel3 : group != 1 || !(kernel3 || kernel1)) return false;
  if (s.w(25) != 1 || s.w(11) != 0) return false;
  if (dtype == kelp_u8) return s.w(35) == 0;
  return s.f(10) == 0.0f && s.w(34) >= 0 && s.w(34) <= 3;
}

uint32_t choose(kelp_net* net, kelp_ref layer, uint32_t kind, kelp_tensor* out,
                const kelp_tensor* in) {
  const uint32_t dtype = out->dtype;
  if (out->layout == kelp_planar5 || (in && in->layout == kelp_planar5)) {
    if (dtype != kelp_f32 && dtype != kelp_u8) return 0;
    set_alignment(out, dtype, out->layout == kelp_planar5);
    return find_op(choices5, kind, dtype == kelp_u8);
  }
  const kelp_tensor before = *out;
  set_alignment(out, dtype);
  if (kind == 64 || kind == 66) {  // these choose their own arrangement
    std::copy_n(before.align, 4, out->align);
    out->pack = before.pack;
  }
  const uint32_t code = find_op(choices, kind, is_quantised(dtype));
  return code == general_convolution && is_fast(net, layer, dtype) ? fast_convolution : code;
}

}  // namespace

uint32_t kelp_cpu_create_op(kelp_device*, kelp_net* net, kelp_ref ref) {
  if (!ref || object_at<kelp_layer>(net, ref)->op) return kelp_bad_argument;
  auto* layer = object_at<kelp_layer>(net, ref);
  const uint32_t kind = type_of<kelp_layer_type>(net, ref)->kind;
  const kelp_tensor* in = tensor_at(net, layer->inputs, 0);
  uint32_t code = 0;
  // An output layer has no output tensor. The one that it reads keeps the
  // arrangement that its producer chose.
  if (kind == kind_output) code = cpu_output_code;
  for (uint32_t i = 0; i < layer->outputs.count; ++i) {
    code = choose(net, ref, kind, tensor_at(net, layer->outputs, i), in);
  }
  layer->op = code ? kelp_object_create(net, code) : 0;
  return layer->op ? kelp_ok : kelp_no_memory;
}

bool kelp_cpu_op_serves(uint32_t op_code, uint32_t kind) {
  if (kind == kind_output) return op_code == cpu_output_code;
  if (kind == kind_convolution && op_code == fast_convolution) return true;
  const auto serves = [&](const choice& row) {
    return row.kind == kind && (row.float_op == op_code || row.quantised_op == op_code);
  };
  return std::any_of(std::begin(choices), std::end(choices), serves) ||
         std::any_of(std::begin(choices5), std::end(choices5), serves);
}
