// One rule applied to every pixel of rows or planes.
#pragma once

#include <cstdint>

#include "image/plane_view.h"
#include "image/vector_loop.h"

// out[x] = pixel(in[x]...) for a row. `out` may be one of the inputs.
template <typename Out, typename Function, typename... In>
inline void MapRow(Out* out, int width, const Function& pixel, const In*... in) {
  QHDR_VECTOR_LOOP
  for (int x = 0; x < width; ++x) out[x] = static_cast<Out>(pixel(in[x]...));
}

// dst = rule(sample of each source), for every pixel. dst may be a source whose samples
// are as large.
template <typename Rule, typename Out, typename... In>
void ForPixels(int64_t width, int64_t height, Rule rule, PlaneView<Out> dst,
               PlaneView<const In>... sources) {
  const int columns = static_cast<int>(width);
  for (int64_t y = 0; y < height; ++y) MapRow(dst.row(y), columns, rule, sources.row(y)...);
}
