#include "registration/patch_flow_grid.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "image/plane_ops.h"
#include "image/rank_filter.h"
#include "image/result.h"

namespace {

// Moves every flow towards that of a neighbour: along the rows from left to right
// and back, then down the columns and up again. Each step sees the neighbour's new
// flow. weight(cell, neighbour) is the neighbour's share against 1 for the cell.
template <typename Weight>
void MixAlongLines(FlowGrid* grid, Weight weight) {
  const int width = grid->width();
  const int height = grid->height();
  float* flowX = grid->x();
  float* flowY = grid->y();
  const auto mix = [&](int cell, int neighbour) {
    const float a = weight(cell, neighbour);
    flowX[cell] = (flowX[cell] + a * flowX[neighbour]) / (a + 1);
    flowY[cell] = (flowY[cell] + a * flowY[neighbour]) / (a + 1);
  };
  for (int y = 0; y < height; ++y) {
    for (int x = 1; x < width; ++x) mix(y * width + x, y * width + x - 1);
  }
  for (int y = 0; y < height; ++y) {
    for (int x = width - 2; x >= 0; --x) mix(y * width + x, y * width + x + 1);
  }
  for (int y = 1; y < height; ++y) {
    for (int x = 0; x < width; ++x) mix(y * width + x, (y - 1) * width + x);
  }
  for (int y = height - 2; y >= 0; --y) {
    for (int x = 0; x < width; ++x) mix(y * width + x, (y + 1) * width + x);
  }
}

}  // namespace

int FlowGrid::Create(int width, int height) {
  width_ = width;
  height_ = height;
  const size_t cells = size_t(width) * height;
  return x_.Allocate(cells) && y_.Allocate(cells) ? QHDR_OK : QHDR_ERR_NO_MEMORY;
}

void FlowGrid::Clear() {
  std::fill_n(x(), size_t(width_) * height_, 0.0f);
  std::fill_n(y(), size_t(width_) * height_, 0.0f);
}

void FlowGrid::CopyFrom(const FlowGrid& other) {
  std::copy_n(other.x(), size_t(width_) * height_, x());
  std::copy_n(other.y(), size_t(width_) * height_, y());
}

int MedianFlow3x3(FlowGrid* grid, int times) {
  for (float* flow : {grid->x(), grid->y()}) {
    for (int i = 0; i < times; ++i) {
      QHDR_TRY(medianfilter_3x3(flow, flow, grid->width(), grid->height(), grid->width(), 1));
    }
  }
  return QHDR_OK;
}

int MedianFlow5x5(FlowGrid* grid, int times) {
  for (float* flow : {grid->x(), grid->y()}) {
    for (int i = 0; i < times; ++i) {
      QHDR_TRY(medianfilter_5x5(flow, flow, grid->width(), grid->height(), grid->width(), 1));
    }
  }
  return QHDR_OK;
}

void SmoothFlowByGuide(const uint8_t* guide, FlowGrid* grid) {
  MixAlongLines(grid, [guide](int cell, int neighbour) {
    return std::max(40 - std::abs(guide[neighbour] - guide[cell]), 0) * 0.05f;
  });
}

void SmoothFlowBySimilarity(FlowGrid* grid, float reach) {
  const float* flowX = grid->x();
  const float* flowY = grid->y();
  const float limit = reach * reach;
  const float gain = 2 / limit;
  MixAlongLines(grid, [=](int cell, int neighbour) {
    const float dx = flowX[cell] - flowX[neighbour];
    const float dy = flowY[cell] - flowY[neighbour];
    return gain * std::max(limit - (dx * dx + dy * dy), 0.0f);
  });
}

void UpsampleFlow2x(const FlowGrid& coarse, FlowGrid* fine) {
  // A cell without a whole 2x2 block of its own follows the last block. The finer
  // grid can be a single cell wide, and the block is then the first one.
  const int lastColumn = std::max(std::min(fine->width() >> 1, coarse.width()) - 1, 0);
  const int lastRow = std::max(std::min(fine->height() >> 1, coarse.height()) - 1, 0);
  for (int row = 0; row < fine->height(); ++row) {
    for (int column = 0; column < fine->width(); ++column) {
      const Flow flow = coarse.at(std::min(column >> 1, lastColumn), std::min(row >> 1, lastRow));
      fine->Set(column, row, {2 * flow.x, 2 * flow.y});
    }
  }
}

void WriteOffsetMap(const FlowGrid& grid, float scale, OffsetMap* map) {
  const int width = grid.width();
  const int height = grid.height();
  const Rect written = {0, 0, width, height};
  const auto write = [&](const float* flow, int32_t* offsets) {
    FloatMapToInt(flow, width, height, width, offsets, map->columns(), scale);
    ReplicateOutsideRect(offsets, map->columns(), map->rows(), map->columns(), &written);
  };
  write(grid.x(), map->x());
  write(grid.y(), map->y());
}
