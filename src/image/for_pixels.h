// One rule applied to every pixel of planes.
#pragma once

#include <cstdint>

#include "image/plane_view.h"
#include "image/vector_loop.h"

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
