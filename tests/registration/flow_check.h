// What the tests of dense alignments share: a texture that can be moved, and maps
// that say how much of the motion was found.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "platform/memory_testing.h"
#include "support/test_offsets.h"
#include "support/test_plane.h"

// A smooth random texture with detail of all sizes down to 12 samples. Coordinates
// go down to -4096.
inline int TextureAt(int x, int y) {
  const auto corner = [](int column, int row, int size) {
    uint32_t hash = column * 0x9E3779B1u ^ row * 0x85EBCA77u ^ size * 0xC2B2AE3Du;
    hash = (hash ^ hash >> 15) * 0x2C1B3C6Du;
    return static_cast<int>(hash >> 24);
  };
  int sum = 0;
  for (const int size : {12, 48, 192}) {
    const int column = (x + 4096) / size, row = (y + 4096) / size;
    const int right = (x + 4096) % size, below = (y + 4096) % size;
    const int top =
        corner(column, row, size) * (size - right) + corner(column + 1, row, size) * right;
    const int bottom =
        corner(column, row + 1, size) * (size - right) + corner(column + 1, row + 1, size) * right;
    sum += (top * (size - below) + bottom * below) / (size * size);
  }
  return sum / 3;
}

// Fills the luma with the texture, its content moved right by dx and down by dy.
inline void DrawTexture(TestImage* image, int dx, int dy) {
  image->Fill(
      [=](int plane, int x, int y) { return plane == 0 ? TextureAt(x - dx, y - dy) : 128; });
}

// An offset map for the result, filled with kUntouched.
struct ResultMap : TestOffsets {
  static constexpr int kUntouched = -12345;

  ResultMap(int width, int height, int blockSize = 16)
      : TestOffsets(width, height, blockSize, kUntouched, kUntouched) {}

  int64_t Count(int value) {
    return std::ranges::count(xs(), value) + std::ranges::count(ys(), value);
  }
  bool AllEqual(int value) { return Count(value) == static_cast<int64_t>(2 * count()); }
  bool Equals(ResultMap& other) {
    return std::ranges::equal(xs(), other.xs()) && std::ranges::equal(ys(), other.ys());
  }

  // The share of the blocks, the outer ring left out, that are within 1 pixel.
  double ShareNear(int dx, int dy) const {
    int near = 0;
    for (int row = 1; row < rows() - 1; ++row) {
      for (int column = 1; column < columns() - 1; ++column) {
        const int block = row * columns() + column;
        near += std::abs(x()[block] - dx) <= 1 && std::abs(y()[block] - dy) <= 1;
      }
    }
    return static_cast<double>(near) / ((rows() - 2) * (columns() - 2));
  }
};

// Runs an alignment again and again, each time with another allocation failing. It must
// return QHDR_ERR_NO_MEMORY with all offsets at `left`, and leak nothing.
template <typename Align>
void ExpectCleanAllocationFailures(int width, int height, int left, Align align) {
  int failures = 0;
  for (int n = 1;; ++n) {
    ResultMap map(width, height);
    const int64_t blocks = LiveBlockCount();
    FailAllocation(n);
    const int code = align(&map);
    const bool struck = !FailAllocation(0);
    ASSERT_EQ(LiveBlockCount(), blocks);
    if (!struck) break;
    ++failures;
    ASSERT_EQ(code, QHDR_ERR_NO_MEMORY);
    ASSERT_TRUE(map.AllEqual(left));
  }
  EXPECT_GT(failures, 10);
}
