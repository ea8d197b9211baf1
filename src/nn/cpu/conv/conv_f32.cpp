/*
 * Convolves planes of floats with vector tiles that compute several output channels and up to two
 * vectors of pixels at once. conv_f32() copies the input into a padded layout sorted by stride
 * phase, or reads it in place for plain 1x1 windows. convolve() then interleaves the weights of
 * each block of output channels and runs tile_row over the rows, while depthwise channels go to
 * tile_row one by one with their weights as they are. Scratch holds the packed weights, then
 * either a copy of the last pixels or the window offsets and planes.
 */
#include "nn/cpu/conv/conv_f32.h"

#include <algorithm>
#include <cstring>

#include "nn/cpu/vec.h"

namespace {

// A wide tile keeps 2 vectors of sums per channel, 2 of input and 1 of a weight: 15 vectors for 6
// channels, 19 for 8.
constexpr int block_channels = vec_lanes == 8 ? 6 : 8;  // what fits the registers
constexpr int wide = 2 * vec_lanes;                     // pixels of a tile

int round_up(int value, int unit) { return (value + unit - 1) / unit * unit; }

// The input as the tiles read it: padded, and with the columns of each stride phase
// side by side, so that neighbouring outputs always read neighbouring inputs. Rows
// are long enough for whole tiles.
struct phased_layout {
  // With a 5-wide kernel, stride 2, 20 outputs and tiles of 16, a phase has 4 / 2 + 1 + 32 = 35
  // columns and a row 70.
  explicit phased_layout(const conv_f32_args& a)
      : phase((a.kernel_w - 1) * a.dilation_w / a.stride_w + 1 + round_up(a.out_w, wide)),
        row(phase * a.stride_w),
        rows((a.out_h - 1) * a.stride_h + (a.kernel_h - 1) * a.dilation_h + 1),
        plane(int64_t{row} * rows) {}

