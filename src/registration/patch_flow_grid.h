// Grids of flow values, one for each 8x8 patch of a picture, and the operations
// that look at nothing but the flows.
#pragma once

#include <cstdint>

#include "platform/memory.h"
#include "registration/offset_map.h"

// Where a patch lies in the other picture, relative to its own place, in samples.
struct Flow {
  float x;
  float y;
  bool operator==(const Flow&) const = default;
};

class FlowGrid {
 public:
  // Replaces the grid; the flows start undefined. Returns 0 or 4.
  [[nodiscard]] int Create(int width, int height);

  int width() const { return width_; }
  int height() const { return height_; }
  float* x() const { return x_.get(); }
  float* y() const { return y_.get(); }
  Flow at(int column, int row) const {
    const size_t cell = Index(column, row);
    return {x_[cell], y_[cell]};
  }
  void Set(int column, int row, Flow flow) {
    const size_t cell = Index(column, row);
    x_[cell] = flow.x;
    y_[cell] = flow.y;
  }
  // Sets every flow to 0.
  void Clear();
  // Takes the flows of an equally large grid.
  void CopyFrom(const FlowGrid& other);

 private:
  size_t Index(int column, int row) const { return size_t(row) * width_ + column; }

  int width_ = 0;
  int height_ = 0;
  Scratch<float> x_, y_;
};

// Replaces each flow by the median of its neighbourhood, `times` times over.
[[nodiscard]] int MedianFlow3x3(FlowGrid* grid, int times);
[[nodiscard]] int MedianFlow5x5(FlowGrid* grid, int times);

// Evens out the flows along rows and columns, in both directions. The first mixes
// cells by the likeness of their guide values (one a cell), up to a difference of
// 40; the second by the likeness of the flows themselves, up to `reach` samples.
void SmoothFlowByGuide(const uint8_t* guide, FlowGrid* grid);
void SmoothFlowBySimilarity(FlowGrid* grid, float reach);

// Hands the flows of a picture down to the picture twice as large.
void UpsampleFlow2x(const FlowGrid& coarse, FlowGrid* fine);

// Writes the flows, multiplied by `scale` and rounded, into a map at least as large as the
// grid. Its last row and column are repeated up to the map's ends.
void WriteOffsetMap(const FlowGrid& grid, float scale, OffsetMap* map);
