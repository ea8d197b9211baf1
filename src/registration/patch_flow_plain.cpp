#include "registration/patch_flow_plain.h"

#include <numeric>

#include "image/row_bands.h"
#include "registration/patch_flow_regularise.h"

namespace {

constexpr int kRowsPerBand = 8;  // of cells

// Adds up a value for each sample of a patch, column by column and then across, so
// that vector code and plain code give the same float.
template <typename Value>
float SumOverPatch(Value value) {
  float columns[kPatchSide] = {};
  for (int y = 0; y < kPatchSide; ++y) {
    for (int x = 0; x < kPatchSide; ++x) columns[x] += value(kPatchSide * y + x);
  }
  return std::accumulate(columns, columns + kPatchSide, 0.0f);
}

// What a flow leaves between a reference patch and the other picture.
struct Residual {
  Flow flow;
  float differences[kPatchSamples];
  float sum;
  float cost;
};

Residual Measure(const FlowLevel& level, const Patch& reference, int column, int row, Flow flow) {
  const auto [source, ax, ay] = LocatePatch(level, column, row, flow);
  const float lowerRight = ax * ay;
  const float lowerLeft = (1 - ax) * ay;
  const float upperRight = ax * (1 - ay);
  const float upperLeft = 1 - lowerRight - lowerLeft - upperRight;

  Residual residual = {flow, {}, 0, 0};
  for (int y = 0; y < kPatchSide; ++y) {
    const uint8_t* upper = source + int64_t{y} * level.cur.pitch();
    const uint8_t* lower = upper + level.cur.pitch();
    for (int x = 0; x < kPatchSide; ++x) {
      const int i = kPatchSide * y + x;
      const float sample = upperLeft * upper[x] + upperRight * upper[x + 1] + lowerLeft * lower[x] +
                           lowerRight * lower[x + 1];
      residual.differences[i] = sample - reference.samples[i];
    }
  }
  const float* differences = residual.differences;
  residual.sum = SumOverPatch([=](int i) { return differences[i]; });
  const float squares = SumOverPatch([=](int i) { return differences[i] * differences[i]; });
  residual.cost = squares - residual.sum * residual.sum / kPatchSamples;
  return residual;
}

// Gives each cell the best of its own flow and those of its neighbours before it in
// the pass; step is 1 for the pass from the top left, -1 for the one back.
void PropagateFlowZssd(const FlowLevel& level, const FlowGrid& in, FlowGrid* out, int step) {
  const int columns = in.width();
  const int rows = in.height();
  ForRowBands(rows, kRowsPerBand, [&](int top, int bottom) {
    for (int row = top; row < bottom; ++row) {
      for (int column = 0; column < columns; ++column) {
        const Patch reference = ReferencePatch(level, column, row);
        const auto cost = [&](Flow flow) {
          return Measure(level, reference, column, row, flow).cost;
        };
        Flow flow = in.at(column, row);
        float best = cost(flow);
        const auto tryCell = [&](int otherColumn, int otherRow) {
          if (otherColumn < 0 || otherColumn >= columns || otherRow < 0 || otherRow >= rows) return;
          const Flow other = in.at(otherColumn, otherRow);
          const float otherCost = cost(other);
          if (otherCost >= best) return;
          flow = other;
          best = otherCost;
        };
        tryCell(column - step, row);
        tryCell(column, row - step);
        out->Set(column, row, flow);
      }
    }
  });
}

// Follows the gradients from each cell's flow as long as the cost falls.
void RefineFlowZssd(const FlowLevel& level, const PatchGradients& gradients, int iterations,
                    const FlowGrid& in, FlowGrid* out) {
  ForRowBands(in.height(), kRowsPerBand, [&](int top, int bottom) {
    for (int row = top; row < bottom; ++row) {
      for (int column = 0; column < in.width(); ++column) {
        const Patch reference = ReferencePatch(level, column, row);
        const GradientWindow gradient = gradients.Window(column, row);
        const Flow start = in.at(column, row);
        Residual best = Measure(level, reference, column, row, start);
        for (int i = 0; i < iterations; ++i) {
          const auto slope = [&](const int16_t* along) {
            const float sum = static_cast<float>(std::accumulate(along, along + kPatchSamples, 0));
            return SumOverPatch([&](int k) { return best.differences[k] * along[k]; }) -
                   best.sum * sum / kPatchSamples;
          };
          const Flow next = gradient.Step(best.flow, slope(gradient.x), slope(gradient.y));
          const Residual residual = Measure(level, reference, column, row, next);
          if (best.cost <= residual.cost) break;
          best = residual;
        }
        out->Set(column, row, LimitStep(start, best.flow));
      }
    }
  });
}

}  // namespace

int SearchLevelPlain(FlowLevel* level, const PatchGradients& gradients, int iterations) {
  FlowGrid spread;
  QHDR_TRY(spread.Create(level->flow.width(), level->flow.height()));
  for (const int step : {1, -1}) {
    PropagateFlowZssd(*level, level->flow, &spread, step);
    RefineFlowZssd(*level, gradients, iterations, spread, &level->flow);
  }
  return QHDR_OK;
}

int BlendLevelFlowPlain(FlowLevel* level) {
  constexpr float kTextured = 32;  // variance of a patch that needs no smoothing
  constexpr float kReach = 0.125f;

  FlowGrid* flow = &level->flow;
  FlowGrid smooth;
  QHDR_TRY(smooth.Create(flow->width(), flow->height()));
  Scratch<uint8_t> guide(size_t(flow->width()) * flow->height());
  if (!guide) return QHDR_ERR_NO_MEMORY;

  QHDR_TRY(MedianFlow3x3(flow, 1));
  smooth.CopyFrom(*flow);
  PatchMeans(*level, guide.get());
  SmoothFlowByGuide(guide.get(), &smooth);
  for (int row = 0; row < flow->height(); ++row) {
    for (int column = 0; column < flow->width(); ++column) {
      const float variance =
          SquaredDifferences(ReferencePatch(*level, column, row), Patch{}).aroundMean /
          kPatchSamples;
      const float share = variance < kTextured ? 1 - variance / kTextured : 0;
      const Flow even = smooth.at(column, row);
      const Flow median = flow->at(column, row);
      flow->Set(column, row,
                {share * even.x + (1 - share) * median.x, share * even.y + (1 - share) * median.y});
    }
  }
  SmoothFlowBySimilarity(flow, kReach);
  return QHDR_OK;
}
