// Convolution by windows of 3 x 3 x 3 with fewer products: blocks of 2 x 2 x 2 outputs
// are made from transformed inputs and weights, multiplied place by place.
#pragma once

#include <type_traits>

#include "nn/core/tensor.h"
#include "nn/cpu/vec.h"
#include "platform/memory.h"

// What transformed weights of a type are multiplied and added in. Integers may wrap: blocks
// beyond the input hold anything.
template <typename Weight>
using winograd_value = std::conditional_t<std::is_same_v<Weight, float>, float, uint32_t>;

// Transforms along one axis of a 4 x 4 x 4 block, whose elements are `step` apart.
template <typename Value>
void winograd_transform_inputs(Value* x, int step) {
  const Value a = x[0], b = x[step], c = x[2 * step], d = x[3 * step];
  x[0] = a - c;
  x[step] = b + c;
  x[2 * step] = c - b;
  x[3 * step] = b - d;
}

// The first two of the four elements become the outputs.
template <typename Value>
void winograd_transform_outputs(Value* m, int step) {
  const Value a = m[0], b = m[step], c = m[2 * step], d = m[3 * step];
  m[0] = a + b + c;
  m[step] = b - c - d;
}

// Calls transform(first element, step) for every line of a 4 x 4 x 4 block, along
// columns, rows and planes in turn.
template <typename Transform>
void for_each_line_of_block(Transform&& transform) {
  constexpr int steps[] = {1, 4, 16};
  for (int axis = 0; axis < 3; ++axis) {
    const int other = steps[axis == 0 ? 1 : 0], third = steps[axis == 2 ? 1 : 2];
    for (int i = 0; i < 4; ++i) {
      for (int j = 0; j < 4; ++j) transform(i * other + j * third, steps[axis]);
    }
  }
}

// Weights: for each place of a block, for each four output channels, for each input
// channel, those four. As many blocks as a vector has lanes go side by side.
//   load(channel, d, h, w)          a vector of every second input from column w on; what
//                                   lies beyond the input doesn't matter
//   store(channel, d, h, w, value)  takes a result
// False without memory.
template <typename Weight, typename Load, typename Store>
bool winograd3d(const Weight* weights, int in_channels, int out_channels, const kelp_dims& out,
                Load&& load, Store&& store) {
  using Value = winograd_value<Weight>;
  constexpr int places = 64, lanes = lanes_of<Value>;
  const Scratch<Value> inputs(int64_t{places} * lanes * in_channels);
  if (!inputs) return false;
  const int fours = (out_channels + 3) / 4;
  const auto input = [&](int channel, int place) {
    return inputs.get() + (int64_t{channel} * places + place) * lanes;
  };
  const auto transform_inputs = [&](int d, int h, int w) {
    for (int c = 0; c < in_channels; ++c) {
      vec<Value> block[places];
      for (int i = 0; i < places; ++i) block[i] = load(c, d + i / 16, h + i / 4 % 4, w + i % 4);
      for_each_line_of_block(
          [&](int first, int step) { winograd_transform_inputs(block + first, step); });
      for (int i = 0; i < places; ++i) vec_store(input(c, i), block[i]);
    }
  };
  const auto make_outputs = [&](int four, int d, int h, int w) {
    vec<Value> sums[4][places];
    for (int i = 0; i < places; ++i) {
      const Weight* weight = weights + (int64_t{i} * fours + four) * in_channels * 4;
      vec<Value> sum[4] = {};
      for (int c = 0; c < in_channels; ++c, weight += 4) {
        const vec<Value> x = vec_load(input(c, i));
        unrolled<4>([&](auto k) { sum[k] += vec_all(static_cast<Value>(weight[k])) * x; });
      }
      unrolled<4>([&](auto k) { sums[k][i] = sum[k]; });
    }
    for (int k = 0; k < 4 && four * 4 + k < out_channels; ++k) {
      for_each_line_of_block(
          [&](int first, int step) { winograd_transform_outputs(sums[k] + first, step); });
      for (int i = 0; i < 8; ++i) {
        const int z = d + i / 4, y = h + i / 2 % 2, x = w + i % 2;
        if (z >= out.d || y >= out.h) continue;
        const vec<Value> result = sums[k][i / 4 * 16 + i / 2 % 2 * 4 + i % 2];
        for (int b = 0; b < lanes && x + 2 * b < out.w; ++b) {
          store(four * 4 + k, z, y, x + 2 * b, result[b]);
        }
      }
    }
  };
  for (int d = 0; d < out.d; d += 2) {
    for (int h = 0; h < out.h; h += 2) {
      for (int w = 0; w < out.w; w += 2 * lanes) {
        transform_inputs(d, h, w);
        for (int four = 0; four < fours; ++four) make_outputs(four, d, h, w);
      }
    }
  }
  return true;
}
