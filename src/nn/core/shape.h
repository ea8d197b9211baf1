// What shape rules work with: arithmetic that any stored number survives, and a
// layer's words and tensors under short names.
#pragma once

#include <cmath>
#include <compare>

#include "nn/core/layers.h"

// A 32-bit integer whose arithmetic is defined for all values, the same on every
// processor: sums and products wrap, x / 0 is 0 and x % 0 is x.
struct i32 {
  int32_t v = 0;

  i32() = default;
  i32(int32_t value) : v(value) {}  // NOLINT: stands in for int32_t
  // Truncates; saturates, and takes NaN as 0.
  static i32 from(float value) {
    if (std::isnan(value)) return 0;
    if (value >= 2147483648.0f) return INT32_MAX;
    if (value < -2147483648.0f) return INT32_MIN;
    return static_cast<int32_t>(value);
  }
  float to_float() const { return static_cast<float>(v); }

  friend i32 operator+(i32 a, i32 b) { return wrap(uint32_t(a.v) + uint32_t(b.v)); }
  friend i32 operator-(i32 a, i32 b) { return wrap(uint32_t(a.v) - uint32_t(b.v)); }
  friend i32 operator*(i32 a, i32 b) { return wrap(uint32_t(a.v) * uint32_t(b.v)); }
  friend i32 operator/(i32 a, i32 b) {
    if (b.v == 0) return 0;
    return b.v == -1 ? 0 - a : i32(a.v / b.v);
  }
  friend i32 operator%(i32 a, i32 b) { return a - a / b * b; }
  i32& operator+=(i32 b) { return *this = *this + b; }
  i32& operator*=(i32 b) { return *this = *this * b; }
  friend bool operator==(i32 a, i32 b) = default;
  friend auto operator<=>(i32 a, i32 b) = default;

 private:
  static i32 wrap(uint32_t value) { return static_cast<int32_t>(value); }
};

// Extents by name, and by the slot in which a tensor stores them: N, C, H, W, D.
struct shape {
  i32 n = 1, c = 1, h = 1, w = 1, d = 1;

  i32& operator[](int slot) { return this->*slots[slot]; }
  i32 operator[](int slot) const { return this->*slots[slot]; }

 private:
  static constexpr i32 shape::*slots[] = {&shape::n, &shape::c, &shape::h, &shape::w, &shape::d};
};

// Five-dimensional tensors mean N, C, D, H, W: the slot of each logical axis.
constexpr int kelp_axis5_slot[5] = {0, 1, 4, 2, 3};
// The same for tensors of four dimensions too, whose axes are their slots.
inline int axis_slot(int axis, bool five) { return five ? kelp_axis5_slot[axis] : axis; }

inline bool is_axis(i32 axis, int count) { return axis >= 0 && axis < count; }

class shape_rule_context {
 public:
  shape_rule_context(kelp_net* net, kelp_ref ref)
      : net_(net), ref_(ref), layer_(object_at<kelp_layer>(net, ref)) {}

  uint32_t input_count() const { return layer_->inputs.count; }
  uint32_t output_count() const { return layer_->outputs.count; }
  uint32_t const_count() const { return layer_->consts.count; }

  shape in(uint32_t i = 0) const { return read(layer_->inputs, i); }
  shape out(uint32_t i = 0) const { return read(layer_->outputs, i); }
  shape constant(uint32_t i = 0) const { return read(layer_->consts, i); }
  uint32_t layout(uint32_t input) const { return tensor_at(net_, layer_->inputs, input)->layout; }
  void set_out_layout(uint32_t layout) { tensor_at(net_, layer_->outputs, 0)->layout = layout; }

  // Writes all five extents.
  uint32_t set(const shape& s, uint32_t i = 0) {
    tensor_at(net_, layer_->outputs, i)->dims = {s.n.v, s.c.v, s.h.v, s.w.v, s.d.v};
    return kelp_ok;
  }
  // Writes N, C, H and W, and leaves D as it was.
  uint32_t set4(i32 n, i32 c, i32 h, i32 w, uint32_t i = 0) {
    return set({n, c, h, w, out(i).d}, i);
  }
  uint32_t set4(const shape& s, uint32_t i = 0) { return set4(s.n, s.c, s.h, s.w, i); }

  template <typename Params>
  Params& params() {
    return layer_params<Params>(net_, ref_);
  }
  template <typename Params>
  const Params& params() const {
    return layer_params<Params>(net_, ref_);
  }

 private:
  shape read(const kelp_ref_list& list, uint32_t i) const {
    const kelp_dims& d = tensor_at(net_, list, i)->dims;
    return {d.n, d.c, d.h, d.w, d.d};
  }

  kelp_net* net_;
  kelp_ref ref_;
  kelp_layer* layer_;
};

// Pads that keep extent / stride cells, the odd one behind.
struct pad_pair {
  i32 first, second;
};
inline pad_pair same_size_pads(i32 extent, i32 effective_kernel, i32 stride) {
  const i32 rest = extent % stride;
  i32 total = effective_kernel - (rest != 0 ? rest : stride);
  if (total < 0) total = 0;
  return {total / 2, total - total / 2};
}

inline i32 effective_kernel(i32 kernel, i32 dilation) { return (kernel - 1) * dilation + 1; }

// A shape rule: the counts were tested, the layer exists.
using shape_rule = uint32_t (*)(shape_rule_context& s);
