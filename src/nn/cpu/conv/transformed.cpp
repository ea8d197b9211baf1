/*
 * Computes 3 x 3 windows two output rows and columns at a time, from blocks of 4 x 4 inputs that
 * overlap by two. For a group of block lines, run() transforms the input channels, multiplies each
 * of the 16 places as a 1 x 1 convolution across channels, and turns the sums back into output
 * rows. The steps pass data through `inputs` and `sums`, laid out by place, channel and block,
 * while `rows` serves the first and the last step in turn. For halves the order of additions
 * matters, since each one rounds, and it varies with the position of block and channel.
 */
#include "nn/cpu/conv/transformed.h"

#include "nn/cpu/conv/arm_halves.h"
#include "nn/cpu/conv/windows.h"
#include "platform/memory.h"

namespace {

constexpr int places = 16;  // of a transformed block of 4 x 4

// Sums and differences round like the element type does.
template <typename Element>
struct transform_arithmetic : float_arithmetic {
  static vec_f32 round(vec_f32 sum) { return sum; }
};
template <>
struct transform_arithmetic<f16> : half_arithmetic {};
template <>
struct transform_arithmetic<uint8_t> : integer_arithmetic {
  // Unsigned sums wrap modulo 2^32, so negative differences survive until store() reads them as
  // signed.
  static vec<uint32_t> round(vec<uint32_t> sum) { return sum; }
};

// Four output channels lie side by side. Halves have eights first, with a last four
// where no more than that is left.
struct weight_places {
  // A remainder of five to seven outputs takes a whole eight, one of up to four a four: 13 outputs
  // give (13 + 3) / 8 = 2 eights, 12 give one eight and a four.
  weight_places(bool halves, int inputs, int outputs)
      : halves(halves),
        inputs(halves ? inputs : (inputs + 3) & ~3),
        outputs((outputs + 3) & ~3),
        eights((outputs + 3) / 8) {}

