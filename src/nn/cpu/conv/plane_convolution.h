// Convolves planes with one kind of arithmetic. Strips of rows, whose inputs stay in the
// processor's cache, serve all output channels in turn.
#pragma once

#include "nn/cpu/conv/half_sums.h"
#include "nn/cpu/conv/one_pixel.h"
#include "nn/cpu/conv/packed_weights.h"
#include "nn/cpu/conv/planes.h"
#include "nn/cpu/conv/windows.h"

// Every step-th element; the compiler makes vector code where it knows the step.
template <typename Arithmetic, int step = 0, typename Element>
void copy_every(int runtime_step, const Element* from, int count, typename Arithmetic::value* to) {
  if constexpr (step == 1 && std::is_same_v<Element, typename Arithmetic::value>) {
    std::memcpy(to, from, count * sizeof(Element));
  } else {
    const int64_t distance = step ? step : runtime_step;
    for (int x = 0; x < count; ++x) to[x] = Arithmetic::from_element(from[x * distance]);
  }
}

// Finished rows of floats already lie where they belong.
struct float_sink {
  float* row(int channel, int y) { return output + channel * plane + y * pitch; }
  void finish(int, int, int) {}

  float* output;
  int64_t plane, pitch;
};

// Others are converted a row at a time.
template <typename Element, typename Arithmetic>
struct converting_sink {
  using Value = typename Arithmetic::value;

  Value* row(int, int) { return sums; }
  void finish(int channel, int count, int y) {
    for (int k = 0; k < count; ++k) {
      const Value* from = sums + k * plane;
      Element* to = args.output + (channel + k) * args.out_plane + (first_row + y) * args.out_row;
      if constexpr (std::is_same_v<Element, uint8_t>) {
        args.quantised.convert(channel + k, from, args.out_w, to);
      } else {
        for (int x = 0; x < args.out_w; ++x) to[x] = Arithmetic::to_element(from[x]);
      }
    }
  }

  const conv_args<Element>& args;
  Value* sums;
  int64_t plane;  // of the sums
  int first_row;
};

template <typename Element, typename Arithmetic>
class plane_convolution {
 public:
  using Value = typename Arithmetic::value;

  explicit plane_convolution(const conv_args<Element>& args)
      : a(args),
        taps(a.kernel_h * a.kernel_w),
        channels(a.depthwise ? 1 : a.in_channels),
        phase((a.kernel_w - 1) * a.dilation_w / a.stride_w + 1 +
              static_cast<int>(round_up(a.out_w, wide_tile<Value>))),
        phases(std::min(a.stride_w, (a.kernel_w - 1) * a.dilation_w + 1)),
        row(int64_t{phase} * phases),
        strip(find_strip()),
        rows((strip - 1) * a.stride_h + (a.kernel_h - 1) * a.dilation_h + 1),
        plane(row * rows) {}

  uint64_t scratch_bytes() const {
    if (plane > INT32_MAX) return UINT64_MAX;
    const uint64_t count =
        tap_room() + weight_count() +
        (reads_in_place() ? int64_t{a.in_channels} * wide_tile<Value>
                          : sum_count() + channels * plane + 2 * wide_tile<Value>);
    return count > INT64_MAX / sizeof(Value) ? UINT64_MAX : count * sizeof(Value);
  }

  void run(void* scratch) {
    offsets = static_cast<int*>(scratch);
    packed = static_cast<Value*>(scratch) + tap_room();
    Value* rest = packed + weight_count();
    if constexpr (is_float) {
      if (a.out_h == 1 && a.out_w == 1 && reads_in_place() && a.order == weight_order::plain) {
        return sum_one_pixel(a.input, a.in_plane, a.in_channels, a.weights, a.bias, a.out_channels,
                             a.output, a.out_plane, rest);
      }
    }
    if (!a.depthwise) pack_all_weights();
    if constexpr (is_float) {
      if (reads_in_place()) return run_in_place(rest);
    }
    sums = rest;
    planes = sums + sum_count();
    fill_offsets();
    if (a.depthwise) return run_depthwise();
    for (int y = 0; y < a.out_h; y += strip) {
      const int count = std::min(strip, a.out_h - y);
      for (int c = 0; c < a.in_channels; ++c) {
        fill_phases(a.input + c * a.in_plane, y * a.stride_h, planes + c * plane, true);
      }
      sum({planes, plane, a.in_channels, offsets, taps}, y, count);
    }
  }

 private:
  static constexpr bool is_float = std::is_same_v<Element, float>;

