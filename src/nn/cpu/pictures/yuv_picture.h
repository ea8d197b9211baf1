// Camera pictures in 8-bit tensors: where each pixel's luma and chroma lie.
#pragma once

#include "nn/cpu/ops/call.h"

enum class yuv_form {
  y_uv,   // chroma in pairs, one for 2 x 2 pixels; the layout tells the order
  y_u_v,  // planes, a chroma sample for 2 x 2 pixels
  y_v_u,
  y_u_v_422,  // planes, a chroma sample for 2 x 1 pixels; packed, two such rows fill a luma row
  yuyv,       // all in one row, a chroma pair for two pixels
  uyvy,
};

struct yuv_picture {
  const uint8_t* luma_row(int row) const { return y + row * y_pitch; }
  // Offsets of a pixel's chroma from u and v: the sum of its row's and its column's.
  int64_t chroma_row(int row) const {
    row = std::min(row, chroma_height - 1);
    return (row >> 1) * chroma_pitch + (row & 1) * chroma_odd_row;
  }
  int64_t chroma_column(int column) const {
    return int64_t{std::min(column, chroma_width - 1) >> 1} * chroma_step;
  }

  const uint8_t *y, *u, *v;
  int width, height;
  int64_t y_pitch;
  int y_step;
  int64_t chroma_pitch;    // from one pair of rows to the next
  int64_t chroma_odd_row;  // from a pair's first row to its second; 0 when they share theirs
  int chroma_step;
  int chroma_width, chroma_height;  // the pixels that have chroma; those beyond take the last
};

// The pictures of a batch.
struct yuv_pictures {
  yuv_picture operator[](int n) const {
    yuv_picture picture = first;
    picture.y += n * luma_item;
    if (first.chroma_step == 0) return picture;  // all share one neutral sample
    picture.u += n * chroma_item;
    picture.v += n * chroma_item;
    return picture;
  }

  yuv_picture first;
  int64_t luma_item, chroma_item;
};

// Finds the pictures in a layer's 8-bit inputs: one packed buffer, or planes. A
// packed picture's height is its tensor's unless `height` says otherwise. 2 when
// the planes don't belong together or are too small, 101 for an unknown order.
uint32_t find_pictures(const op_call& call, yuv_form form, yuv_pictures* pictures, int height = 0);
