// Blending Laplacian pyramids: the heart of the exposure fusion. Luma has 12 bits,
// weights 4096 for 1, both in signed 16-bit samples.
#pragma once

#include <cstdint>

#include "merge/fusion/fusion.h"
#include "merge/fusion/pyramid.h"

// The side of the next coarser level; always even.
inline int NextLevelSize(int size) { return (((size + 1) >> 1) + 1) & ~1; }

// One level of the images to blend. All planes have one size and pitch.
struct BlendLevel {
  int width;
  int height;
  int pitch;
  int count;  // images
  int16_t* luma[kMaxFusionFrames];
  int16_t* weight[kMaxFusionFrames];

  PlaneView<int16_t> Luma(int i) const { return {luma[i], width, height, pitch}; }
  PlaneView<int16_t> Weight(int i) const { return {weight[i], width, height, pitch}; }
  // The blended level takes the place of the last image's weights.
  PlaneView<int16_t> Blended() const { return Weight(count - 1); }
};

// Blends `count` columns of one finer row, from column `left` (even) on, and adds
// what the coarser level has blended. The pointers stand at that column.
void BlendRow(const BlendLevel& coarse, int y, int left, int count, const int16_t* const* luma,
              const int16_t* const* weight, int16_t* out);

// Blend a whole level: one with a coarser level below it, and the coarsest.
void BlendOnto(const BlendLevel& coarse, const BlendLevel& level);
void BlendCoarsest(const BlendLevel& level);
