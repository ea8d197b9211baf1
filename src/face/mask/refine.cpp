#include "face/mask/refine.h"

#include "image/for_pixels.h"
#include "image/plane_ops.h"
#include "image/window_sums.h"

namespace {

// Fits the line q = a I + b, with a in 1/256, to each window of row y. sums: of I, p, I I and
// I p. By value, as the integers that it writes could otherwise be its own bounds.
void FitLines(int32_t* const (&sums)[4], int y, int width, WindowMean mean, float eps, int32_t* a,
              int32_t* b) {
  const int32_t *sumI = sums[0], *sumP = sums[1], *sumII = sums[2], *sumIp = sums[3];
  QHDR_VECTOR_LOOP
  for (int x = 0; x < width; ++x) {
    const int meanI = mean.OfBytes(sumI[x], y), meanP = mean.OfBytes(sumP[x], y);
    const int covariance = mean(sumIp[x]) - meanI * meanP;
    const int variance = mean(sumII[x]) - meanI * meanI;
    const int slope =
        SaturateToInt(static_cast<float>(covariance * 256) / (static_cast<float>(variance) + eps));
    a[x] = slope;
    b[x] = meanP - ((meanI * slope) >> 8);
  }
}

}  // namespace

int GuidedFilter_U8(const uint8_t* I, const uint8_t* p, uint8_t* q, int64_t pitch, int64_t w,
                    int64_t h, int64_t r, float eps) {
  if (!(eps > 0)) return QHDR_ERR_GENERAL;
  const int width = static_cast<int>(w), height = static_cast<int>(h);
  const int radius = static_cast<int>(r);
  const Scratch<int32_t> lines(2 * w * h);
  if (!lines) return QHDR_ERR_NO_MEMORY;
  int32_t *A = lines.get(), *B = A + w * h;
  const WindowMean mean(radius);

  const auto products = [=](int y) {
    return [i = I + y * pitch, m = p + y * pitch](int x) {
      return std::array<int, 4>{i[x], m[x], i[x] * i[x], i[x] * m[x]};
    };
  };
  const auto fit = [=](int y, int32_t* const(&sums)[4]) {
    FitLines(sums, y, width, mean, eps, A + y * w, B + y * w);
  };
  QHDR_TRY((ForWindowSums<4, int32_t>(width, height, radius, RepeatEdge, products, fit)));

  // Each pixel follows the mean of the lines of all windows that hold it.
  const auto linesOf = [=](int y) {
    return [a = A + y * w, b = B + y * w](int x) { return std::array<int, 2>{a[x], b[x]}; };
  };
  const auto follow = [=](int y, int32_t* const(&sums)[2]) {
    const auto value = [mean](uint8_t i, int32_t sumA, int32_t sumB) {
      return std::clamp(mean(sumB) + ((i * mean(sumA)) >> 8), 0, 255);
    };
    MapRow(q + y * pitch, width, value, I + y * pitch, sums[0], sums[1]);
  };
  return ForWindowSums<2, int32_t>(width, height, radius, RepeatEdge, linesOf, follow);
}
