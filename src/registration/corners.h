// Finds corners, the places that can be told from their neighbours, and describes them.
#pragma once

#include <cstdint>

#include "image/plane_view.h"

struct Corner {
  int x, y;
  int score;  // the higher, the clearer
};

// Compares 256 pairs of small areas around a feature, one a bit.
struct FeatureDescriptor {
  uint64_t bits[4];
};

// Twice the smaller eigenvalue of the matrix (a, b; b, c), nearly: the square root in
// it is estimated in integers. Of summed products of gradients it tells a corner from an edge.
int TwiceSmallerEigenvalue(int a, int b, int c);

// Finds up to `capacity` corners of an image from its gradients, spread over a grid with at
// most perCell corners a cell. The larger of the grid's two counts goes along the longer
// side; square images keep them as given. Returns how many, or -1 without memory.
int DetectCorners(const PlaneView<int8_t>& gradientX, const PlaneView<int8_t>& gradientY,
                  int columns, int rows, int perCell, Corner* corners, int capacity);

// Describes the surroundings of a pixel; beyond the edges they repeat.
FeatureDescriptor ComputeBinaryDescriptor(const PlaneView<uint8_t>& plane, int x, int y);

// Counts the bits that differ.
int HammingDistance256(const FeatureDescriptor& a, const FeatureDescriptor& b);
