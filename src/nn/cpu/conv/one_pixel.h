// Convolutions whose result is a single pixel: a vector by a matrix of weights.
#pragma once

#include "nn/cpu/vec.h"

// Turns a square of values, a row in each vector, into its columns.
template <typename Value, int step = 1>
inline __attribute__((always_inline)) void transpose(vec<Value> (&rows)[lanes_of<Value>]) {
  constexpr int lanes = lanes_of<Value>;
  if constexpr (step < lanes) {
    [&]<int... i>(std::integer_sequence<int, i...>) {
      for (int k = 0; k < lanes; ++k) {
        if (k & step) continue;
        const vec<Value> a = rows[k], b = rows[k + step];
        rows[k] = __builtin_shufflevector(a, b, (i & step ? lanes + i - step : i)...);
        rows[k + step] = __builtin_shufflevector(a, b, (i & step ? lanes + i : i + step)...);
      }
    }
    (std::make_integer_sequence<int, lanes>{});
    transpose<Value, step * 2>(rows);
  }
}

// output[o * out_step] = bias[o] + sum of weights[o][i] * input[i * in_step], in turn. The
// weights are read once, where they lie.
//   room  for in_count values
inline void sum_one_pixel(const float* input, int64_t in_step, int in_count, const float* weights,
                          const float* bias, int out_count, float* output, int64_t out_step,
                          float* room) {
  constexpr int lanes = lanes_of<float>;
  for (int i = 0; i < in_count; ++i) room[i] = input[i * in_step];
  const int whole = in_count / lanes * lanes;
  const auto finish = [&](int o, float sum, int from) {
    for (int i = from; i < in_count; ++i) {
      sum = __builtin_fmaf(room[i], weights[int64_t{o} * in_count + i], sum);
    }
    output[o * out_step] = sum;
  };
  int o = 0;
  const auto sum_squares = [&]<int squares>(std::integral_constant<int, squares>) {
    for (; o + squares * lanes <= out_count; o += squares * lanes) {
      float first[squares * lanes] = {};
      if (bias) std::memcpy(first, bias + o, sizeof first);
      vec_f32 sums[squares];
      unrolled<squares>([&](auto s) { sums[s] = vec_load(first + s * lanes); });
      for (int i = 0; i < whole; i += lanes) {
        unrolled<squares>([&](auto s) {
          const float* from = weights + int64_t{o + s * lanes} * in_count + i;
          vec_f32 w[lanes];
          unrolled<lanes>([&](auto k) { w[k] = vec_load(from + int64_t{k} * in_count); });
          transpose<float>(w);
          unrolled<lanes>([&](auto k) { sums[s] = vec_fma(vec_all(room[i + k]), w[k], sums[s]); });
        });
      }
      unrolled<squares>([&](auto s) { vec_store(first + s * lanes, sums[s]); });
      for (int k = 0; k < squares * lanes; ++k) finish(o + k, first[k], whole);
    }
  };
  sum_squares(std::integral_constant<int, 4>{});  // some at a time: sums wait for each other
  sum_squares(std::integral_constant<int, 1>{});
  for (; o < out_count; ++o) finish(o, bias ? bias[o] : 0, 0);
}