  int phase, row, rows;
  int64_t plane;
};

int tap_count(const conv_f32_args& a) { return a.kernel_h * a.kernel_w; }

// 1x1 windows read the input as it lies, as one long row.
bool reads_in_place(const conv_f32_args& a) {
  return !a.depthwise && tap_count(a) == 1 && a.stride_h == 1 && a.stride_w == 1 &&
         a.pad_top == 0 && a.pad_left == 0 && a.in_h == a.out_h && a.in_w == a.out_w;
}

void fill_phases(const conv_f32_args& a, const phased_layout& layout, const float* plane,
                 float* out) {
  // The copies below touch just the places inside the input, so the padding is what stays zero
  // from here.
  std::memset(out, 0, layout.plane * sizeof(float));
  const int first = std::max(0, a.pad_top);
  const int end = std::min(layout.rows, a.pad_top + a.in_h);
  for (int y = first; y < end; ++y) {
    const float* from = plane + int64_t{y - a.pad_top} * a.in_w;
    float* to = out + int64_t{y} * layout.row;
    for (int p = 0; p < a.stride_w; ++p) {
      // Padded column x * stride + p of this phase is input column ... - pad_left.
      int x = std::max(0, (a.pad_left - p + a.stride_w - 1) / a.stride_w);
      // With pad_left 2, stride 3 and in_w 8, phase 0 starts at x = 1 with column 1 and copies
      // columns 1, 4 and 7; phase 2 starts at x = 0 and copies 0, 3 and 6.
      int column = x * a.stride_w + p - a.pad_left;
      const int count = std::min(layout.phase - x, (a.in_w - column + a.stride_w - 1) / a.stride_w);
      float* phase = to + p * layout.phase + x;
      if (a.stride_w == 1) {
        // A negative count, as when pad_left exceeds the phase, would turn into a huge size for
        // memcpy.
        if (count > 0) std::memcpy(phase, from + column, count * sizeof(float));
        continue;
      }
      for (x = 0; x < count; ++x, column += a.stride_w) phase[x] = from[column];
    }
  }
}

// What a tile reads: for each channel and tap a run of pixels.
struct tile_source {
  const float* input;
  int64_t plane;
  int channels;
  const int* taps;  // offsets of the window's places
  int tap_count;
};

// `channels` outputs of vectors * vec_lanes pixels, of which `pixels` are stored.
// The weights of each place lie side by side, an output channel each.
template <int channels, int vectors>
void tile(const tile_source& in, const float* weights, const float* bias, float* output,
          int64_t out_plane, int pixels) {
  vec_f32 sums[channels][vectors];
  unrolled<channels>([&](auto o) {
    unrolled<vectors>([&](auto v) { sums[o][v] = vec_all(bias ? bias[o] : 0); });
  });
  const float* w = weights;
  for (int c = 0; c < in.channels; ++c) {
    const float* plane = in.input + c * in.plane;
    for (int t = 0; t < in.tap_count; ++t, w += channels) {
      const float* from = plane + in.taps[t];
      vec_f32 x[vectors];
      // Loads whole vectors even when fewer pixels are stored, so the source must be readable to
      // the end of the tile. The rounded phase length and the copied last tile provide for that.
      unrolled<vectors>([&](auto v) { x[v] = vec_load(from + v * vec_lanes); });
      unrolled<channels>([&](auto o) {
        const vec_f32 factor = vec_all(w[o]);
        unrolled<vectors>([&](auto v) { sums[o][v] = vec_fma(x[v], factor, sums[o][v]); });
      });
    }
  }
  unrolled<channels>([&](auto o) {
    float* to = output + o * out_plane;
    if (pixels == vectors * vec_lanes) {
      unrolled<vectors>([&](auto v) { vec_store(to + v * vec_lanes, sums[o][v]); });
    } else {
      // Storing whole vectors would run into the next row or past the end of the output, so a
      // partial tile goes through a buffer.
      float rest[vectors * vec_lanes];
      unrolled<vectors>([&](auto v) { vec_store(rest + v * vec_lanes, sums[o][v]); });
      std::memcpy(to, rest, pixels * sizeof(float));
    }
  });
}

// One row of `channels` outputs.
template <int channels>
void tile_row(const tile_source& in, const float* weights, const float* bias, float* output,
              int64_t out_plane, int width) {
  tile_source at = in;
  int x = 0;
  // With 8 lanes, a width of 27 takes two wide tiles, the second storing 11 pixels; a width of 20
  // takes a wide one and then a single vector that stores 4. A width of 0 does nothing.
  for (; width - x > vec_lanes; x += wide) {
    at.input = in.input + x;
    tile<channels, 2>(at, weights, bias, output + x, out_plane, std::min(width - x, wide));
  }
  if (x < width) {
    at.input = in.input + x;
    tile<channels, 1>(at, weights, bias, output + x, out_plane, width - x);
  }
}

using row_function = void (*)(const tile_source&, const float*, const float*, float*, int64_t, int);

template <int channels>
row_function find_row(int wanted) {
  // Turns a run-time count into a template argument by counting down: with blocks of 6, a wanted 4
  // passes 6 and 5 and ends at tile_row<4>.
  if constexpr (channels > 1) {
    if (wanted < channels) return find_row<channels - 1>(wanted);
  }
  return tile_row<channels>;
}

// Rows of `width` outputs, `in_row` elements apart in the input.
struct row_grid {
  int rows, width;
  int64_t in_row;
};

// Room for the weights of one block of output channels.
uint64_t packed_weights(const conv_f32_args& a) {
  // Interleaving a single channel changes nothing, so depthwise weights are read where they lie.
  return a.depthwise ? 0 : uint64_t(block_channels) * a.in_channels * tap_count(a);
}

void convolve(const conv_f32_args& a, const tile_source& source, const row_grid& grid,
              const float* weights, const float* bias, float* output, float* packed) {
  const int64_t places = int64_t{source.channels} * source.tap_count;
  for (int o = 0; o < a.out_channels; o += block_channels) {
    const int count = std::min(a.out_channels - o, block_channels);
    const float* block = weights + o * places;
    for (int64_t i = 0; i < places; ++i) {
      // Three places of two channels, a0 a1 a2 b0 b1 b2, become a0 b0 a1 b1 a2 b2. The step is
      // count and not block_channels, because a smaller last block is read by a tile of just that
      // many channels.
      for (int k = 0; k < count; ++k) packed[i * count + k] = block[k * places + i];
    }
    const row_function row = find_row<block_channels>(count);
    for (int y = 0; y < grid.rows; ++y) {
      tile_source at = source;
      at.input = source.input + y * grid.in_row;
      row(at, packed, bias ? bias + o : nullptr, output + o * a.out_plane + int64_t{y} * grid.width,
          a.out_plane, grid.width);
    }
  }
}

}  // namespace

