// An offset map with its memory, for tests and benchmarks.
#pragma once

#include <cstdlib>
#include <span>

#include "registration/offset_map.h"
#include "support/test_plane.h"

struct TestOffsets : OffsetMap {
  TestOffsets(int width, int height, int blockSize = 16, int dx = 0, int dy = 0) {
    if (Create(width, height, blockSize)) std::abort();
    Fill(dx, dy);
  }
  std::span<int32_t> xs() { return {x(), count()}; }
  std::span<int32_t> ys() { return {y(), count()}; }
  // Offsets of up to `reach` in all directions.
  void Scatter(int seed, int reach) {
    Noise noise(seed);
    for (int32_t& offset : xs()) offset = noise.Below(2 * reach + 1) - reach;
    for (int32_t& offset : ys()) offset = noise.Below(2 * reach + 1) - reach;
  }
};
