#include "registration/patch_flow_search.h"

#include <cmath>

#include "image/row_bands.h"

namespace {

// The inverse of the sums of a patch's gradient products.
GradientWindow::InverseTensor InvertTensor(const int16_t* gradientX, const int16_t* gradientY) {
  int sumXX = 0, sumXY = 0, sumYY = 0;
  for (int k = 0; k < kPatchSamples; ++k) {
    sumXX += gradientX[k] * gradientX[k];
    sumXY += gradientX[k] * gradientY[k];
    sumYY += gradientY[k] * gradientY[k];
  }
  const float xx = static_cast<float>(sumXX);
  const float xy = static_cast<float>(sumXY);
  const float yy = static_cast<float>(sumYY);
  const float determinant = xx * yy - xy * xy;
  if (std::abs(determinant) < 0.001f) return {};
  return {yy / determinant, -xy / determinant, xx / determinant};
}

// The search for one patch, whose best flow so far it keeps.
class CellSearch {
 public:
  CellSearch(const FlowLevel& level, const PatchGradients& gradients, int iterations, int column,
             int row)
      : level_(level),
        gradients_(gradients),
        iterations_(iterations),
        column_(column),
        row_(row),
        reference_(ReferencePatch(level, column, row)),
        target_(SumOfSamples(reference_)),
        limit_(std::max(20, static_cast<int>(target_ * 0.015625 * 0.3))),
        best_(Match(level.flow.at(column, row))) {}

  // Takes a neighbour's flow where it fits better.
  void Try(Flow flow) {
    if (flow == best_.flow) return;
    const Candidate candidate = Match(flow);
    if (candidate.cost < best_.cost) best_ = candidate;
  }

  // Follows the gradients as long as the cost falls, and returns the final flow.
  Flow Refine() {
    const Flow start = best_.flow;
    const GradientWindow gradient = gradients_.Window(column_, row_);
    for (int i = 0; i < iterations_; ++i) {
      int slopeX = 0, slopeY = 0;
      for (int k = 0; k < kPatchSamples; ++k) {
        const auto difference =
            static_cast<int16_t>(best_.patch.samples[k] - reference_.samples[k]);
        slopeX += gradient.x[k] * difference;
        slopeY += gradient.y[k] * difference;
      }
      const Candidate next =
          Match(gradient.Step(best_.flow, static_cast<float>(slopeX), static_cast<float>(slopeY)));
      if (best_.cost <= next.cost) break;
      best_ = next;
    }
    return LimitStep(start, best_.flow);
  }

 private:
  struct Candidate {
    Flow flow;
    int cost;
    Patch patch;
  };

  Candidate Match(Flow flow) const {
    Candidate candidate = {flow, 0, SamplePatch(level_, column_, row_, flow)};
    MatchPatchMean(limit_, target_, &candidate.patch);
    candidate.cost = SumOfDifferences(reference_, candidate.patch);
    return candidate;
  }

  const FlowLevel& level_;
  const PatchGradients& gradients_;
  const int iterations_;
  const int column_;
  const int row_;
  const Patch reference_;
  const int target_;  // sum of the reference's samples
  const int limit_;   // 30% of their mean, at least 20
  Candidate best_;
};

}  // namespace

int PatchGradients::Create(const PaddedPlane& ref, int columns, int rows) {
  columns_ = columns;
  pitch_ = (ref.width() + kPatchSide - 1) / kPatchSide * kPatchSide;
  const size_t samples = size_t(pitch_) * rows * kPatchSide;
  if (!x_.Allocate(samples) || !y_.Allocate(samples) ||
      !inverse_.Allocate(size_t(columns) * rows)) {
    return QHDR_ERR_NO_MEMORY;
  }
  const int rowsPerBand = std::max(RowsPerBand(pitch_) / kPatchSide, 1);
  ForRowBands(rows, rowsPerBand, [&](int top, int bottom) {
    for (int y = top * kPatchSide; y < bottom * kPatchSide; ++y) FillRow(ref, y);
    for (int row = top; row < bottom; ++row) {
      for (int column = 0; column < columns; ++column) {
        GradientWindow window;
        LoadGradients(column, row, &window);
        inverse_[size_t(row) * columns + column] = InvertTensor(window.x, window.y);
      }
    }
  });
  return QHDR_OK;
}

