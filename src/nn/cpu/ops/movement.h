// Tensors as lists of logical elements, for operators that only move them.
#pragma once

#include <array>

#include "nn/cpu/ops/call.h"

// Strides of the logical axes N, C, D, H, W.
using axis_strides = std::array<int64_t, 5>;
using axis_extents = std::array<int, 5>;

inline axis_strides logical_strides(const kelp_tensor& t) {
  const kelp_strides s = tensor_strides(t);
  return {s.n, s.c, s.d, s.h, s.w};
}
inline axis_extents logical_extents(const kelp_dims& d) { return {d.n, d.c, d.d, d.h, d.w}; }

// Copies `extents` elements of any type between two places; both move along each
// axis by strides of their own.
template <typename Element>
void move_elements(const Element* from, const axis_strides& f, Element* to, const axis_strides& t,
                   const axis_extents& extents) {
  const auto [n, c, d, h, w] = extents;
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < c; ++j) {
      for (int k = 0; k < d; ++k) {
        for (int l = 0; l < h; ++l) {
          const Element* source = from + i * f[0] + j * f[1] + k * f[2] + l * f[3];
          Element* target = to + i * t[0] + j * t[1] + k * t[2] + l * t[3];
          if (f[4] == 1 && t[4] == 1) {
            std::copy_n(source, w, target);
          } else {
            for (int m = 0; m < w; ++m) target[m * t[4]] = source[m * f[4]];
          }
        }
      }
    }
  }
}

// Calls run(Element{}) with a type as large as the tensor's elements: moving needs
// no more than that.
template <typename Function>
uint32_t for_element_size(uint32_t dtype, Function&& run) {
  switch (element_bytes(dtype)) {
    case 1:
      return run(uint8_t{});
    case 2:
      return run(uint16_t{});
    case 4:
      return run(uint32_t{});
    default:
      return kelp_unsupported;
  }
}
