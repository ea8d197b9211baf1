// Motion between two frames: one transform for the whole frame, or a map with one
// offset for each block.
//
// A block offset map is a pair of planes, offX and offY, for square blocks (16
// pixels a side nearly everywhere). The values of block (column, row) say how far
// from the block's centre in the reference its content lies in the frame, in whole
// pixels: a warp fills reference pixel q from the frame's pixel q + offset.
#pragma once

#include <cstdint>

// Maps a point of the reference to the point of the frame that shows the same
// thing:
//   d  = 1 - p0 x - p1 y
//   x' = (A00 x + A01 y + t0) / d
//   y' = (A10 x + A11 y + t1) / d
// A new one is the identity.
struct GlobalTransform {
  double A[2][2] = {{1, 0}, {0, 1}};
  double t[2] = {0, 0};
  double p[2] = {0, 0};

  struct Point {
    double x, y;
  };

  // The denominator d. Where it is not positive, the point has no image.
  double Depth(double x, double y) const { return (1 - p[0] * x) - p[1] * y; }
  Point Map(double x, double y, double depth) const {
    return {(A[0][0] * x + A[0][1] * y + t[0]) / depth, (A[1][0] * x + A[1][1] * y + t[1]) / depth};
  }
};

// The transform between two frames, given that between their copies reduced by
// `factor`.
GlobalTransform ScaleUpTransform(const GlobalTransform& transform, int factor);

// Maps as `first` does, and on from there as `second` does.
GlobalTransform Chain(const GlobalTransform& first, const GlobalTransform& second);

// Columns of the block offset map of a frame `pixels` wide, or rows for its
// height: always even, so up to two blocks more than the frame holds. A map's rows
// follow each other without padding.
constexpr int OffsetMapSize(int pixels, int blockSize = 16) {
  return ((pixels + blockSize - 1) / blockSize + 1) & ~1;
}

// Writes the offsets of all block centres under the transform, rounded half away
// from zero.
void TransformToBlockOffsets(const GlobalTransform& transform, int32_t* offX, int32_t* offY,
                             int columns, int rows, int blockSize);