// Sobel gradients of one row. The picture is mirrored at its edges; a patch that
// hangs over them sees the gradients of the last row and column again.
void PatchGradients::FillRow(const PaddedPlane& ref, int y) {
  int16_t* __restrict gradientX = x_.get() + int64_t{y} * pitch_;
  int16_t* __restrict gradientY = y_.get() + int64_t{y} * pitch_;
  const int lastX = ref.width() - 1;
  const int lastY = ref.height() - 1;
  y = std::min(y, lastY);
  const uint8_t* above = ref.at(0, y > 0 ? y - 1 : std::min(1, lastY));
  const uint8_t* here = ref.at(0, y);
  const uint8_t* below = ref.at(0, y < lastY ? y + 1 : std::max(lastY - 1, 0));
  const auto fill = [=](int x, int left, int right) {
    gradientX[x] = static_cast<int16_t>(
        above[right] - above[left] + 2 * (here[right] - here[left]) + below[right] - below[left]);
    gradientY[x] = static_cast<int16_t>(below[left] - above[left] + 2 * (below[x] - above[x]) +
                                        below[right] - above[right]);
  };
  fill(0, std::min(1, lastX), std::min(1, lastX));
  for (int x = 1; x < lastX; ++x) fill(x, x - 1, x + 1);
  if (lastX > 0) fill(lastX, lastX - 1, lastX - 1);
  std::fill(gradientX + lastX + 1, gradientX + pitch_, gradientX[lastX]);
  std::fill(gradientY + lastX + 1, gradientY + pitch_, gradientY[lastX]);
}

void PatchGradients::LoadGradients(int column, int row, GradientWindow* window) const {
  const size_t topLeft = (size_t(row) * pitch_ + column) * kPatchSide;
  LoadWindow(&x_[topLeft], pitch_, window->x);
  LoadWindow(&y_[topLeft], pitch_, window->y);
}

GradientWindow PatchGradients::Window(int column, int row) const {
  GradientWindow window;
  LoadGradients(column, row, &window);
  window.inverse = inverse_[size_t(row) * columns_ + column];
  return window;
}

Flow LimitStep(Flow from, Flow to) {
  constexpr float kMaxStep = 1.5f;
  return {from.x + std::clamp(to.x - from.x, -kMaxStep, kMaxStep),
          from.y + std::clamp(to.y - from.y, -kMaxStep, kMaxStep)};
}

void MatchPatchMean(int limit, int target, Patch* patch) {
  int shifted = 0;
  for (int i = 0; i < 4; ++i) {  // more than once, as samples stop at 0 and 255
    const int excess = (SumOfSamples(*patch) - target) / kPatchSamples;
    shifted = std::abs(shifted + excess);
    if (shifted > limit || excess == 0) return;
    const auto darker = static_cast<uint8_t>(std::max(excess, 0));
    const auto brighter = static_cast<uint8_t>(std::max(-excess, 0));
    for (uint8_t& sample : patch->samples) {
      sample = static_cast<uint8_t>(sample - std::min(sample, darker));
      sample = static_cast<uint8_t>(sample + std::min<uint8_t>(255 - sample, brighter));
    }
  }
}

void SearchLevel(FlowLevel* level, const PatchGradients& gradients, int iterations,
                 const uint8_t* moving) {
  const int columns = level->flow.width();
  const int rows = level->flow.height();
  for (const int step : {1, -1}) {  // down from the top left, then back up
    const int firstColumn = step > 0 ? 0 : columns - 1;
    const int firstRow = step > 0 ? 0 : rows - 1;
    for (int row = firstRow; row >= 0 && row < rows; row += step) {
      for (int column = firstColumn; column >= 0 && column < columns; column += step) {
        if (moving && !moving[size_t(row) * columns + column]) {
          level->flow.Set(column, row, {0, 0});
          continue;
        }
        CellSearch cell(*level, gradients, iterations, column, row);
        if (column != firstColumn) cell.Try(level->flow.at(column - step, row));
        if (row != firstRow) cell.Try(level->flow.at(column, row - step));
        level->flow.Set(column, row, cell.Refine());
      }
    }
  }
}
