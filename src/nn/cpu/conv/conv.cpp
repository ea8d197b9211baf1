/*
 * Computes convolutions of floats, 16-bit floats and quantised bytes in scratch memory that the
 * caller provides. The constructor derives the layout of a padded copy of the input,
 * scratch_bytes() sizes it, and run() cuts the scratch into packed weights, sums, offsets and
 * planes. Once planes are filled, sum() passes them on with the weights: floats go straight to the
 * output, other elements through a row of sums, and 16-bit floats with a.halves set to sum_halves.
 * 1x1 windows over floats skip the copy and read the input where it lies.
 */
#include "nn/cpu/conv/conv.h"

#include "nn/cpu/conv/half_orders.h"
#include "nn/cpu/conv/packed_weights.h"
#include "nn/cpu/conv/windows.h"

namespace {

template <typename Element>
using arithmetic_of = std::conditional_t<
    std::is_same_v<Element, float>, float_arithmetic,
    std::conditional_t<std::is_same_v<Element, f16>, half_arithmetic, integer_arithmetic>>;

// Every step-th element; the compiler makes vector code where it knows the step.
template <int step = 0, typename Element, typename Value>
void copy_every(int runtime_step, const Element* from, int count, Value* to) {
  // A template step of 0 stands for a distance known at run time alone.
  const int64_t distance = step ? step : runtime_step;
  for (int x = 0; x < count; ++x) to[x] = static_cast<Value>(from[x * distance]);
}

// Finished rows of floats already lie where they belong.
struct float_sink {
  float* row(int channel, int y) { return output + channel * plane + y * pitch; }
  void finish(int, int, int) {}

  float* output;
  int64_t plane, pitch;
};

// Others are converted a row at a time.
template <typename Element>
struct converting_sink {
  using Value = typename arithmetic_of<Element>::value;

  // Each row of a block reuses the same sums, whatever its channel and y, so finish() must convert
  // them before the next row begins.
  Value* row(int, int) { return sums; }
  void finish(int channel, int count, int y) {
    for (int k = 0; k < count; ++k) {
      const Value* from = sums + k * plane;
      Element* to = args.output + (channel + k) * args.out_plane + y * args.out_row;
      for (int x = 0; x < args.out_w; ++x) {
        if constexpr (std::is_same_v<Element, uint8_t>) {
          // The output pointer has already been moved to the first channel by sum(), but the
          // quantised parameters go by the channel's number in the whole output, hence
          // first_channel.
          to[x] = args.quantised(first_channel + channel + k, static_cast<int32_t>(from[x]));
        } else {
          to[x] = from[x];
        }
      }
    }
  }

  const conv_args<Element>& args;
  Value* sums;
  int64_t plane;  // of the sums
  int first_channel = 0;
};

template <typename Element, typename Arithmetic = arithmetic_of<Element>>
class convolution {
 public:
  using Value = typename Arithmetic::value;
  static constexpr bool quantised = std::is_same_v<Element, uint8_t>;

  // With a 3-wide kernel, stride 2, 10 outputs and tiles of 16, a phase has 2 / 2 + 1 + 16 = 18
  // columns. A kernel narrower than the stride leaves some phases unread: a 1-wide one with stride
  // 2 gets a single phase.
  explicit convolution(const conv_args<Element>& args)
      : a(args),
        taps(a.kernel_h * a.kernel_w),
        phase((a.kernel_w - 1) * a.dilation_w / a.stride_w + 1 +
              static_cast<int>(round_up(a.out_w, wide_tile))),
        phases(std::min(a.stride_w, (a.kernel_w - 1) * a.dilation_w + 1)),
        row(phase * phases),
        rows((a.out_h - 1) * a.stride_h + (a.kernel_h - 1) * a.dilation_h + 1),
        plane(int64_t{row} * rows) {}

  uint64_t scratch_bytes() const {
    const int64_t channels = a.depthwise ? 1 : a.in_channels;
    // Offsets within a plane are ints, so a larger plane is refused with UINT64_MAX, as is a byte
    // count past INT64_MAX.
    if (plane > INT32_MAX) return UINT64_MAX;
    const uint64_t count = packed_count() + (reads_in_place() ? channels * wide_tile
                                                              : sum_count() + tap_room() +
                                                                    channels * plane + vec_lanes);
    return count > INT64_MAX / sizeof(Value) ? UINT64_MAX : count * sizeof(Value);
  }

