// The colour equations of camera pictures: full range, with the luma weights of
// standard-definition television, in 16-bit fixed point.
#pragma once

#include <cmath>

#include "nn/core/shape.h"
#include "nn/cpu/elements.h"

struct rgb8 {
  uint8_t r, g, b;
};

inline uint8_t saturate_u8(int32_t value) {
  return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

inline uint8_t saturate_u8(float value) { return saturate_u8(i32::from(value).v); }

inline rgb8 rgb_of(int32_t y, int32_t u, int32_t v) {
  const int32_t luma = (y << 16) + (1 << 15);
  u -= 128;
  v -= 128;
  return {saturate_u8((luma + 91881 * v) >> 16), saturate_u8((luma - 22544 * u - 46793 * v) >> 16),
          saturate_u8((luma + 116130 * u) >> 16)};
}

inline uint8_t luma_of(int32_t r, int32_t g, int32_t b) {
  return static_cast<uint8_t>((19595 * r + 38470 * g + 7471 * b + (1 << 15)) >> 16);
}
inline uint8_t u_of(int32_t r, int32_t g, int32_t b) {
  return saturate_u8((-11056 * r - 21712 * g + 32768 * b + (257 << 15)) >> 16);
}
inline uint8_t v_of(int32_t r, int32_t g, int32_t b) {
  return saturate_u8((32768 * r - 27440 * g - 5328 * b + (257 << 15)) >> 16);
}

// The same of floats, which are cut off.
inline uint8_t luma_of(float r, float g, float b) {
  return saturate_u8(std::fma(b, 0.114f, std::fma(g, 0.587f, r * 0.299f)));
}
inline uint8_t u_of(float r, float g, float b) {
  return saturate_u8(std::fma(b, 0.5f, std::fma(g, -0.3313f, std::fma(r, -0.1687f, 128.0f))));
}
inline uint8_t v_of(float r, float g, float b) {
  return saturate_u8(std::fma(b, -0.0813f, std::fma(g, -0.4187f, std::fma(r, 0.5f, 128.0f))));
}

// The planes of a colour picture as red, green, blue, whichever way they lie.
enum plane_order : int32_t { order_rgb = 0, order_bgr = 1 };

inline bool is_plane_order(int32_t order) { return order == order_rgb || order == order_bgr; }

template <typename Element>
struct colour_rows {
  colour_rows(const tensor_view<Element>& t, int n, int row, int32_t order)
      : r(t.row(n, order == order_bgr ? 2 : 0, row)),
        g(t.row(n, 1, row)),
        b(t.row(n, order == order_bgr ? 0 : 2, row)) {}

  void set(int x, rgb8 colour) const {
    r[x] = colour.r;
    g[x] = colour.g;
    b[x] = colour.b;
  }

  Element *r, *g, *b;
};