  // How many rows of outputs are made at a time.
  int find_strip() const {
    if (a.depthwise) return a.out_h;
    constexpr int64_t cached = 3 << 17;  // bytes
    const int64_t row_bytes = row * channels * static_cast<int64_t>(sizeof(Value));
    // Neighbouring strips share inputs, which shouldn't be most of their work.
    const int shared = (a.kernel_h - 1) * a.dilation_h;
    const int64_t fitting = (cached / row_bytes - shared) / a.stride_h;
    return static_cast<int>(
        std::clamp<int64_t>(fitting, std::min(shared / a.stride_h + 1, a.out_h), a.out_h));
  }

  // 1x1 windows read floats as they lie, as one long row.
  bool reads_in_place() const {
    return is_float && !a.depthwise && taps == 1 && a.stride_h == 1 && a.stride_w == 1 &&
           a.pad_top == 0 && a.pad_left == 0 && a.in_h == a.out_h && a.in_w == a.out_w;
  }
  int64_t weight_count() const {
    return int64_t{a.depthwise ? 1 : a.out_channels} * channels * taps;
  }
  int64_t sum_count() const { return is_float ? 0 : int64_t{block_channels} * a.out_w; }
  int64_t tap_room() const {
    return round_up(taps, 16) * static_cast<int64_t>(sizeof(int)) /
           static_cast<int64_t>(sizeof(Value));
  }

  Value weight(const weight_reader& place, int channel, int i) const {
    const Element value = a.weights[place(channel, i)];
    if constexpr (std::is_same_v<Element, uint8_t>) {
      const int k = a.quantised.per_channel ? channel : 0;
      return static_cast<Value>(value - static_cast<int16_t>(a.quantised.weight_zeros[k]));
    } else {
      return Arithmetic::from_element(value);
    }
  }
  weight_reader reader() const {
    return {a.order, sizeof(Element) == 2, a.out_channels, channels, taps};
  }
  void pack_all_weights() {
    const weight_reader place = reader();
    pack_weights(
        a.out_channels, channels * taps, a.halves ? half_channels : block_channels,
        [&](int channel, int i) { return weight(place, channel, i); }, packed);
  }
  Value bias(int channel) const {
    if (!a.bias) return Value{};
    if constexpr (std::is_same_v<Element, uint8_t>) {
      return static_cast<Value>(a.bias[channel]);
    } else {
      return Arithmetic::from_element(a.bias[channel]);
    }
  }

  // `count` rows of all output channels, from row y on.
  void sum(const window_source<Value>& source, int y, int count) {
    const row_grid grid = {count, a.out_w, row * a.stride_h};
    const auto start = [&](int channel) { return bias(channel); };
    if constexpr (std::is_same_v<Element, f16>) {
      if (a.halves) {
        return sum_halves<Arithmetic>(
            *a.halves, source, grid, packed, start,
            {a.output, a.out_plane, a.out_row, 0, a.out_channels, a.out_channels, y, a.out_h});
      }
    }
    if constexpr (is_float) {
      sum_windows<Arithmetic>(source, grid, a.out_channels, packed, start,
                              float_sink{a.output + y * a.out_row, a.out_plane, a.out_row});
    } else {
      sum_windows<Arithmetic>(source, grid, a.out_channels, packed, start,
                              converting_sink<Element, Arithmetic>{a, sums, a.out_w, y});
    }
  }

  // Planes one by one. What lies around them is filled in for the first only.
  void run_depthwise() {
    const weight_reader place = reader();
    const row_grid grid = {a.out_h, a.out_w, row * a.stride_h};
    for (int c = 0; c < a.out_channels; ++c) {
      fill_phases(a.input + c * a.in_plane, 0, planes, c == 0 || a.outside != border::constant);
      for (int t = 0; t < taps; ++t) packed[t] = weight(place, c, t);
      const Value start = bias(c);
      if constexpr (std::is_same_v<Element, f16>) {
        if (a.halves) {
          sum_halves<Arithmetic>(
              *a.halves, {planes, 0, 1, offsets, taps}, grid, packed, [&](int) { return start; },
              {a.output, a.out_plane, a.out_row, c, 1, a.out_channels, 0, a.out_h});
          continue;
        }
      }
      const bool is_3x3 = a.kernel_h == 3 && a.kernel_w == 3;
      if constexpr (is_float) {
        if (is_3x3) {
          sum_3x3<Arithmetic>(planes, grid.in_row, offsets, packed, start,
                              a.output + c * a.out_plane, a.out_row, a.out_h, a.out_w);
          continue;
        }
      }
      for (int y = 0; y < a.out_h; ++y) {
        const Value* from = planes + y * grid.in_row;
        Value* result = sums;
        if constexpr (is_float) result = a.output + c * a.out_plane + y * a.out_row;
        if (is_3x3) {
          sum_3x3<Arithmetic>(from, 0, offsets, packed, start, result, 0, 1, a.out_w);
        } else {
          sum_row<Arithmetic, 1>({from, 0, 1, offsets, taps}, packed, &start, result, 0, a.out_w);
        }
        if constexpr (!is_float) {
          converting_sink<Element, Arithmetic>{a, sums, 0, y}.finish(c, 1, 0);
        }
      }
    }
  }