  // Has to cut the scratch into the same parts that scratch_bytes() counts; a change to one needs
  // the same change in the other.
  void run(void* scratch) {
    packed = static_cast<Value*>(scratch);
    Value* rest = packed + packed_count();
    if constexpr (std::is_same_v<Element, float>) {
      if (reads_in_place()) return run_in_place(rest);
    }
    sums = rest;
    // The ints borrow room that is counted in Values, so a Value may not be narrower than an int.
    offsets = reinterpret_cast<int*>(sums + sum_count());
    Value* planes = sums + sum_count() + tap_room();
    fill_offsets();
    const row_grid grid = {a.out_h, a.out_w, int64_t{row} * a.stride_h};
    if (a.depthwise) {
      for (int c = 0; c < a.out_channels; ++c) {
        // One plane serves all channels in turn and is refilled before each sum; output channel c
        // reads input channel c alone.
        fill_phases(a.input + c * a.in_plane, planes);
        sum({planes, 0, 1, offsets, taps}, grid, c, 1);
      }
      return;
    }
    for (int c = 0; c < a.in_channels; ++c) {
      fill_phases(a.input + c * a.in_plane, planes + c * plane);
    }
    sum({planes, plane, a.in_channels, offsets, taps}, grid, 0, a.out_channels);
  }

 private:
  // 1x1 windows read floats as they lie, as one long row.
  bool reads_in_place() const {
    // With 1x1 windows and stride 1, equal extents and no padding at the top and left leave none
    // at the bottom and right either.
    return std::is_same_v<Element, float> && !a.depthwise && taps == 1 && a.stride_h == 1 &&
           a.stride_w == 1 && a.pad_top == 0 && a.pad_left == 0 && a.in_h == a.out_h &&
           a.in_w == a.out_w;
  }
  int64_t packed_count() const {
    return int64_t{block_channels} * (a.depthwise ? 1 : a.in_channels) * taps;
  }
  int64_t sum_count() const {
    return std::is_same_v<Element, float> ? 0 : int64_t{block_channels} * a.out_w;
  }
  int64_t tap_room() const { return round_up(taps, 16); }

  // Output channels from `first` on; depthwise ones come one by one.
  void sum(const window_source<Value>& source, const row_grid& grid, int first, int count) {
    const auto bias = [&](int channel) -> Value {
      return a.bias ? static_cast<Value>(a.bias[first + channel]) : 0;
    };
    const weight_reader place(a.order, sizeof(Element) == 2, a.out_channels,
                              a.depthwise ? 1 : a.in_channels, taps);
    const auto weight = [&](int channel, int i) -> Value {
      const Element value = a.weights[place(first + channel, i)];
      if constexpr (quantised) {
        const int k = a.quantised.per_channel ? first + channel : 0;
        // A weight below its zero point wraps: 3 - 10 becomes 2^32 - 7. The sum modulo 2^32 is
        // still right when finish() reads it as int32_t, as long as the true sum fits there.
        return static_cast<Value>(value - static_cast<int16_t>(a.quantised.weight_zeros[k]));
      } else {
        return value;
      }
    };
    if constexpr (std::is_same_v<Element, f16>) {
      if (a.halves) {
        // This path packs the weights of one output channel at a time and returns before a sink is
        // made.
        const int places = source.channels * taps;
        for (int c = 0; c < count; ++c) {
          for (int i = 0; i < places; ++i) packed[i] = weight(c, i);
          sum_halves(*a.halves, source, grid,
                     {first + c, a.out_channels, packed, bias(c),
                      a.output + (first + c) * a.out_plane, a.out_row});
        }
        return;
      }
    }
    if constexpr (std::is_same_v<Element, float>) {
      sum_windows<Arithmetic>(source, grid, count, weight, bias,
                              float_sink{a.output + first * a.out_plane, a.out_plane, a.out_row},
                              packed);
    } else {
      // The sink keeps a reference, so this shifted copy has to live until sum_windows returns.
      auto args = a;
      args.output += first * a.out_plane;
      sum_windows<Arithmetic>(source, grid, count, weight, bias,
                              converting_sink<Element>{args, sums, a.out_w, first}, packed);
    }
  }

  void run_in_place(Value* tail) {
    constexpr int no_offset[] = {0};
    const int pixels = a.out_h * a.out_w, whole = pixels / wide_tile * wide_tile;
    // So many at a time that they stay in the cache for all output channels.
    const int part = std::max(65536 / a.in_channels / wide_tile, 1) * wide_tile;
    // sum() writes from a.output, so the member itself is moved along and stays moved: an object
    // serves one run.
    Element* const output = a.output;
    for (int p = 0; p < whole; p += part) {
      a.output = output + p;
      sum({a.input + p, a.in_plane, a.in_channels, no_offset, 1}, {1, std::min(part, whole - p), 0},
          0, a.out_channels);
    }
    if (whole == pixels) return;
    // The last tile reads a copy: the input may end right behind its last pixel.
    for (int c = 0; c < a.in_channels; ++c) {
      std::memcpy(tail + c * wide_tile, a.input + c * a.in_plane + whole,
                  (pixels - whole) * sizeof(Value));
    }
    a.output = output + whole;
    sum({tail, wide_tile, a.in_channels, no_offset, 1}, {1, pixels - whole, 0}, 0, a.out_channels);
  }

