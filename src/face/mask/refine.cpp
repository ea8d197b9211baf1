#include "face/mask/refine.h"

#include "image/plane_ops.h"
#include "image/window_sums.h"

int GuidedFilter_U8(const uint8_t* I, const uint8_t* p, uint8_t* q, int64_t pitch, int64_t w,
                    int64_t h, int64_t r, float eps) {
  if (!(eps > 0)) return QHDR_ERR_GENERAL;
  const int width = static_cast<int>(w), height = static_cast<int>(h);
  const int radius = static_cast<int>(r);
  // For each window the line q = A I + B that fits it, with A in 1/256.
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
    const int32_t *sumI = sums[0], *sumP = sums[1], *sumII = sums[2], *sumIp = sums[3];
    int32_t *a = A + y * w, *b = B + y * w;
    QHDR_VECTOR_LOOP
    for (int x = 0; x < width; ++x) {
      const int meanI = mean.OfBytes(sumI[x], y), meanP = mean.OfBytes(sumP[x], y);
      const int covariance = mean(sumIp[x]) - meanI * meanP;
      const int variance = mean(sumII[x]) - meanI * meanI;
      const int slope = SaturateToInt(static_cast<float>(covariance * 256) /
                                      (static_cast<float>(variance) + eps));
      a[x] = slope;
      b[x] = meanP - ((meanI * slope) >> 8);
    }
  };
  QHDR_TRY((ForWindowSums<4, int32_t>(width, height, radius, RepeatEdge, products, fit)));

  // Each pixel takes the mean of the lines of all windows that hold it.
  const auto linesOf = [=](int y) {
    return [a = A + y * w, b = B + y * w](int x) { return std::array<int, 2>{a[x], b[x]}; };
  };
  const auto apply = [=](int y, int32_t* const(&sums)[2]) {
    const int32_t *sumA = sums[0], *sumB = sums[1];
    const uint8_t* guide = I + y * pitch;
    uint8_t* out = q + y * pitch;
    QHDR_VECTOR_LOOP
    for (int x = 0; x < width; ++x) {
      const int value = mean(sumB[x]) + ((guide[x] * mean(sumA[x])) >> 8);
      out[x] = static_cast<uint8_t>(std::clamp(value, 0, 255));
    }
  };
  return ForWindowSums<2, int32_t>(width, height, radius, RepeatEdge, linesOf, apply);
}
