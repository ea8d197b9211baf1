// Convolution by windows of 3 x 3 x 3 with fewer products: blocks of 2 x 2 x 2 outputs
// are made from transformed inputs and weights, multiplied place by place.
#pragma once

#include <type_traits>

#include "nn/core/tensor.h"
#include "platform/memory.h"

// What transformed weights of a type are multiplied and added in.
template <typename Weight>
using winograd_value = std::conditional_t<std::is_same_v<Weight, float>, float, int32_t>;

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
// channel, those four. load(channel, d, h, w) gives an input, store(channel, d, h, w,
// value) takes a result. False without memory.
template <typename Weight, typename Load, typename Store>
bool winograd3d(const Weight* weights, int in_channels, int out_channels, const kelp_dims& out,
                Load&& load, Store&& store) {
  using value_type = winograd_value<Weight>;
  constexpr int places = 64;
  const Scratch<value_type> inputs(int64_t{places} * in_channels);
  if (!inputs) return false;
  const int fours = (out_channels + 3) / 4;
  for (int d = 0; d < out.d; d += 2) {
    for (int h = 0; h < out.h; h += 2) {
      for (int w = 0; w < out.w; w += 2) {
        for (int c = 0; c < in_channels; ++c) {
          value_type* block = inputs.get() + int64_t{c} * places;
          for (int i = 0; i < places; ++i) {
            block[i] = load(c, d + i / 16, h + i / 4 % 4, w + i % 4);
          }
          for_each_line_of_block(
              [&](int first, int step) { winograd_transform_inputs(block + first, step); });
        }
        for (int four = 0; four < fours; ++four) {
          value_type sums[4][places] = {};
          for (int i = 0; i < places; ++i) {
            const Weight* weight = weights + (int64_t{i} * fours + four) * in_channels * 4;
            for (int c = 0; c < in_channels; ++c) {
              for (int k = 0; k < 4; ++k) {
                sums[k][i] += weight[c * 4 + k] * inputs[int64_t{c} * places + i];
              }
            }
          }
          for (int k = 0; k < 4 && four * 4 + k < out_channels; ++k) {
            for_each_line_of_block(
                [&](int first, int step) { winograd_transform_outputs(sums[k] + first, step); });
            for (int i = 0; i < 8; ++i) {
              const int z = i / 4, y = i / 2 % 2, x = i % 2;
              if (d + z >= out.d || h + y >= out.h || w + x >= out.w) continue;
              store(four * 4 + k, d + z, h + y, w + x, sums[k][z * 16 + y * 4 + x]);
            }
          }
        }
      }
    }
  }
  return true;
}
