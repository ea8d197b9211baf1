// Sums of 16-bit products, in the order that a window has.
#pragma once

#include "nn/cpu/conv/half_orders.h"
#include "nn/cpu/conv/windows.h"

constexpr int half_channels = 4;  // output channels at a time

// Some output channels of a layer, and some of its rows.
struct half_rows {
  f16* output;  // of channel 0, row 0
  int64_t plane, pitch;
  int first_channel, count, channels;
  int first_row, rows;  // `rows` of the whole layer
};

// Sums of neighbouring pixels, some vectors of them.
template <typename Arithmetic, int channels, int vectors>
class half_sum {
 public:
  using Value = typename Arithmetic::value;
  using wide = typename Arithmetic::wide;

  explicit half_sum(const Value* bias) {
    for_each([&](auto k, auto v) { total_[k][v] = Arithmetic::widen(vec_all(bias[k])); });
  }

  void add_windows(const half_program& steps, const window_source<Value>& in, const Value* input,
                   const Value* weights) {
    const int pair = steps.single ? 2 : 1;
    for (int c = 0; c < in.channels; c += pair) {
      const bool whole = c + pair <= in.channels;
      add_channels(whole ? steps : *steps.single, in, input + c * in.plane,
                   weights + int64_t{c} * in.tap_count * channels);
    }
  }

  // Stores the first `pixels` of a channel.
  void store(int channel, f16* to, int pixels) const {
    constexpr int lanes = lanes_of<Value>;
    for (int v = 0; v * lanes < pixels; ++v) {
      Arithmetic::store(total_[channel][v], to + v * lanes, std::min(lanes, pixels - v * lanes));
    }
  }

 private:
  template <typename Body>
  static inline __attribute__((always_inline)) void for_each(Body&& body) {
    unrolled<channels>([&](auto k) { unrolled<vectors>([&](auto v) { body(k, v); }); });
  }
  static wide fma(wide a, wide b, wide c) {
    for (size_t i = 0; i < sizeof(wide) / sizeof(float); ++i)
      c[i] = __builtin_fmaf(a[i], b[i], c[i]);
    return c;
  }

  // `input` and `weights` are those of the first channel that the program takes.
  void add_channels(const half_program& p, const window_source<Value>& in, const Value* input,
                    const Value* weights) {
    const bool takes_all = p.sizes[0] == 0 && p.sizes[1] == 0;
    wide sums[5][channels][vectors];
    int count = 0;
    for (int next = 0; count == 0 || (count < 5 && p.sizes[count]); ++count) {
      const int end = next + (takes_all ? in.tap_count : p.sizes[count]);
      const auto for_each_tap = [&](auto&& add) {
        for (; next < end; ++next) {
          const int t = takes_all ? next : p.taps[next];
          const bool is_second = t >= in.tap_count;
          const Value* from =
              input + (is_second ? in.plane + in.taps[t - in.tap_count] : in.taps[t]);
          vec<Value> x[vectors];
          unrolled<vectors>([&](auto v) { x[v] = vec_load(from + v * lanes_of<Value>); });
          for_each([&](auto k, auto v) { add(x[v], vec_all(weights[t * channels + k]), k, v); });
        }
      };
      // Minus zero leaves even the sign of a first product as it is.
      if (p.steps == half_rounding::once) {
        vec<Value> narrow[channels][vectors];
        for_each([&](auto k, auto v) {
          narrow[k][v] = count == 0 ? Arithmetic::narrow(total_[k][v]) : vec_all(Value(-0.0f));
        });
        for_each_tap([&](vec<Value> x, vec<Value> w, auto k, auto v) {
          narrow[k][v] = Arithmetic::add_product(x, w, narrow[k][v]);
        });
        for_each([&](auto k, auto v) { sums[count][k][v] = Arithmetic::widen(narrow[k][v]); });
        continue;
      }
      auto& sum = sums[count];
      for_each([&](auto k, auto v) { sum[k][v] = count == 0 ? total_[k][v] : wide{} - 0.0f; });
      for_each_tap([&](vec<Value> x, vec<Value> w, auto k, auto v) {
        sum[k][v] = fma(Arithmetic::widen(x), Arithmetic::widen(w), sum[k][v]);
        if (p.steps == half_rounding::twice) sum[k][v] = Arithmetic::round(sum[k][v]);
      });
    }
    for_each([&](auto k, auto v) {
      wide& total = total_[k][v];
      if (p.merge == half_merging::crossed) {
        total =
            Arithmetic::round((sums[0][k][v] + sums[1][k][v]) + (sums[2][k][v] + sums[3][k][v]));
        return;
      }
      total = sums[0][k][v];
      for (int i = 1; i < count; ++i) total = Arithmetic::round(total + sums[i][k][v]);
    });
  }

  wide total_[channels][vectors];
};

template <typename Arithmetic, int channels>
void sum_half_channels(const half_order& order,
                       const window_source<typename Arithmetic::value>& source,
                       const row_grid& grid, const typename Arithmetic::value* weights,
                       const typename Arithmetic::value* bias, const half_rows& out, int channel) {
  constexpr int lanes = lanes_of<typename Arithmetic::value>;
  for (int y = 0; y < grid.rows; ++y) {
    const auto* input = source.input + y * grid.in_row;
    f16* output = out.output + channel * out.plane + (out.first_row + y) * out.pitch;
    int start = 0;
    for (const half_span& s :
         find_half_spans(order, channel, out.channels, out.first_row + y, out.rows, grid.width)) {
      const int end = std::min(s.end, grid.width);
      const auto sum_pixels = [&]<int vectors>(std::integral_constant<int, vectors>) {
        for (; end - start > (vectors - 1) * lanes; start += vectors * lanes) {
          half_sum<Arithmetic, channels, vectors> sums(bias);
          sums.add_windows(*s.steps, source, input + start, weights);
          for (int k = 0; k < channels; ++k) {
            sums.store(k, output + k * out.plane + start, std::min(vectors * lanes, end - start));
          }
        }
      };
      // Enough sums at a time that they needn't wait for each other.
      sum_pixels(std::integral_constant < int, channels == 1 ? 4 : 2 > {});
      sum_pixels(std::integral_constant<int, 1>{});
      start = std::max(end, 0);
    }
  }
}

// `packed` are weights from pack_weights() for half_channels at a time. Reads up to a
// vector of pixels behind each row.
template <typename Arithmetic, typename Bias>
void sum_halves(const half_order& order, const window_source<typename Arithmetic::value>& source,
                const row_grid& grid, const typename Arithmetic::value* packed, Bias&& bias,
                const half_rows& out) {
  constexpr decltype(&sum_half_channels<Arithmetic, 1>) functions[] = {
      sum_half_channels<Arithmetic, 1>, sum_half_channels<Arithmetic, 2>,
      sum_half_channels<Arithmetic, 3>, sum_half_channels<Arithmetic, 4>};
  for (int o = 0; o < out.count; o += half_channels) {
    const int count = std::min(out.count - o, half_channels), channel = out.first_channel + o;
    typename Arithmetic::value first[half_channels];
    for (int k = 0; k < count; ++k) first[k] = bias(channel + k);
    functions[count - 1](order, source, grid, packed, first, out, channel);
    packed += int64_t{source.channels} * source.tap_count * count;
  }
}
