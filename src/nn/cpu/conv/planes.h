// Convolution of planes: one implementation for every element type, window, stride,
// dilation and arrangement of weights.
#pragma once

#include <type_traits>

#include "nn/cpu/border.h"
#include "nn/cpu/elements.h"

// How a layer's weights lie. Beside the plain order there are the packed ones of the
// fast operator, which hold some output channels side by side.
enum class weight_order : uint32_t {
  plain = 0,  // output channel, input channel, window row, window column
  packed_1x1 = 35,
  packed_3x3 = 36,
  packed_3x3_s2 = 37,
  transformed_3x3 = 38,
};

// A window with the same stride and dilation for rows and columns.
struct window_shape {
  int kernel_h, kernel_w, stride, dilation;
  bool operator==(const window_shape&) const = default;
  template <size_t count>
  bool is_in(const window_shape (&list)[count]) const {
    return std::find(list, list + count, *this) != list + count;
  }
};

// How sums of quantised data become bytes.
struct requantisation {
  const int32_t* multipliers;
  const int32_t* shifts;
  const int32_t* weight_zeros;
  bool per_channel;  // else the first of each serves all
  uint8_t out_zero;

  uint8_t operator()(int channel, int64_t sum) const {
    const int k = per_channel ? channel : 0;
    const uint64_t product =
        static_cast<uint64_t>(sum) * static_cast<uint64_t>(int64_t{multipliers[k]});
    return clamp_u8(round_shift(static_cast<int64_t>(product), shifts[k]) + out_zero);
  }
  // The same of a whole row, without branches in the loop.
  void convert(int channel, const uint32_t* sums, int count, uint8_t* to) const {
    const int k = per_channel ? channel : 0, shift = shifts[k];
    const int64_t multiplier = multipliers[k];
    // Vectors shift only numbers without a sign: products lie above 2^62 for the while.
    const uint64_t lift = (uint64_t{1} << 63) + (shift ? uint64_t{1} << (shift - 1) : 0);
    const uint64_t drop = ((uint64_t{1} << 63) >> shift) - static_cast<uint64_t>(out_zero);
    for (int x = 0; x < count; ++x) {
      const int64_t product = static_cast<int32_t>(sums[x]) * multiplier;
      to[x] =
          clamp_u8(static_cast<int64_t>(((static_cast<uint64_t>(product) + lift) >> shift) - drop));
    }
  }
  void convert(int channel, const uint64_t* sums, int count, uint8_t* to) const {
    for (int x = 0; x < count; ++x) to[x] = (*this)(channel, static_cast<int64_t>(sums[x]));
  }
};

struct half_order;

template <typename Element>
using conv_bias = std::conditional_t<std::is_same_v<Element, uint8_t>, int32_t, Element>;

// One call computes out_channels planes from in_channels planes (or a channel each
// when depthwise). Distances are in elements.
template <typename Element>
struct conv_args {
  const Element* input;
  int in_channels, in_h, in_w;
  int64_t in_plane, in_row;
  Element* output;
  int out_channels, out_h, out_w;
  int64_t out_plane, out_row;
  const Element* weights;
  weight_order order;
  const conv_bias<Element>* bias;  // null for none
  int kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
  int pad_top, pad_left;
  border outside;    // what lies around the input
  Element constant;  // for border::constant
  bool depthwise;
  requantisation quantised;  // 8-bit data
  bool wide_sums;            // 8-bit data: sums may need more than 32 bits
  const half_order* halves;  // how 16-bit products are added up; null for in turn
};

// Bytes of scratch memory that a call needs; more than there can be when the layer is
// too large to compute.
template <typename Element>
uint64_t conv_scratch_bytes(const conv_args<Element>& args);

// Sums start from the bias and run over input channels, window rows and columns, each
// step a fused multiply-add in the element's precision; those of 8-bit data are exact.
// The scratch memory needs alignment for floats only.
template <typename Element>
void convolve(const conv_args<Element>& args, void* scratch);
