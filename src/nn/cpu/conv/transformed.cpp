#include "nn/cpu/conv/transformed.h"

#include "nn/cpu/conv/arm_halves.h"
#include "nn/cpu/conv/windows.h"
#include "platform/memory.h"

namespace {

constexpr int places = 16;  // of a transformed block of 4 x 4

// Sums and differences round like the element type does.
template <typename Element>
struct transform_arithmetic : float_arithmetic {
  static float add(float a, float b) { return a + b; }
  static float subtract(float a, float b) { return a - b; }
};
template <>
struct transform_arithmetic<f16> : half_arithmetic {
  static float add(float a, float b) { return round_to_f16(a + b); }
  static float subtract(float a, float b) { return round_to_f16(a - b); }
};
template <>
struct transform_arithmetic<uint8_t> : integer_arithmetic {
  static uint32_t add(uint32_t a, uint32_t b) { return a + b; }
  static uint32_t subtract(uint32_t a, uint32_t b) { return a - b; }
};

// Four output channels lie side by side. Halves have eights first, with a last four
// where no more than that is left.
struct weight_places {
  weight_places(bool halves, int inputs, int outputs)
      : halves(halves),
        inputs(halves ? inputs : (inputs + 3) & ~3),
        outputs((outputs + 3) & ~3),
        eights((outputs + 3) / 8) {}

  int64_t count() const { return int64_t{places} * inputs * outputs; }
  int64_t operator()(int e, int channel, int input) const {
    if (!halves) {
      const int group = channel & ~3;
      return int64_t{e} * inputs * outputs + int64_t{group} * inputs + 4 * input + channel % 4;
    }
    if (channel < eights * 8) {
      return ((int64_t{e} * eights + channel / 8) * inputs + input) * 8 + channel % 8;
    }
    const int64_t section = int64_t{8} * places * inputs * eights;
    return section + (int64_t{e} * inputs + input) * 4 + channel % 8;
  }

  bool halves;
  int inputs, outputs, eights;
};

template <typename Element>
class transformed_convolution {
 public:
  using Arithmetic = transform_arithmetic<Element>;
  using Value = typename Arithmetic::value;
  static constexpr bool halves = std::is_same_v<Element, f16>;

  transformed_convolution(const conv_args<Element>& args,
                          const transformed_weight<Element>* weights)
      : a(args),
        weights(weights),
        order(sizeof(Element) == 2, a.in_channels, a.out_channels),
        columns((a.out_w + 1) / 2),
        blocks((a.out_h + 1) / 2 * columns),
        // Enough blocks at a time to make gathering the weights worth it.
        lines(std::min((a.out_h + 1) / 2, 256 / columns + 1)),
        pitch(round_up(columns * lines, wide_tile<Value>)) {}

  bool run() {
    if (!inputs.Allocate(places * a.in_channels * pitch) ||
        !sums.Allocate(places * a.out_channels * pitch) ||
        !packed.Allocate(int64_t{places} * a.out_channels * a.in_channels)) {
      return false;
    }
    for (int e = 0; e < places; ++e) {
      pack_weights(
          a.out_channels, a.in_channels, block_channels,
          [&](int channel, int i) { return static_cast<Value>(weights[order(e, channel, i)]); },
          packed.get() + int64_t{e} * a.out_channels * a.in_channels);
    }
    std::fill_n(inputs.get(), places * a.in_channels * pitch, Value{});
    for (int line = 0; 2 * line < a.out_h; line += lines) {
      const int count = std::min(lines, (a.out_h + 1) / 2 - line);
      for (int c = 0; c < a.in_channels; ++c) {
        for (int i = 0; i < count; ++i) transform_inputs(c, line + i, i * columns);
      }
      multiply(count * columns);
      for (int c = 0; c < a.out_channels; ++c) {
        for (int i = 0; i < count; ++i) transform_outputs(c, line + i, i * columns);
      }
    }
    return true;
  }

 private:
  struct sum_planes {
    Value* row(int channel, int) { return sums + channel * plane; }
    void finish(int, int, int) {}
    Value* sums;
    int64_t plane;
  };

  void transform_inputs(int channel, int line, int first) {
    const Element* source = a.input + channel * a.in_plane;
    const auto add = &Arithmetic::add, subtract = &Arithmetic::subtract;
    for (int block = 0; block < columns; ++block) {
      Value d[4][4], t[4][4];
      for (int i = 0; i < 4; ++i) {
        const int y = 2 * line + i - a.pad_top;
        for (int j = 0; j < 4; ++j) {
          const int x = 2 * block + j - a.pad_left;
          const bool inside = y >= 0 && y < a.in_h && x >= 0 && x < a.in_w;
          d[i][j] = static_cast<Value>(inside ? source[y * a.in_row + x] : a.constant);
        }
        t[i][0] = subtract(d[i][0], d[i][2]);
        t[i][1] = add(d[i][1], d[i][2]);
        t[i][2] = subtract(d[i][2], d[i][1]);
        t[i][3] = subtract(d[i][1], d[i][3]);
      }
      Value* to = inputs.get() + channel * pitch + first + block;
      const int64_t step = a.in_channels * pitch;
      for (int j = 0; j < 4; ++j) {
        to[j * step] = subtract(t[0][j], t[2][j]);
        to[(4 + j) * step] = add(t[1][j], t[2][j]);
        to[(8 + j) * step] = subtract(t[2][j], t[1][j]);
        to[(12 + j) * step] = subtract(t[1][j], t[3][j]);
      }
      if (!halves || line * columns + block < blocks / 8 * 8) continue;
      // Halves of the last blocks, fewer than eight, round in another order.
      constexpr int plus[] = {0, 1, 2, 1}, minus[] = {2, 2, 1, 3};
      for (const int j : {0, 2, 3}) {
        to[j * step] = subtract(d[0][plus[j]], add(d[0][minus[j]], t[2][j]));
        to[(12 + j) * step] = add(subtract(t[1][j], d[3][plus[j]]), d[3][minus[j]]);
      }
    }
  }