  void fill_offsets() {
    for (int ky = 0, t = 0; ky < a.kernel_h; ++ky) {
      for (int kx = 0; kx < a.kernel_w; ++kx, ++t) {
        const int column = kx * a.dilation_w;
        // Output x reads padded column x * stride_w + column, which lies x places after this
        // offset. With stride 2 and a phase of 18, columns 0, 1 and 2 of the first row give 0, 18
        // and 1.
        offsets[t] = ky * a.dilation_h * row + column % a.stride_w * phase + column / a.stride_w;
      }
    }
  }

  // Copies a plane the way tiles read it: with its border, and the columns of each
  // stride phase side by side, so that neighbouring outputs always read neighbouring
  // inputs. Rows are long enough for whole tiles.
  void fill_phases(const Element* from, Value* to) const {
    for (int p = 0; p < phases; ++p) fill_phase(from, p, to + p * phase);
  }

  void fill_phase(const Element* from, int first, Value* to) const {
    const int step = a.stride_w;
    // Both divisions round up. With pad_left 1, stride 2 and in_w 7, phase 0 has one border place
    // and then columns 1, 3 and 5; phase 1 has none and takes 0, 2, 4 and 6. The clamps keep the
    // counts within the phase when the padding or the input is longer than what the tiles read.
    const int before = std::clamp((a.pad_left - first + step - 1) / step, 0, phase);
    const int column = before * step + first - a.pad_left;
    const int inside = std::clamp((a.in_w - column + step - 1) / step, 0, phase - before);
    const auto copy = step == 1   ? copy_every<1, Element, Value>
                      : step == 2 ? copy_every<2, Element, Value>
                                  : copy_every<0, Element, Value>;
    for (int y = 0; y < rows; ++y, to += row) {
      const int place = border_place(a.outside, y - a.pad_top, a.in_h);
      // A constant border gives -1 here, and a mirrored one that reaches past the far edge gives a
      // place outside the input; both make a whole row of the constant.
      if (place < 0 || place >= a.in_h) {
        std::fill_n(to, phase, static_cast<Value>(a.constant));
        continue;
      }
      const Element* line = from + place * a.in_row;
      fill_border(line, first, 0, before, to);
      copy(step, line + column, inside, to + before);
      fill_border(line, first, before + inside, phase, to);
    }
  }

  void fill_border(const Element* line, int first, int from, int end, Value* to) const {
    if (a.outside == border::constant) {
      std::fill(to + from, to + end, static_cast<Value>(a.constant));
      return;
    }
    for (int x = from; x < end; ++x) {
      const int column = border_place(a.outside, x * a.stride_w + first - a.pad_left, a.in_w);
      to[x] = static_cast<Value>(column < 0 || column >= a.in_w ? a.constant : line[column]);
    }
  }

  conv_args<Element> a;
  const int taps;
  // Members are initialised in the order of declaration: row needs phase and phases, and plane
  // needs row and rows, so they must stay in this order.
  const int phase, phases, row;  // columns of a stride phase, how many, and all of them
  const int rows;
  const int64_t plane;
  Value *packed = nullptr, *sums = nullptr;
  int* offsets = nullptr;
};

}  // namespace

template <typename Element>
uint64_t conv_scratch_bytes(const conv_args<Element>& args) {
  // Counted with the default arithmetic even where convolve() picks the native one, whose Value
  // therefore may not need more room.
  return convolution<Element>(args).scratch_bytes();
}

template <typename Element>
void convolve(const conv_args<Element>& args, void* scratch) {
  if constexpr (std::is_same_v<Element, f16>) {
    if (cpu_computes_halves()) return convolution<f16, native_half_arithmetic>(args).run(scratch);
  }
  convolution<Element>(args).run(scratch);
}

// The templates are defined in this source file, so other files can link just the element types
// instantiated here.
template uint64_t conv_scratch_bytes(const conv_args<float>&);
template uint64_t conv_scratch_bytes(const conv_args<f16>&);
template uint64_t conv_scratch_bytes(const conv_args<uint8_t>&);
template void convolve(const conv_args<float>&, void*);
template void convolve(const conv_args<f16>&, void*);
template void convolve(const conv_args<uint8_t>&, void*);
