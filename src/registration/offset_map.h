// Where the blocks of a frame lie in another one: what alignments write, and warps read.
#pragma once

#include <algorithm>
#include <cstdint>

#include "image/result.h"
#include "platform/memory.h"

// One offset for each square block. It says how far from the block's centre in the
// reference its content lies in the frame, in whole pixels: a warp fills reference pixel q
// from the frame's pixel q + offset.
class OffsetMap {
 public:
  // Makes a map without motion, for a picture of that size. Returns 0 or 4.
  [[nodiscard]] int Create(int width, int height, int blockSize = 16) {
    // Always even, so up to two blocks more than the picture holds.
    const auto blocks = [=](int pixels) { return ((pixels + blockSize - 1) / blockSize + 1) & ~1; };
    columns_ = blocks(width);
    rows_ = blocks(height);
    blockSize_ = blockSize;
    if (!x_.Allocate(count()) || !y_.Allocate(count())) return QHDR_ERR_NO_MEMORY;
    Fill(0, 0);
    return QHDR_OK;
  }
  void Fill(int x, int y) {
    std::fill_n(x_.get(), count(), x);
    std::fill_n(y_.get(), count(), y);
  }
  // Takes the offsets of a map of the same size.
  void CopyFrom(const OffsetMap& other) {
    std::copy_n(other.x(), count(), x());
    std::copy_n(other.y(), count(), y());
  }

  int columns() const { return columns_; }
  int rows() const { return rows_; }
  size_t count() const { return size_t(columns_) * rows_; }
  int blockSize() const { return blockSize_; }
  // The offsets, row by row without padding.
  int32_t* x() { return x_.get(); }
  int32_t* y() { return y_.get(); }
  const int32_t* x() const { return x_.get(); }
  const int32_t* y() const { return y_.get(); }

 private:
  int columns_ = 0, rows_ = 0, blockSize_ = 0;
  Scratch<int32_t> x_, y_;
};
