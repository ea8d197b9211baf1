// The search for each patch of one level: flows spread from cell to cell, then
// gradient steps refine them.
#pragma once

#include <cstdint>

#include "registration/patch_flow_level.h"

// The reference's gradients in one patch, and how its differences move the flow.
struct GradientWindow {
  // The inverse of the sums of gradient products; 0 where there is none, and the
  // patch then never moves.
  struct InverseTensor {
    float xx;
    float xy;
    float yy;
  };

  // Takes a step from the sums of the differences times the gradients.
  Flow Step(Flow flow, float slopeX, float slopeY) const {
    return {flow.x - (inverse.xx * slopeX + inverse.xy * slopeY),
            flow.y - (inverse.xy * slopeX + inverse.yy * slopeY)};
  }

  int16_t x[kPatchSamples];
  int16_t y[kPatchSamples];
  InverseTensor inverse;
};

// The gradients of a reference picture.
class PatchGradients {
 public:
  // For the patches of a grid of columns x rows cells. Returns 0 or 4.
  [[nodiscard]] int Create(const PaddedPlane& ref, int columns, int rows);
  GradientWindow Window(int column, int row) const;

 private:
  void FillRow(const PaddedPlane& ref, int y);
  void LoadGradients(int column, int row, GradientWindow* window) const;

  int columns_ = 0;
  int pitch_ = 0;
  Scratch<int16_t> x_, y_;
  Scratch<GradientWindow::InverseTensor> inverse_;
};

// One pass moves a flow by at most 1.5 samples in each direction.
Flow LimitStep(Flow from, Flow to);

// Shifts the samples by whole levels until their sum is near the target; not at all
// when that takes more than `limit` levels.
void MatchPatchMean(int limit, int target, Patch* patch);

// Improves the level's flows. Patches are compared after bringing them to the
// reference's brightness.
//   iterations  gradient steps a cell, in each of the two passes
//   moving      one byte a cell, 0 for those that are known to stand still; null
//               when none are
void SearchLevel(FlowLevel* level, const PatchGradients& gradients, int iterations,
                 const uint8_t* moving);
