// Bicubic resampling in fixed point, in two passes: source rows become lines of the
// result's width, and four neighbouring lines become a row of the result.
//
// Samples are uint8_t, or uint16_t with 10-bit values. The first sample of the result
// lies on the first one of the source.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "platform/memory.h"

// A column of the result: the four source columns around it begin at `first`, which may
// lie outside of the source. Edge samples stand in for missing ones.
struct ResizeColumn {
  int32_t first;
  int16_t weight[4];
};

struct ResizeTables {
  // Weights of a sample `i` and 1024 + `i` 1024ths away.
  int16_t near[1025];
  int16_t far[1025];
  Scratch<ResizeColumn> columns;
  int firstInterior;  // columns from here on, up to endInterior, need no edge samples
  int endInterior;
};

// Prepares for a result of dstWidth columns. `rect` is the part of the source that is
// resized. Null means all of it, and weights whose sum may be off by their rounding;
// for a rectangle they add up exactly. Returns 0 or 4.
template <typename Sample>
[[nodiscard]] int BuildResizeTables(int srcWidth, const Rect* rect, int dstWidth,
                                    ResizeTables* tables);

// Writes rows top to bottom - 1 of plane 0 of dst from the rectangle of src.
//   lines  room for 4 * dst.width values
template <typename Sample>
void ResizeBandKernel(const Image& src, const Rect& rect, const Image& dst,
                      const ResizeTables& tables, int32_t* lines, int top, int bottom);