uint64_t conv_f32_scratch_bytes(const conv_f32_args& a) {
  const uint64_t weights = packed_weights(a) * sizeof(float);
  if (reads_in_place(a)) return weights + uint64_t(a.in_channels) * wide * sizeof(float);
  const phased_layout layout(a);
  const int planes = a.depthwise ? 1 : a.in_channels;
  // Offsets are counted in ints here but stepped over in floats by conv_f32(), which agrees while
  // both take four bytes.
  return weights + round_up(tap_count(a), 16) * sizeof(int) +
         uint64_t(planes) * layout.plane * sizeof(float);
}

void conv_f32(const conv_f32_args& a, void* scratch) {
  auto* packed = static_cast<float*>(scratch);
  float* rest = packed + packed_weights(a);
  if (reads_in_place(a)) {
    constexpr int no_offset[] = {0};
    // An input of fewer pixels than a tile makes whole 0: the first convolve() then stores nothing
    // and the tail does all the work.
    const int pixels = a.out_h * a.out_w, whole = pixels / wide * wide;
    const tile_source body = {a.input, a.in_plane, a.in_channels, no_offset, 1};
    convolve(a, body, {1, whole, 0}, a.weights, a.bias, a.output, packed);
    if (whole == pixels) return;
    // The last tile reads a copy: the input may end right behind its last pixel.
    for (int c = 0; c < a.in_channels; ++c) {
      std::memcpy(rest + c * wide, a.input + c * a.in_plane + whole,
                  (pixels - whole) * sizeof(float));
    }
    // Channels of the copy lie a tile apart. What follows the copied pixels is computed on too,
    // but not stored.
    const tile_source tail = {rest, wide, a.in_channels, no_offset, 1};
    convolve(a, tail, {1, pixels - whole, 0}, a.weights, a.bias, a.output + whole, packed);
    return;
  }

  const phased_layout layout(a);
  auto* taps = reinterpret_cast<int*>(rest);
  auto* planes = rest + round_up(tap_count(a), 16);
  for (int ky = 0, t = 0; ky < a.kernel_h; ++ky) {
    for (int kx = 0; kx < a.kernel_w; ++kx, ++t) {
      const int column = kx * a.dilation_w;
      // The padded column that output x needs lies x places after this offset: with stride 2 and a
      // phase of 35, column 3 of the first row gives 35 + 1 = 36.
      taps[t] =
          ky * a.dilation_h * layout.row + column % a.stride_w * layout.phase + column / a.stride_w;
    }
  }
  const int64_t in_row = int64_t{layout.row} * a.stride_h;
  if (a.depthwise) {
    const tile_source source = {planes, 0, 1, taps, tap_count(a)};
    for (int c = 0; c < a.out_channels; ++c) {
      // Each channel overwrites the single plane, so its rows must be finished before the next
      // fill. Output channel c reads input channel c alone.
      fill_phases(a, layout, a.input + c * a.in_plane, planes);
      for (int y = 0; y < a.out_h; ++y) {
        tile_source at = source;
        at.input = planes + y * in_row;
        tile_row<1>(at, a.weights + int64_t{c} * tap_count(a), a.bias ? a.bias + c : nullptr,
                    a.output + c * a.out_plane + int64_t{y} * a.out_w, a.out_plane, a.out_w);
      }
    }
    return;
  }
  for (int c = 0; c < a.in_channels; ++c) {
    fill_phases(a, layout, a.input + c * a.in_plane, planes + c * layout.plane);
  }
  const tile_source source = {planes, layout.plane, a.in_channels, taps, tap_count(a)};
  convolve(a, source, {a.out_h, a.out_w, in_row}, a.weights, a.bias, a.output, packed);
}
