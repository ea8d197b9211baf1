#include "image/bicubic.h"

#include <algorithm>

#include "image/line_ring.h"

namespace {

constexpr int kSteps = 1024;  // fractions of a source sample

// The sum of four weights, and what a value is shifted by after both passes.
template <typename Sample>
constexpr int kWeightBits = sizeof(Sample) == 1 ? 11 : 9;
template <typename Sample>
constexpr int kWhite = sizeof(Sample) == 1 ? 255 : 1023;

struct Position {
  int sample;
  int fraction;  // 0 to kSteps
};

// Maps rows or columns of the result into the source.
struct Axis {
  Axis(int srcStart, int srcSize, int dstSize)
      : start(static_cast<float>(srcStart)),
        scale(static_cast<float>(srcSize) / static_cast<float>(dstSize)) {}

  Position operator()(int i) const {
    const float place = scale * static_cast<float>(i) + start;
    const int sample = static_cast<int>(place);
    const float beyond = place - static_cast<float>(sample);
    return {sample, static_cast<int>(beyond * kSteps + 0.5f)};
  }

  float start;
  float scale;
};

void LookUpWeights(const ResizeTables& tables, int fraction, int16_t weight[4]) {
  weight[0] = tables.far[fraction];
  weight[1] = tables.near[fraction];
  weight[2] = tables.near[kSteps - fraction];
  weight[3] = tables.far[kSteps - fraction];
}

// The Keys cubic with a = -0.5, in single precision.
void FillWeights(int sum, bool exact, ResizeTables* tables) {
  int16_t* near = tables->near;
  int16_t* far = tables->far;
  for (int i = 0; i < kSteps; ++i) {
    const float t = static_cast<float>(i) / kSteps;
    const float u = 1 + t;
    const float nearWeight = t * (t * (1.5f * t - 2.5f)) + 1;
    const float farWeight = u * (u * (2.5f - 0.5f * u) - 4) + 2;
    near[i] = static_cast<int16_t>(static_cast<float>(sum) * nearWeight + 0.5f);
    far[i] = static_cast<int16_t>(static_cast<float>(sum) * farWeight + 0.5f);
  }
  near[kSteps] = far[kSteps] = 0;
  if (!exact) return;
  for (int i = 0; i < kSteps / 2; ++i) {
    near[i] = static_cast<int16_t>(sum - far[i] - near[kSteps - i] - far[kSteps - i]);
  }
  near[kSteps / 2] = static_cast<int16_t>(sum / 2 - far[kSteps / 2]);
}

template <typename Sample>
void ResizeLine(const Sample* row, int srcWidth, const ResizeTables& tables, int dstWidth,
                int32_t* __restrict line) {
  const ResizeColumn* columns = tables.columns.get();
  // 10-bit samples beyond white would overflow the sums.
  const auto sampleAt = [row](int x) -> int { return std::min<int>(row[x], kWhite<Sample>); };
  const auto resizeAtEdge = [&](int begin, int end) {
    for (int x = begin; x < end; ++x) {
      line[x] = 0;
      for (int i = 0; i < 4; ++i) {
        line[x] +=
            columns[x].weight[i] * sampleAt(std::clamp(columns[x].first + i, 0, srcWidth - 1));
      }
    }
  };
  resizeAtEdge(0, tables.firstInterior);
  for (int x = tables.firstInterior; x < tables.endInterior; ++x) {
    const int first = columns[x].first;
    const int16_t* weight = columns[x].weight;
    line[x] = weight[0] * sampleAt(first) + weight[1] * sampleAt(first + 1) +
              weight[2] * sampleAt(first + 2) + weight[3] * sampleAt(first + 3);
  }
  resizeAtEdge(tables.endInterior, dstWidth);
}

template <typename Sample>
void CombineLines(const int32_t* const lines[4], const int16_t weight[4], Sample* __restrict dst,
                  int width) {
  constexpr int kShift = 2 * kWeightBits<Sample>;
  const int32_t *line0 = lines[0], *line1 = lines[1], *line2 = lines[2], *line3 = lines[3];
  const int weight0 = weight[0], weight1 = weight[1], weight2 = weight[2], weight3 = weight[3];
  for (int x = 0; x < width; ++x) {
    const int sum =
        weight0 * line0[x] + weight1 * line1[x] + weight2 * line2[x] + weight3 * line3[x];
    const int value = (sum + (1 << (kShift - 1))) >> kShift;
    dst[x] = static_cast<Sample>(std::clamp(value, 0, kWhite<Sample>));
  }
}

}  // namespace

template <typename Sample>
int BuildResizeTables(int srcWidth, const Rect* rect, int dstWidth, ResizeTables* tables) {
  if (!tables->columns.Allocate(dstWidth)) return QHDR_ERR_NO_MEMORY;
  FillWeights(1 << kWeightBits<Sample>, rect != nullptr, tables);
  const Axis axis(rect ? rect->left : 0, rect ? Width(*rect) : srcWidth, dstWidth);
  tables->firstInterior = 0;
  tables->endInterior = 0;
  for (int x = 0; x < dstWidth; ++x) {
    const Position position = axis(x);
    ResizeColumn& column = tables->columns[x];
    column.first = position.sample - 1;
    LookUpWeights(*tables, position.fraction, column.weight);
    if (column.first < 0) tables->firstInterior = x + 1;
    if (column.first + 3 < srcWidth) tables->endInterior = x + 1;
  }
  tables->endInterior = std::max(tables->firstInterior, tables->endInterior);
  return QHDR_OK;
}
template int BuildResizeTables<uint8_t>(int, const Rect*, int, ResizeTables*);
template int BuildResizeTables<uint16_t>(int, const Rect*, int, ResizeTables*);

template <typename Sample>
void ResizeBandKernel(const Image& src, const Rect& rect, const Image& dst,
                      const ResizeTables& tables, int32_t* lines, int top, int bottom) {
  const Axis axis(rect.top, Height(rect), dst.height);
  LineRing<int32_t, 4> ring(lines, dst.width);
  const auto resample = [&](int row, int32_t* line) {
    ResizeLine(Row<Sample>(src, 0, row), src.width, tables, dst.width, line);
  };
  for (int y = top; y < bottom; ++y) {
    const Position position = axis(y);
    const int32_t* around[4];
    for (int i = 0; i < 4; ++i) {
      around[i] = ring.Line(std::clamp(position.sample - 1 + i, 0, src.height - 1), resample);
    }
    int16_t weight[4];
    LookUpWeights(tables, position.fraction, weight);
    CombineLines(around, weight, Row<Sample>(dst, 0, y), dst.width);
  }
}
template void ResizeBandKernel<uint8_t>(const Image&, const Rect&, const Image&,
                                        const ResizeTables&, int32_t*, int, int);
template void ResizeBandKernel<uint16_t>(const Image&, const Rect&, const Image&,
                                         const ResizeTables&, int32_t*, int, int);
