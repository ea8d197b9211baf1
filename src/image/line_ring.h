// Keeps the latest resampled lines of a resize, so that rows of the result that share
// source rows don't compute them again.
#pragma once

#include <cstdint>

// Holds kLines neighbouring lines in the caller's buffer of kLines * length values.
template <typename Value, int kLines>
class LineRing {
 public:
  LineRing(Value* buffer, int length) : buffer_(buffer), length_(length) {
    for (int& row : rows_) row = -1;
  }

  // The line of source row `row`. Calls resample(row, line) when it isn't held.
  template <typename Function>
  const Value* Line(int row, Function&& resample) {
    const int slot = row % kLines;
    Value* line = buffer_ + int64_t{slot} * length_;
    if (rows_[slot] != row) resample(row, line);
    rows_[slot] = row;
    return line;
  }

 private:
  Value* buffer_;
  int length_;
  int rows_[kLines];
};
