// A row of pixels on its way to colours, each with chroma of its own: the conversion then
// has no places to look up.
#pragma once

#include "nn/cpu/pictures/colour.h"
#include "nn/cpu/pictures/yuv_picture.h"
#include "platform/memory.h"

class yuv_row {
 public:
  [[nodiscard]] bool create(int width) {
    width_ = width;
    if (!room_.Allocate(int64_t{3} * width)) return false;
    y = room_.get();
    u = y + width;
    v = u + width;
    return true;
  }

  // Each chroma sample of a row serves its pixels; those beyond take the last.
  void spread_chroma(const yuv_picture& picture, int64_t chroma_row) const {
    const uint8_t* from_u = picture.u + chroma_row;
    const uint8_t* from_v = picture.v + chroma_row;
    const int pairs = std::min(width_, picture.chroma_width) / 2, step = picture.chroma_step;
    uint8_t* __restrict to_u = u;
    uint8_t* __restrict to_v = v;
    for (int i = 0; i < pairs; ++i) {
      to_u[2 * i] = to_u[2 * i + 1] = from_u[i * step];
      to_v[2 * i] = to_v[2 * i + 1] = from_v[i * step];
    }
    for (int x = 2 * pairs; x < width_; ++x) {
      u[x] = from_u[picture.chroma_column(x)];
      v[x] = from_v[picture.chroma_column(x)];
    }
  }

  void convert(const colour_rows<uint8_t>& to) const {
    convert_row(y, u, v, width_, to.r, to.g, to.b,
                [](int y, int u, int v) { return rgb_of(y, u, v); });
  }
  // Colours as they come, neither rounded nor limited.
  void convert(const colour_rows<float>& to) const {
    struct rgb {
      float r, g, b;
    };
    convert_row(y, u, v, width_, to.r, to.g, to.b, [](float y, float u, float v) -> rgb {
      u -= 128;
      v -= 128;
      return {y + 1.402f * v, y - __builtin_fmaf(u, 0.34414f, 0.71414f * v), y + 1.772f * u};
    });
  }

  uint8_t* y = nullptr;
  uint8_t* u = nullptr;
  uint8_t* v = nullptr;

 private:
  // A function of its own: the compiler believes only parameters that they don't overlap.
  template <typename Element, typename Rule>
  __attribute__((noinline)) static void convert_row(const uint8_t* __restrict y,
                                                    const uint8_t* __restrict u,
                                                    const uint8_t* __restrict v, int width,
                                                    Element* __restrict r, Element* __restrict g,
                                                    Element* __restrict b, Rule rule) {
    for (int x = 0; x < width; ++x) {
      const auto colour = rule(y[x], u[x], v[x]);
      r[x] = colour.r;
      g[x] = colour.g;
      b[x] = colour.b;
    }
  }

  int width_ = 0;
  Scratch<uint8_t> room_;
};