  void run_in_place(Value* tail) {
    constexpr int no_offset[] = {0};
    constexpr int tile = wide_tile<Value>;
    const int pixels = a.out_h * a.out_w, whole = pixels / tile * tile;
    // So many at a time that they stay in the cache for all output channels.
    const int part = std::max(65536 / a.in_channels / tile, 1) * tile;
    const auto sum_part = [&](const Value* from, int64_t in_plane, int first, int count) {
      sum_windows<Arithmetic>(
          {from, in_plane, a.in_channels, no_offset, 1}, {1, count, 0}, a.out_channels, packed,
          [&](int channel) { return bias(channel); }, float_sink{a.output + first, a.out_plane, 0});
    };
    for (int p = 0; p < whole; p += part) {
      sum_part(a.input + p, a.in_plane, p, std::min(part, whole - p));
    }
    if (whole == pixels) return;
    // The last tile reads a copy: the input may end right behind its last pixel.
    for (int c = 0; c < a.in_channels; ++c) {
      std::memcpy(tail + c * tile, a.input + c * a.in_plane + whole,
                  (pixels - whole) * sizeof(Value));
    }
    sum_part(tail, tile, whole, pixels - whole);
  }

  void fill_offsets() {
    for (int ky = 0, t = 0; ky < a.kernel_h; ++ky) {
      for (int kx = 0; kx < a.kernel_w; ++kx, ++t) {
        const int column = kx * a.dilation_w;
        offsets[t] = static_cast<int>(ky * a.dilation_h * row + column % a.stride_w * phase +
                                      column / a.stride_w);
      }
    }
  }

  // Copies rows of a plane, from `top` of the windows' on, the way tiles read them: with
  // their border, and the columns of each stride phase side by side, so that neighbouring
  // outputs always read neighbouring inputs. Rows are long enough for whole tiles.
  void fill_phases(const Element* from, int top, Value* to, bool with_border) const {
    for (int p = 0; p < phases; ++p) fill_phase(from, top, p, to + p * phase, with_border);
  }

  void fill_phase(const Element* from, int top, int first, Value* to, bool with_border) const {
    const int step = a.stride_w;
    const int before = std::clamp((a.pad_left - first + step - 1) / step, 0, phase);
    const int column = before * step + first - a.pad_left;
    const int inside = std::clamp((a.in_w - column + step - 1) / step, 0, phase - before);
    const auto copy = step == 1   ? copy_every<Arithmetic, 1, Element>
                      : step == 2 ? copy_every<Arithmetic, 2, Element>
                                  : copy_every<Arithmetic, 0, Element>;
    if (!with_border) {
      const int begin = std::clamp(a.pad_top - top, 0, rows);
      const int end = std::clamp(a.in_h + a.pad_top - top, begin, rows);
      for (int y = begin; y < end; ++y) {
        copy(step, from + (top + y - a.pad_top) * a.in_row + column, inside, to + y * row + before);
      }
      return;
    }
    for (int y = 0; y < rows; ++y, to += row) {
      const int place = border_place(a.outside, top + y - a.pad_top, a.in_h);
      if (place < 0 || place >= a.in_h) {
        std::fill_n(to, phase, Arithmetic::from_element(a.constant));
        continue;
      }
      const Element* line = from + place * a.in_row;
      copy(step, line + column, inside, to + before);
      fill_border(line, first, 0, before, to);
      fill_border(line, first, before + inside, phase, to);
    }
  }

  void fill_border(const Element* line, int first, int from, int end, Value* to) const {
    if (a.outside == border::constant) {
      std::fill(to + from, to + end, Arithmetic::from_element(a.constant));
      return;
    }
    for (int x = from; x < end; ++x) {
      const int column = border_place(a.outside, x * a.stride_w + first - a.pad_left, a.in_w);
      to[x] = Arithmetic::from_element(column < 0 || column >= a.in_w ? a.constant : line[column]);
    }
  }

  const conv_args<Element>& a;
  const int taps, channels;  // channels that a sum takes
  const int phase, phases;   // columns of a stride phase, and how many there are
  const int64_t row;         // columns of all phases
  const int strip, rows;     // output rows at a time, and the input rows that they see
  const int64_t plane;
  Value *packed = nullptr, *sums = nullptr, *planes = nullptr;
  int* offsets = nullptr;
};
