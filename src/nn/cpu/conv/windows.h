// The core of every convolution: sums of weighted windows, held in registers while
// they grow. Element types differ in their arithmetic only.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "nn/cpu/conv/arithmetic.h"

constexpr int block_channels = vec_bytes == 32 ? 6 : 8;  // outputs that fit the registers
template <typename Value>
constexpr int wide_tile = 2 * lanes_of<Value>;  // pixels of a tile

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

// Stores a row's next `pixels` sums: all of them, or the first of the last tile.
template <int vectors, typename Value>
void store_tile(const vec<Value> (&sums)[vectors], Value* to, int pixels) {
  constexpr int lanes = lanes_of<Value>;
  if (pixels >= vectors * lanes) {
    unrolled<vectors>([&](auto v) { vec_store(to + v * lanes, sums[v]); });
  } else {
    Value rest[vectors * lanes];
    unrolled<vectors>([&](auto v) { vec_store(rest + v * lanes, sums[v]); });
    std::memcpy(to, rest, pixels * sizeof(Value));
  }
}

// `channels` outputs of as many vectors of pixels, of which `pixels` are stored.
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
      unrolled<vectors>([&](auto v) { x[v] = vec_load(from + v * lanes_of<Value>); });
      unrolled<channels>([&](auto o) {
        const vec<Value> factor = vec_all(w[o]);
        unrolled<vectors>(
            [&](auto v) { sums[o][v] = Arithmetic::add_product(x[v], factor, sums[o][v]); });
      });
    }
  }
  unrolled<channels>([&](auto o) { store_tile(sums[o], output + o * out_plane, pixels); });
}

// One row of `channels` outputs.
template <typename Arithmetic, int channels>
void sum_row(const window_source<typename Arithmetic::value>& in,
             const typename Arithmetic::value* weights, const typename Arithmetic::value* bias,
             typename Arithmetic::value* output, int64_t out_plane, int width) {
  using Value = typename Arithmetic::value;
  constexpr int tile = wide_tile<Value>;
  auto at = in;
  int x = 0;
  if constexpr (channels == 1) {  // there are registers for more pixels
    for (; width - x >= 2 * tile; x += 2 * tile) {
      at.input = in.input + x;
      sum_tile<Arithmetic, 1, 4>(at, weights, bias, output + x, out_plane, 2 * tile);
    }
  }
  for (; width - x > lanes_of<Value>; x += tile) {
    at.input = in.input + x;
    sum_tile<Arithmetic, channels, 2>(at, weights, bias, output + x, out_plane, width - x);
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

// A plane of one channel by a 3x3 window, whose weights stay in registers.
//   taps     offsets of the window's places: three rows with the same distances
//   in_row, out_row  from one output row to the next
template <typename Arithmetic, typename Value = typename Arithmetic::value>
void sum_3x3(const Value* input, int64_t in_row, const int* taps, const Value* weights, Value bias,
             Value* output, int64_t out_row, int rows, int width) {
  vec<Value> w[9];
  unrolled<9>([&](auto t) { w[t] = vec_all(weights[t]); });
  const vec<Value> start = vec_all(bias);
  const int64_t columns[] = {0, taps[1] - taps[0], taps[2] - taps[0]};
  const auto sum_columns = [&]<int vectors>(std::integral_constant<int, vectors>, int x) {
    const Value* from[] = {input + taps[0] + x, input + taps[3] + x, input + taps[6] + x};
    Value* to = output + x;
    for (int y = 0; y < rows; ++y, to += out_row) {
      vec<Value> sums[vectors];
      unrolled<vectors>([&](auto v) { sums[v] = start; });
      unrolled<9>([&](auto t) {
        const Value* place = from[t / 3] + columns[t % 3];
        unrolled<vectors>([&](auto v) {
          sums[v] = Arithmetic::add_product(vec_load(place + v * lanes_of<Value>), w[t], sums[v]);
        });
      });
      store_tile(sums, to, width - x);
      unrolled<3>([&](auto r) { from[r] += in_row; });
    }
  };
  // Up to five vectors leave room for the weights, and sums of one alone would wait for
  // each other.
  int x = 0;
  for (; width - x > 5 * lanes_of<Value>; x += 4 * lanes_of<Value>) {
    sum_columns(std::integral_constant<int, 4>{}, x);
  }
  const int rest = (width - x + lanes_of<Value> - 1) / lanes_of<Value>;
  unrolled<5>([&](auto v) {
    if (rest == v + 1) sum_columns(std::integral_constant<int, v + 1>{}, x);
  });
}

// Rows of `width` outputs, `in_row` elements apart in the input.
struct row_grid {
  int rows, width;
  int64_t in_row;
};

// Weights of `group` output channels at a time, which lie side by side for each place.
// weight(channel, place); place counts input channels and taps.
template <typename Value, typename Weight>
void pack_weights(int out_channels, int places, int group, Weight&& weight, Value* packed) {
  for (int o = 0; o < out_channels; o += group) {
    const int count = std::min(out_channels - o, group);
    for (int k = 0; k < count; ++k) {
      for (int i = 0; i < places; ++i) packed[int64_t{i} * count + k] = weight(o + k, i);
    }
    packed += int64_t{places} * count;
  }
}

// Computes all rows of all output channels, a few channels at a time.
//   packed                   weights from pack_weights() in groups of block_channels
//   bias(channel)            what a sum starts from
//   sink.row(channel, y)     where a row's sums go; the next channel's follow sink.plane later
//   sink.finish(channel, count, y)  takes the finished rows of `count` channels
template <typename Arithmetic, typename Bias, typename Sink>
void sum_windows(const window_source<typename Arithmetic::value>& source, const row_grid& grid,
                 int out_channels, const typename Arithmetic::value* packed, Bias&& bias,
                 Sink&& sink) {
  for (int o = 0; o < out_channels; o += block_channels) {
    const int count = std::min(out_channels - o, block_channels);
    typename Arithmetic::value first[block_channels];
    for (int k = 0; k < count; ++k) first[k] = bias(o + k);
    const auto row = find_row_function<Arithmetic>(count);
    auto at = source;
    for (int y = 0; y < grid.rows; ++y) {
      at.input = source.input + y * grid.in_row;
      row(at, packed, first, sink.row(o, y), sink.plane, grid.width);
      sink.finish(o, count, y);
    }
    packed += int64_t{source.channels} * source.tap_count * count;
  }
}
