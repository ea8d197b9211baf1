// The element types that operators compute with, and tensors of them.
#pragma once

#include <type_traits>

#include "nn/core/half.h"
#include "nn/cpu/support.h"

// A 16-bit float. Arithmetic on it is done in 32 bits and rounded back after each
// step, which gives the same bits as arithmetic in 16 bits.
struct f16 {
  uint16_t bits;
  f16() = default;
  f16(float value) : bits(kelp_f32_to_f16(value)) {}  // NOLINT: rounds like an assignment
  operator float() const { return kelp_f16_to_f32(bits); }
};

template <typename Element>
inline constexpr bool is_float_element =
    std::is_same_v<Element, float> || std::is_same_v<Element, f16>;

// a * b + c with one rounding to the element type.
inline float fused(float a, float b, float c) { return __builtin_fmaf(a, b, c); }
inline f16 fused(f16 a, f16 b, f16 c) { return cpu_fma_f16(a, b, c); }

// The byte that stands for 0 in an 8-bit tensor. The rest of its word doesn't count.
inline int32_t zero_point_of(const kelp_tensor& tensor) { return tensor.zero_point & 0xFF; }

// A tensor's elements by item, channel and row. Rows are dense.
template <typename Element>
struct tensor_view {
  explicit tensor_view(const kelp_tensor& tensor)
      : data(reinterpret_cast<Element*>(tensor.ptr)),
        dims(tensor.dims),
        strides(tensor_strides(tensor)),
        zero_point(zero_point_of(tensor)) {}

  Element* plane(int n, int c) const { return data + n * strides.n + c * strides.c; }
  Element* row(int n, int c, int h) const { return plane(n, c) + h * strides.h; }

  Element* data;
  kelp_dims dims;
  kelp_strides strides;
  int32_t zero_point;
};

// Input i or output i of a layer, or null when it is missing or has no memory.
inline const kelp_tensor* bound_input(kelp_net* net, const kelp_layer& layer, uint32_t i) {
  const kelp_tensor* tensor = tensor_at(net, layer.inputs, i);
  return tensor && tensor->ptr ? tensor : nullptr;
}
inline const kelp_tensor* bound_output(kelp_net* net, const kelp_layer& layer, uint32_t i = 0) {
  const kelp_tensor* tensor = tensor_at(net, layer.outputs, i);
  return tensor && tensor->ptr ? tensor : nullptr;
}

// A constant's data when `count` elements lie inside the weights, else null. Doesn't
// look at the element type.
template <typename Element>
const Element* packed_values(const kelp_net* net, const kelp_tensor& tensor, int64_t count) {
  if (count < 0) return nullptr;
  const uint64_t bytes = static_cast<uint64_t>(count) * sizeof(Element);
  return static_cast<const Element*>(kelp_constant_data(net, tensor, bytes));
}
// The same, and null when its elements have another size.
template <typename Element>
const Element* constant_values(const kelp_net* net, const kelp_tensor& tensor, int64_t count) {
  if (element_bytes(tensor.dtype) != sizeof(Element)) return nullptr;
  return packed_values<Element>(net, tensor, count);
}
// The same of constant i of a layer.
template <typename Element>
const Element* constant_values(const kelp_net* net, const kelp_layer& layer, uint32_t i,
                               int64_t count) {
  if (i >= layer.consts.count) return nullptr;
  return constant_values<Element>(net, *object_at<kelp_tensor>(net, element(net, layer.consts, i)),
                                  count);
}

// Calls run(Element{}) for the tensor's element type; 101 when it has another.
template <typename Function>
uint32_t for_element_type(uint32_t dtype, Function&& run) {
  switch (dtype) {
    case kelp_f32:
      return run(float{});
    case kelp_f16:
      return run(f16{});
    case kelp_u8:
      return run(uint8_t{});
    default:
      return kelp_unsupported;
  }
}

// Rounds a fixed-point product: halves go up. A shift of 0 changes nothing.
inline int64_t round_shift(int64_t value, int shift) {
  return shift == 0 ? value : ((value >> (shift - 1)) + 1) >> 1;
}
inline uint8_t clamp_u8(int64_t value) {
  return static_cast<uint8_t>(std::clamp<int64_t>(value, 0, 255));
}
