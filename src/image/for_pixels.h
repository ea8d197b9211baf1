// One rule applied to every pixel of planes.
#pragma once

#include <cstdint>

#include "image/vector_loop.h"

template <typename Sample>
struct PlaneView {
  Sample* data;
  int64_t pitch;  // in samples
  Sample* row(int64_t y) const { return data + y * pitch; }
};
template <typename Sample>
PlaneView(Sample*, int64_t) -> PlaneView<Sample>;  // clang 14 doesn't find this out by itself

// dst = rule(sample of each source), for every pixel. dst may be a source whose samples
// are as large.
template <typename Rule, typename Out, typename... In>
void ForPixels(int64_t width, int64_t height, Rule rule, PlaneView<Out> dst,
               PlaneView<const In>... sources) {
  for (int64_t y = 0; y < height; ++y) {
    const auto convert = [&](Out* out, const In*... in) {
      QHDR_VECTOR_LOOP
      for (int64_t x = 0; x < width; ++x) out[x] = static_cast<Out>(rule(in[x]...));
    };
    convert(dst.row(y), sources.row(y)...);
  }
}
