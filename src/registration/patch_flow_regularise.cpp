#include "registration/patch_flow_regularise.h"

#include <cmath>

#include "image/rank_filter.h"

void PatchMeans(const FlowLevel& level, uint8_t* means) {
  for (int row = 0; row < level.flow.height(); ++row) {
    for (int column = 0; column < level.flow.width(); ++column) {
      const int sum = SumOfSamples(ReferencePatch(level, column, row));
      *means++ = static_cast<uint8_t>((sum + kPatchSamples / 2) / kPatchSamples);
    }
  }
}

int RegulariseLevelFlow(FlowLevel* level, int halvings) {
  // What a smoothed flow may cost: a mean squared difference of 128 a sample.
  constexpr double kTolerance = 128 * kPatchSamples;

  FlowGrid* own = &level->flow;
  FlowGrid smooth;
  QHDR_TRY(smooth.Create(own->width(), own->height()));
  Scratch<uint8_t> guide(size_t(own->width()) * own->height());
  if (!guide) return QHDR_ERR_NO_MEMORY;

  smooth.CopyFrom(*own);
  QHDR_TRY(MedianFlow3x3(&smooth, 1));
  PatchMeans(*level, guide.get());
  SmoothFlowByGuide(guide.get(), &smooth);
  SmoothFlowBySimilarity(&smooth, std::ldexp(4.0f, -halvings));  // 4 pixels of the frame

  for (int row = 0; row < own->height(); ++row) {
    for (int column = 0; column < own->width(); ++column) {
      const Patch reference = ReferencePatch(*level, column, row);
      const auto error = [&](const FlowGrid& grid) {
        return SquaredDifferences(reference,
                                  SamplePatch(*level, column, row, grid.at(column, row)));
      };
      const SquaredError before = error(*own);
      const SquaredError after = error(smooth);
      if (before.plain + kTolerance > after.plain &&
          before.aroundMean + kTolerance > after.aroundMean) {
        own->Set(column, row, smooth.at(column, row));
      }
    }
  }
  return QHDR_OK;
}

int FinishFinestFlow(FlowLevel* level) {
  constexpr int kNearlyClipped = 15648;  // sum of a patch with a mean of 244.5
  constexpr double kTolerance = 32;
  constexpr float kFlat = 4 * kPatchSamples;  // a standard deviation of 2

  FlowGrid* flow = &level->flow;
  const int columns = flow->width();
  const int rows = flow->height();
  Scratch<uint8_t> still(size_t(columns) * rows);
  if (!still) return QHDR_ERR_NO_MEMORY;

  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      uint8_t* mark = &still[size_t(row) * columns + column];
      const Patch reference = ReferencePatch(*level, column, row);
      // What clips in one exposure has texture in another, but nothing to compare it with.
      const bool flat = SquaredDifferences(reference, Patch{}).aroundMean < kFlat;
      *mark = flat ? 255 : 0;
      if (flat || SumOfSamples(reference) < kNearlyClipped) continue;
      const auto error = [&](Flow candidate) {
        return SquaredDifferences(reference, SamplePatch(*level, column, row, candidate))
            .aroundMean;
      };
      if (error(flow->at(column, row)) + kTolerance > error({0, 0})) *mark = 255;
    }
  }
  // Only cells whose whole neighbourhood is marked count; strays don't.
  QHDR_TRY(medianfilter_3x3(still.get(), still.get(), columns, rows, columns, 1));
  QHDR_TRY(minfilter_3x3(still.get(), still.get(), columns, rows, columns, 1));
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      if (still[size_t(row) * columns + column]) flow->Set(column, row, {0, 0});
    }
  }

  QHDR_TRY(MedianFlow5x5(flow, 6));
  QHDR_TRY(MedianFlow3x3(flow, 6));
  return QHDR_OK;
}