  int64_t count() const { return int64_t{places} * inputs * outputs; }
  int64_t operator()(int e, int channel, int input) const {
    if (!halves) {
      const int group = channel & ~3;
      // With 4 inputs, channel 5 and input 2 of place 0 lie at 4 * 4 + 4 * 2 + 1 = 25.
      return int64_t{e} * inputs * outputs + int64_t{group} * inputs + 4 * input + channel % 4;
    }
    if (channel < eights * 8) {
      return ((int64_t{e} * eights + channel / 8) * inputs + input) * 8 + channel % 8;
    }
    // The eights of all places come before the last four, which has a section of its own.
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
  using Vector = vec<Value>;
  static constexpr bool halves = std::is_same_v<Element, f16>;
  static constexpr int lanes = lanes_of<Value>;

  transformed_convolution(const conv_args<Element>& args,
                          const transformed_weight<Element>* weights)
      : a(args),
        weights(weights),
        order(sizeof(Element) == 2, a.in_channels, a.out_channels),
        columns((a.out_w + 1) / 2),
        blocks((a.out_h + 1) / 2 * columns),
        // Enough blocks at a time to make gathering the weights worth it.
        lines(std::min((a.out_h + 1) / 2, 256 / columns + 1)),
        // Whole vectors of blocks are written, whatever their number.
        pitch(round_up(columns * lines + lanes, wide_tile<Value>)),
        row(columns + 1 + lanes) {}

  bool run() {
    if (!rows.Allocate(8 * row) || !inputs.Allocate(places * a.in_channels * pitch) ||
        !sums.Allocate(places * a.out_channels * pitch) ||
        !packed.Allocate(int64_t{places} * a.out_channels * a.in_channels)) {
      return false;
    }
    for (int e = 0; e < places; ++e) {
      // Goes from the stored order, with its padding, to the groups that sum_windows() walks.
      // Negative 16-bit weights wrap to unsigned, which keeps products right modulo 2^32.
      pack_weights(
          a.out_channels, a.in_channels, block_channels,
          [&](int channel, int i) { return static_cast<Value>(weights[order(e, channel, i)]); },
          packed.get() + int64_t{e} * a.out_channels * a.in_channels);
    }
    // Tiles are read whole, also past the last block, so the tail of each plane needs values even
    // though its sums aren't stored.
    std::fill_n(inputs.get(), places * a.in_channels * pitch, Value{});
    for (int line = 0; 2 * line < a.out_h; line += lines) {
      const int count = std::min(lines, (a.out_h + 1) / 2 - line);
      for (int c = 0; c < a.in_channels; ++c) {
        // Lines must go upwards: the last vector of one may spill into the blocks of the next,
        // which then overwrites them.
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
  // There is one row per channel, so y plays no part, and the sums stay put for
  // transform_outputs().
  struct sum_planes {
    Value* row(int channel, int) { return sums + channel * plane; }
    void finish(int, int, int) {}
    Value* sums;
    int64_t plane;
  };

  static Vector add(Vector x, Vector y) { return Arithmetic::round(x + y); }
  static Vector subtract(Vector x, Vector y) { return Arithmetic::round(x - y); }

  // Copies the four input rows of a line of blocks with their border, even columns apart
  // from odd ones: a block's neighbours then follow it in a vector.
  void copy_rows(const Element* source, int line) const {
    for (int i = 0; i < 4; ++i) {
      const int y = 2 * line + i - a.pad_top;
      for (int odd = 0; odd < 2; ++odd) {
        Value* to = rows.get() + (2 * i + odd) * row;
        const int first = odd - a.pad_left;  // the input column of place 0
        const auto place_of = [&](int x) {
          // The first place at or right of input column x. With pad_left 1, even places have first
          // = -1, so column 0 gives (0 + 1 + 1) / 2 = 1 and place 0 is border.
          return std::clamp<int64_t>((x - first + 1) / 2, 0, columns + 1);
        };
        const bool inside = y >= 0 && y < a.in_h;
        const int64_t begin = inside ? place_of(0) : 0, end = inside ? place_of(a.in_w) : 0;
        const Value constant = Arithmetic::from_element(a.constant);
        std::fill(to, to + begin, constant);
        const Element* from = source + y * a.in_row + first;
        for (int64_t k = begin; k < end; ++k) to[k] = Arithmetic::from_element(from[2 * k]);
        // Fills to the end of the row, beyond the last block's columns, because vectors load that
        // far.
        std::fill(to + end, to + row, constant);
      }
    }
  }

  // `line` counts from the top of the plane, `first` is where its blocks begin within the current
  // group of lines.
  void transform_inputs(int channel, int line, int first) {
    copy_rows(a.input + channel * a.in_plane, line);
    const int64_t step = a.in_channels * pitch;
    for (int block = 0; block < columns; block += lanes) {
      Vector d[4][4], t[4][4];
      for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 4; ++j) {
          // Block k covers padded columns 2k to 2k + 3, which are places k and k + 1 of the even
          // and the odd row.
          d[i][j] = vec_load(rows.get() + (2 * i + j % 2) * row + block + j / 2);
        }
        // The same four combinations are taken across each row here and down the columns below;
        // row i and column j end up in place 4 * i + j.
        t[i][0] = subtract(d[i][0], d[i][2]);
        t[i][1] = add(d[i][1], d[i][2]);
        t[i][2] = subtract(d[i][2], d[i][1]);
        t[i][3] = subtract(d[i][1], d[i][3]);
      }
      Value* to = inputs.get() + channel * pitch + first + block;
      for (int j = 0; j < 4; ++j) {
        vec_store(to + j * step, subtract(t[0][j], t[2][j]));
        vec_store(to + (4 + j) * step, add(t[1][j], t[2][j]));
        vec_store(to + (8 + j) * step, subtract(t[2][j], t[1][j]));
        vec_store(to + (12 + j) * step, subtract(t[1][j], t[3][j]));
      }
      // How many blocks from this vector on belong to whole eights, counted over the plane. Of 20
      // blocks 16 do, so a vector from block 12 gets 4 and keeps its lanes 0 to 3.
      const int eights = blocks / 8 * 8 - (line * columns + block);
      if (!halves || eights >= lanes) continue;
      // Halves of the last blocks, fewer than eight, round in another order.
      constexpr int plus[] = {0, 1, 2, 1}, minus[] = {2, 2, 1, 3};
      // Column 1 is a sum and stays. The others are t[i][j] = d[i][plus] - d[i][minus]; opened up,
      // t[0][j] - t[2][j] becomes d[0][plus] - (d[0][minus] + t[2][j]), equal but for rounding.
      for (const int j : {0, 2, 3}) {
        const Vector top = subtract(d[0][plus[j]], add(d[0][minus[j]], t[2][j]));
        const Vector bottom = add(subtract(t[1][j], d[3][plus[j]]), d[3][minus[j]]);
        for (int k = std::max(eights, 0); k < lanes; ++k) {
          to[j * step + k] = top[k];
          to[(12 + j) * step + k] = bottom[k];
        }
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
      // One tap at offset 0 makes the window 1 x 1, with the blocks as a row of pixels. Sums start
      // from zero because the bias belongs to outputs and joins after the transform back.
      sum_windows<Products>(
          source, {1, count, 0}, a.out_channels, factors, [](int) { return Value{}; },
          sum_planes{sums.get() + e * a.out_channels * pitch, pitch});
    }
  }

  void transform_outputs(int channel, int line, int first) {
    const int64_t step = a.out_channels * pitch;
    for (int block = 0; block < columns; block += lanes) {
      const Value* m = sums.get() + channel * pitch + first + block;
      Vector s[2][4];
      for (int j = 0; j < 4; ++j) {
        const Vector middle = vec_load(m + (4 + j) * step), low = vec_load(m + (8 + j) * step);
        s[0][j] = add(add(vec_load(m + j * step), middle), low);
        s[1][j] = subtract(middle, add(low, vec_load(m + (12 + j) * step)));
      }
      for (int i = 0; i < 2; ++i) {
        Vector left, right;
        if constexpr (halves) {
          join_bias(s[i], channel, line, block, &left, &right);
        } else {
          left = add(add(s[i][0], s[i][1]), s[i][2]);
          right = subtract(s[i][1], add(s[i][2], s[i][3]));
        }
        // `rows` is free again once the inputs are transformed, and holds two output rows here.
        // Block k fills columns 2k and 2k + 1.
        Value* to = rows.get() + i * 2 * row + 2 * block;
        for (int k = 0; k < lanes; ++k) {
          to[2 * k] = left[k];
          to[2 * k + 1] = right[k];
        }
      }
    }
    // With an odd height the last line's second row is computed but not stored; store() likewise
    // drops a column beyond out_w.
    for (int i = 0; i < 2 && 2 * line + i < a.out_h; ++i) {
      store(rows.get() + i * 2 * row, channel,
            a.output + channel * a.out_plane + (2 * line + i) * a.out_row);
    }
  }

  // Where the bias joins in depends on the vectors that blocks and channels fill.
  void join_bias(const Vector (&s)[4], int channel, int line, int block, Vector* left,
                 Vector* right) const {
    const Vector bias = vec_all(a.bias ? Arithmetic::from_element(a.bias[channel]) : Value{});
    const bool in_eight = channel < a.out_channels / 8 * 8 && 2 * line + 1 < a.out_h;
    const Vector last_left = add(add(add(s[0], s[1]), s[2]), bias),
                 last_right = add(subtract(s[1], add(s[2], s[3])), bias);
    const Vector late = add(add(add(s[1], bias), s[2]), s[0]);
    *left = add(add(add(s[0], bias), s[1]), s[2]);
    *right = subtract(add(s[1], bias), add(s[2], s[3]));
    for (int k = 0; k < lanes; ++k) {
      // Fours are counted over the plane and may straddle lines. With 6 columns and 12 blocks,
      // blocks 4 to 7 do and keep the common order, while 0 to 3 may take the bias last. With 10
      // blocks, 8 + 4 > 10 gives blocks 8 and 9 the late order, for the left column only.
      const int four = (line * columns + block + k) / 4 * 4;
      if (four + 4 > blocks) {
        (*left)[k] = late[k];
      } else if (in_eight && four / columns == (four + 3) / columns) {
        (*left)[k] = last_left[k];
        (*right)[k] = last_right[k];
      }
    }
  }

  // Finishes a row of sums.
  void store(Value* from, int channel, Element* to) const {
    if constexpr (std::is_same_v<Element, uint8_t>) {
      const uint32_t bias = a.bias ? static_cast<uint32_t>(a.bias[channel]) : 0;
      for (int x = 0; x < a.out_w; ++x) {
        // Sums are four times too large, like the weights, but the bias isn't, so it joins
        // afterwards. Adding 2 rounds to nearest, ties upwards: 10 gives 3, -10 gives -2. In 64
        // bits the addition can't overflow.
        const int32_t quarter = (int64_t{static_cast<int32_t>(from[x])} + 2) >> 2;
        from[x] = static_cast<uint32_t>(quarter) + bias;
      }
      a.quantised.convert(channel, from, a.out_w, to);
    } else if constexpr (halves) {
      // join_bias() has already added the bias.
      for (int x = 0; x < a.out_w; ++x) to[x] = from[x];
    } else if (a.bias) {
      for (int x = 0; x < a.out_w; ++x) to[x] = from[x] + a.bias[channel];
    } else {
      std::copy_n(from, a.out_w, to);
    }
  }

  const conv_args<Element>& a;
  const transformed_weight<Element>* weights;
  const weight_places order;
  // Initialisation follows the order of declaration, and `blocks`, `lines`, `pitch` and `row` are
  // computed from members above them.
  const int columns, blocks;  // side by side, and in all
  // 20 columns give 256 / 20 + 1 = 13 lines, or 260 blocks; beyond 256 columns the 1 still leaves
  // a line.
  const int lines;            // of blocks at a time
  const int64_t pitch;
  const int64_t row;  // of every second column
  Scratch<Value> rows, inputs, sums, packed;
};

}  // namespace

// Includes the padding: 3 inputs and 5 outputs need 16 * 4 * 8 = 512 floats, but 16 * 3 * 8 = 384
// halves, whose inputs aren't rounded up.
template <typename Element>
int64_t transformed_weight_count(int in_channels, int out_channels) {
  return weight_places(sizeof(Element) == 2, in_channels, out_channels).count();
}

// Memory is allocated before any output is written, so after false the output is untouched.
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
