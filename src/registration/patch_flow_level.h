// One step of a coarse-to-fine search: two pictures, the flows between them, and
// the 8x8 patches that are compared.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "registration/patch_flow_grid.h"
#include "registration/patch_flow_pyramid.h"

// How often a picture can be halved.
constexpr int kMaxFlowLevel = 9;

constexpr int kPatchSide = 8;
constexpr int kPatchSamples = kPatchSide * kPatchSide;

struct alignas(kPatchSamples) Patch {
  uint8_t samples[kPatchSamples];
};

// The patch of grid cell (column, row) has its top left sample at 8 times these
// numbers in `ref`, and at this place plus the flow in `cur`.
struct FlowLevel {
  PaddedPlane ref;
  PaddedPlane cur;
  // Positions in cur are counted from `origin`; ref's first sample lies `margin`
  // samples to the right of it and below.
  const uint8_t* origin = nullptr;
  float margin = 0;
  FlowGrid flow;
};

// Copies an 8x8 window into one piece.
template <typename Sample>
void LoadWindow(const Sample* topLeft, int pitch, Sample* out) {
  for (int y = 0; y < kPatchSide; ++y) {
    std::memcpy(out + kPatchSide * y, topLeft + int64_t{y} * pitch, kPatchSide * sizeof(Sample));
  }
}

inline Patch ReferencePatch(const FlowLevel& level, int column, int row) {
  Patch patch;
  LoadWindow(level.ref.at(kPatchSide * column, kPatchSide * row), level.ref.pitch(), patch.samples);
  return patch;
}

// A place between the samples of a picture.
struct SubsamplePosition {
  const uint8_t* topLeft;
  float fractionX;
  float fractionY;
};

// Where a flow points a cell's patch. At least one sample of the patch stays in the
// part of cur that ref covers.
inline SubsamplePosition LocatePatch(const FlowLevel& level, int column, int row, Flow flow) {
  const auto place = [&](float offset, int cell, int size) {
    const float position = offset + static_cast<float>(kPatchSide * cell);
    const float first = 1 - kPatchSide;
    return std::min(std::max(first, position), static_cast<float>(size - 1)) + level.margin;
  };
  const float x = place(flow.x, column, level.ref.width());
  const float y = place(flow.y, row, level.ref.height());
  const float wholeX = std::floor(x);
  const float wholeY = std::floor(y);
  const uint8_t* topLeft =
      level.origin + static_cast<int64_t>(wholeY) * level.cur.pitch() + static_cast<int>(wholeX);
  return {topLeft, x - wholeX, y - wholeY};
}

// One row of a patch. Compilers don't find this vector by themselves.
using SampleRow = uint16_t __attribute__((vector_size(2 * kPatchSide)));
using PackedRow = uint8_t __attribute__((vector_size(kPatchSide)));

inline SampleRow LoadRow(const uint8_t* samples) {
  PackedRow row;
  std::memcpy(&row, samples, sizeof row);
  return __builtin_convertvector(row, SampleRow);
}

inline void StoreRow(SampleRow row, uint8_t* samples) {
  const PackedRow packed = __builtin_convertvector(row, PackedRow);
  std::memcpy(samples, &packed, sizeof packed);
}

// The patch of cur that a flow points to, interpolated.
inline Patch SamplePatch(const FlowLevel& level, int column, int row, Flow flow) {
  auto [source, ax, ay] = LocatePatch(level, column, row, flow);
  const int pitch = level.cur.pitch();
  // The four weights add up to 256, so every sum below fits 16 bits.
  const auto lowerRight = static_cast<uint16_t>(ax * ay * 256);
  const auto lowerLeft = static_cast<uint16_t>((1 - ax) * ay * 256);
  const auto upperRight = static_cast<uint16_t>(ax * (1 - ay) * 256);
  const auto upperLeft = static_cast<uint16_t>(256 - lowerRight - lowerLeft - upperRight);

  Patch patch;
  SampleRow left = LoadRow(source);
  SampleRow right = LoadRow(source + 1);
  for (int y = 0; y < kPatchSide; ++y) {
    source += pitch;
    const SampleRow nextLeft = LoadRow(source);
    const SampleRow nextRight = LoadRow(source + 1);
    const SampleRow sum =
        upperLeft * left + upperRight * right + lowerLeft * nextLeft + lowerRight * nextRight + 128;
    StoreRow(sum >> 8, patch.samples + kPatchSide * y);
    left = nextLeft;
    right = nextRight;
  }
  return patch;
}

inline int SumOfSamples(const Patch& patch) {
  uint16_t sum = 0;  // wide enough, and twice as many lanes as int
  for (const uint8_t sample : patch.samples) sum = static_cast<uint16_t>(sum + sample);
  return sum;
}

inline int SumOfDifferences(const Patch& a, const Patch& b) {
  int sum = 0;
  for (int i = 0; i < kPatchSamples; ++i) sum += std::abs(a.samples[i] - b.samples[i]);
  return sum;
}

// Squared differences, as they are and around their mean.
struct SquaredError {
  int plain;
  float aroundMean;
};

inline SquaredError SquaredDifferences(const Patch& a, const Patch& b) {
  int sum = 0;
  int squares = 0;
  for (int i = 0; i < kPatchSamples; ++i) {
    const int difference = a.samples[i] - b.samples[i];
    sum += difference;
    squares += difference * difference;
  }
  return {squares, static_cast<float>(squares) - static_cast<float>(sum * sum) / kPatchSamples};
}
