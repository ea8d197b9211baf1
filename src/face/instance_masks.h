// Finds single things in the output of a network that looks at a grid of places.
#pragma once

#include <cstdint>

constexpr int kMaxInstances = 10;

struct InstanceGrid {
  const float* scores;  // how sure the network is of each cell
  int side;             // cells in a row and in a column
  const float* masks;   // a soft mask for each cell
  int height, width;    // of a mask
};

// Writes the cells whose masks show different things, the surest first. Returns 0 or 4.
[[nodiscard]] int DecodeInstanceMasks(const InstanceGrid& grid, int cells[kMaxInstances],
                                      int* count);