  // A convolution of 1 x 1 for every place of the blocks.
  void multiply(int count) {
    if constexpr (halves) {
      if (cpu_computes_halves()) return multiply_by<arm_half_products>(count);
    }
    multiply_by<Arithmetic>(count);
  }

  template <typename Products>
  void multiply_by(int count) {
    constexpr int no_offset[] = {0};
    for (int e = 0; e < places; ++e) {
      const window_source<Value> source = {inputs.get() + e * a.in_channels * pitch, pitch,
                                           a.in_channels, no_offset, 1};
      const Value* factors = packed.get() + int64_t{e} * a.out_channels * a.in_channels;
      sum_windows<Products>(
          source, {1, count, 0}, a.out_channels, factors, [](int) { return Value{}; },
          sum_planes{sums.get() + e * a.out_channels * pitch, pitch});
    }
  }

  void transform_outputs(int channel, int line, int first) {
    const auto add = &Arithmetic::add, subtract = &Arithmetic::subtract;
    const int64_t step = a.out_channels * pitch;
    for (int block = 0; block < columns; ++block) {
      const Value* m = sums.get() + channel * pitch + first + block;
      Value s[2][4];
      for (int j = 0; j < 4; ++j) {
        const Value middle = m[(4 + j) * step], low = m[(8 + j) * step];
        s[0][j] = add(add(m[j * step], middle), low);
        s[1][j] = subtract(middle, add(low, m[(12 + j) * step]));
      }
      for (int i = 0; i < 2 && 2 * line + i < a.out_h; ++i) {
        Element* to = a.output + channel * a.out_plane + (2 * line + i) * a.out_row + 2 * block;
        Value pair[2];
        if constexpr (halves) {
          join_bias(s[i], channel, line, block, pair);
        } else {
          pair[0] = add(add(s[i][0], s[i][1]), s[i][2]);
          pair[1] = subtract(s[i][1], add(s[i][2], s[i][3]));
        }
        for (int x = 0; x < std::min(2, a.out_w - 2 * block); ++x) store(to + x, pair[x], channel);
      }
    }
  }

  // Where the bias joins in depends on the vectors that blocks and channels fill.
  void join_bias(const Value (&s)[4], int channel, int line, int block, Value* pair) const {
    const auto add = &Arithmetic::add, subtract = &Arithmetic::subtract;
    const Value bias = a.bias ? static_cast<Value>(a.bias[channel]) : 0;
    const int place = line * columns + block, four = place / 4 * 4;
    const bool fills_four = four + 4 <= blocks;
    if (fills_four && channel < a.out_channels / 8 * 8 && 2 * line + 1 < a.out_h &&
        four / columns == (four + 3) / columns) {
      pair[0] = add(add(add(s[0], s[1]), s[2]), bias);
      pair[1] = add(subtract(s[1], add(s[2], s[3])), bias);
      return;
    }
    pair[0] =
        fills_four ? add(add(add(s[0], bias), s[1]), s[2]) : add(add(add(s[1], bias), s[2]), s[0]);
    pair[1] = subtract(add(s[1], bias), add(s[2], s[3]));
  }

  void store(Element* to, Value sum, int channel) const {
    if constexpr (std::is_same_v<Element, uint8_t>) {
      const int64_t quarter = (int64_t{static_cast<int32_t>(sum)} + 2) >> 2;
      const uint32_t bias = a.bias ? static_cast<uint32_t>(a.bias[channel]) : 0;
      *to = a.quantised(channel, static_cast<int32_t>(static_cast<uint32_t>(quarter) + bias));
    } else if constexpr (halves) {
      *to = sum;
    } else {
      *to = a.bias ? sum + a.bias[channel] : sum;
    }
  }

  const conv_args<Element>& a;
  const transformed_weight<Element>* weights;
  const weight_places order;
  const int columns, blocks;  // side by side, and in all
  const int lines;            // of blocks at a time
  const int64_t pitch;
  Scratch<Value> inputs, sums, packed;
};

}  // namespace

template <typename Element>
int64_t transformed_weight_count(int in_channels, int out_channels) {
  return weight_places(sizeof(Element) == 2, in_channels, out_channels).count();
}

template <typename Element>
bool convolve_transformed(const conv_args<Element>& args,
                          const transformed_weight<Element>* weights) {
  return transformed_convolution<Element>(args, weights).run();
}

template int64_t transformed_weight_count<float>(int, int);
template int64_t transformed_weight_count<f16>(int, int);
template int64_t transformed_weight_count<uint8_t>(int, int);
template bool convolve_transformed(const conv_args<float>&, const float*);
template bool convolve_transformed(const conv_args<f16>&, const f16*);
template bool convolve_transformed(const conv_args<uint8_t>&, const int16_t*);
