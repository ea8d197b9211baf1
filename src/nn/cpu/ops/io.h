// What the input and output operators share: copying between a caller's buffer
// and a tensor, whatever their geometry and element types.
#pragma once

#include "nn/cpu/support.h"

// One side of a copy.
struct kelp_view {
  void* data;
  uint32_t dtype;
  kelp_strides strides;  // in elements
};

// Whether a tensor can take a buffer over. The last plane counts too: operators read a
// tensor's padding.
inline bool same_geometry(const kelp_strides& a, const kelp_strides& b) {
  return a.n == b.n && a.c == b.c && a.h == b.h && a.w == b.w;
}

// Whether a caller's buffer has one of the common layouts, which have no place for a depth.
inline bool is_plain(uint32_t layout, const kelp_dims& dims) {
  return (layout == kelp_planar || layout == kelp_interleaved) && dims.d <= 1;
}

// Copies all elements, converting 8-bit integers and floats of both sizes into
// each other. Floats become integers by truncation within 0 to 255. Returns 101
// for any other pair of types.
[[nodiscard]] uint32_t copy_view(const kelp_dims& dims, const kelp_view& to, const kelp_view& from);

// Gives a tensor its place in the workspace back, where it may have shared a
// caller's buffer. Null when it has no place.
void restore_memory(kelp_net* net, kelp_ref tensor);

// 8-bit camera pictures: luma, then chroma, as their layout codes tell.
enum class kelp_direction { to_tensor, from_tensor };
bool is_picture_layout(uint32_t layout);
[[nodiscard]] uint32_t copy_picture(const kelp_binding& user, kelp_tensor* tensor,
                                    kelp_direction direction);
