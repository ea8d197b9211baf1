// The motion of a frame as a whole.
#pragma once

#include "registration/offset_map.h"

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

// Writes the offsets of all block centres under the transform, rounded half away
// from zero.
void TransformToBlockOffsets(const GlobalTransform& transform, OffsetMap* map);
