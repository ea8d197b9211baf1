// A plane of samples in memory of somebody else.
#pragma once

#include <algorithm>
#include <cstdint>

template <typename Sample>
struct PlaneView {
  PlaneView() = default;
  PlaneView(Sample* data, int width, int height, int pitch)
      : data(data), width(width), height(height), pitch(pitch) {}
  // For functions that are told the size.
  PlaneView(Sample* data, int64_t pitch) : data(data), pitch(static_cast<int>(pitch)) {}

  Sample* row(int64_t y) const { return data + y * pitch; }
  // Rows outside the plane repeat its first or last one.
  Sample* nearestRow(int y) const { return row(std::clamp(y, 0, height - 1)); }

  Sample* data = nullptr;
  int width = 0;
  int height = 0;
  int pitch = 0;  // in samples
};
