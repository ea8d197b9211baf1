// The core of every convolution: sums of weighted windows, held in registers while
// they grow. Element types differ in their arithmetic only.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "nn/core/half.h"
#include "nn/cpu/vec.h"

struct float_arithmetic {
  using value = float;
  static vec_f32 add_product(vec_f32 x, vec_f32 w, vec_f32 sum) { return vec_fma(x, w, sum); }
};

// 16-bit floats, widened: sums are rounded back after each step.
struct half_arithmetic {
  using value = float;
  static vec_f32 add_product(vec_f32 x, vec_f32 w, vec_f32 sum) {
    for (int i = 0; i < vec_lanes; ++i) sum[i] = cpu_fma_f16(x[i], w[i], sum[i]);
    return sum;
  }
};

// The same numbers, for processors where cpu_computes_halves(). Arm's have their code in
// native_halves.cpp.
#if defined(__aarch64__)
struct native_half_arithmetic {
  using value = float;
};
#else
using native_half_arithmetic = half_arithmetic;
#endif

// Signed numbers too: sums wrap.
struct integer_arithmetic {
  using value = uint32_t;
  static vec<uint32_t> add_product(vec<uint32_t> x, vec<uint32_t> w, vec<uint32_t> sum) {
    return sum + x * w;
  }
};

constexpr int block_channels = vec_lanes == 8 ? 6 : 8;  // outputs that fit the registers
constexpr int wide_tile = 2 * vec_lanes;                // pixels of a tile

// What a tile reads: for each channel and tap a run of pixels. Whole tiles are read,
// also where fewer pixels are wanted.
template <typename Value>
struct window_source {
  const Value* input;
  int64_t plane;
  int channels;
  const int* taps;  // offsets of the window's places
  int tap_count;
};

// `channels` outputs of vectors * vec_lanes pixels, of which `pixels` are stored.
// The weights of each place lie side by side, an output channel each.
template <typename Arithmetic, int channels, int vectors>
void sum_tile(const window_source<typename Arithmetic::value>& in,
              const typename Arithmetic::value* weights, const typename Arithmetic::value* bias,
              typename Arithmetic::value* output, int64_t out_plane, int pixels) {
  using Value = typename Arithmetic::value;
  vec<Value> sums[channels][vectors];
  unrolled<channels>(
      [&](auto o) { unrolled<vectors>([&](auto v) { sums[o][v] = vec_all(bias[o]); }); });
  const Value* w = weights;
  for (int c = 0; c < in.channels; ++c) {
    const Value* plane = in.input + c * in.plane;
    for (int t = 0; t < in.tap_count; ++t, w += channels) {
      const Value* from = plane + in.taps[t];
      vec<Value> x[vectors];
      unrolled<vectors>([&](auto v) { x[v] = vec_load(from + v * vec_lanes); });
      unrolled<channels>([&](auto o) {
        const vec<Value> factor = vec_all(w[o]);
        unrolled<vectors>(
            [&](auto v) { sums[o][v] = Arithmetic::add_product(x[v], factor, sums[o][v]); });
      });
    }
  }
  unrolled<channels>([&](auto o) {
    Value* to = output + o * out_plane;
    if (pixels == vectors * vec_lanes) {
      unrolled<vectors>([&](auto v) { vec_store(to + v * vec_lanes, sums[o][v]); });
    } else {
      Value rest[vectors * vec_lanes];
      unrolled<vectors>([&](auto v) { vec_store(rest + v * vec_lanes, sums[o][v]); });
      std::memcpy(to, rest, pixels * sizeof(Value));
    }
  });
}

// One row of `channels` outputs.
template <typename Arithmetic, int channels>
void sum_row(const window_source<typename Arithmetic::value>& in,
             const typename Arithmetic::value* weights, const typename Arithmetic::value* bias,
             typename Arithmetic::value* output, int64_t out_plane, int width) {
  auto at = in;
  int x = 0;
  if constexpr (channels == 1) {  // there are registers for more pixels
    for (; width - x >= 2 * wide_tile; x += 2 * wide_tile) {
      at.input = in.input + x;
      sum_tile<Arithmetic, 1, 4>(at, weights, bias, output + x, out_plane, 2 * wide_tile);
    }
  }
  for (; width - x > vec_lanes; x += wide_tile) {
    at.input = in.input + x;
    sum_tile<Arithmetic, channels, 2>(at, weights, bias, output + x, out_plane,
                                      std::min(width - x, wide_tile));
  }
  if (x < width) {
    at.input = in.input + x;
    sum_tile<Arithmetic, channels, 1>(at, weights, bias, output + x, out_plane, width - x);
  }
}

template <typename Value>
using row_function = void (*)(const window_source<Value>& in, const Value* weights,
                              const Value* bias, Value* output, int64_t out_plane, int width);

template <typename Arithmetic, int channels = block_channels>
row_function<typename Arithmetic::value> find_row_function(int wanted) {
  if constexpr (channels > 1) {
    if (wanted < channels) return find_row_function<Arithmetic, channels - 1>(wanted);
  }
  return &sum_row<Arithmetic, channels>;
}

#if defined(__aarch64__)
template <>
row_function<float> find_row_function<native_half_arithmetic>(int wanted);
#endif

// Rows of `width` outputs, `in_row` elements apart in the input.
struct row_grid {
  int rows, width;
  int64_t in_row;
};

// Computes all rows of all output channels, a few channels at a time.
//   weight(channel, place)   place counts input channels and taps
//   bias(channel)            what a sum starts from
//   sink.row(channel, y)     where a row's sums go; the next channel's follow sink.plane later
//   sink.finish(channel, count, y)  takes the finished rows of `count` channels
//   packed                   room for block_channels weights of each place
template <typename Arithmetic, typename Weight, typename Bias, typename Sink>
void sum_windows(const window_source<typename Arithmetic::value>& source, const row_grid& grid,
                 int out_channels, Weight&& weight, Bias&& bias, Sink&& sink,
                 typename Arithmetic::value* packed) {
  const int places = source.channels * source.tap_count;
  for (int o = 0; o < out_channels; o += block_channels) {
    const int count = std::min(out_channels - o, block_channels);
    typename Arithmetic::value first[block_channels];
    for (int k = 0; k < count; ++k) {
      first[k] = bias(o + k);
      for (int i = 0; i < places; ++i) packed[int64_t{i} * count + k] = weight(o + k, i);
    }
    const auto row = find_row_function<Arithmetic>(count);
    auto at = source;
    for (int y = 0; y < grid.rows; ++y) {
      at.input = source.input + y * grid.in_row;
      row(at, packed, first, sink.row(o, y), sink.plane, grid.width);
      sink.finish(o, count, y);
    }
  }
}
