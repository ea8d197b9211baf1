#include "face/mask/refine.h"

#include "image/for_pixels.h"
#include "image/plane_ops.h"
#include "image/window_sums.h"

namespace {

// dst = mean(sum of the window, row).
template <typename Sample, typename Mean>
int BoxMean(const Sample* src, int pitch, int w, int h, Sample* dst, int r, Mean mean) {
  const Scratch<Sample> copy(int64_t{w} * h);
  if (!copy) return QHDR_ERR_NO_MEMORY;
  ForPixels(
      w, h, [](Sample s) { return s; }, PlaneView{copy.get(), w}, PlaneView{src, pitch});
  const auto terms = [&](int y) {
    const Sample* row = copy.get() + int64_t{y} * w;
    return [=](int x) { return std::array<int, 1>{row[x]}; };
  };
  const auto emit = [&](int y, int32_t* const(&sums)[1]) {
    Sample* out = dst + int64_t{y} * pitch;
    for (int x = 0; x < w; ++x) out[x] = static_cast<Sample>(mean(sums[0][x], y));
  };
  return ForWindowSums<1, int32_t>(w, h, r, RepeatEdge, terms, emit);
}

int WindowArea(int r) { return (2 * r + 1) * (2 * r + 1); }

}  // namespace

int BoxMean_U8(const uint8_t* src, int pitch, int w, int h, uint8_t* dst, int r) {
  const int n = WindowArea(r), share = (1 << 20) / n;
  return BoxMean(src, pitch, w, h, dst, r,
                 [=](int sum, int y) { return y == 0 ? sum / n : (sum * share) >> 20; });
}

int BoxMean_I32(const int32_t* src, int w, int h, int32_t* dst, int r) {
  // Vector code, unlike a division of integers, and as exact: half a unit more keeps whole
  // quotients from falling short.
  const double share = 1.0 / WindowArea(r);
  return BoxMean(src, w, w, h, dst, r, [=](int sum, int) {
    return static_cast<int32_t>((sum + (sum < 0 ? -0.5 : 0.5)) * share);
  });
}

int GuidedFilter_U8(const uint8_t* I, const uint8_t* p, uint8_t* q, int64_t pitch, int64_t w,
                    int64_t h, int64_t r, float eps) {
  if (!(eps > 0)) return QHDR_ERR_GENERAL;
  const int width = static_cast<int>(w), height = static_cast<int>(h);
  const int radius = static_cast<int>(r), line = static_cast<int>(pitch);
  const Scratch<uint8_t> meanI(pitch * h), meanP(pitch * h);
  const Scratch<int32_t> corrII(w * h), corrIp(w * h), A(w * h), B(w * h);
  if (!meanI || !meanP || !corrII || !corrIp || !A || !B) return QHDR_ERR_NO_MEMORY;

  const PlaneView guide{I, pitch};
  const auto multiply = [](uint8_t a, uint8_t b) { return a * b; };
  ForPixels(w, h, multiply, PlaneView{corrII.get(), w}, guide, guide);
  ForPixels(w, h, multiply, PlaneView{corrIp.get(), w}, guide, PlaneView{p, pitch});
  QHDR_TRY(BoxMean_U8(I, line, width, height, meanI.get(), radius));
  QHDR_TRY(BoxMean_U8(p, line, width, height, meanP.get(), radius));
  QHDR_TRY(BoxMean_I32(corrII.get(), width, height, corrII.get(), radius));
  QHDR_TRY(BoxMean_I32(corrIp.get(), width, height, corrIp.get(), radius));

  // q = A I + B, with A in 1/256.
  for (int64_t y = 0; y < h; ++y) {
    const uint8_t *mI = meanI.get() + y * pitch, *mP = meanP.get() + y * pitch;
    const int32_t *II = corrII.get() + y * w, *Ip = corrIp.get() + y * w;
    int32_t *a = A.get() + y * w, *b = B.get() + y * w;
    QHDR_VECTOR_LOOP
    for (int64_t x = 0; x < w; ++x) {
      const int covariance = Ip[x] - mI[x] * mP[x], variance = II[x] - mI[x] * mI[x];
      const int slope = SaturateToInt(static_cast<float>(covariance * 256) /
                                      (static_cast<float>(variance) + eps));
      a[x] = slope;
      b[x] = mP[x] - ((mI[x] * slope) >> 8);
    }
  }
  QHDR_TRY(BoxMean_I32(A.get(), width, height, A.get(), radius));
  QHDR_TRY(BoxMean_I32(B.get(), width, height, B.get(), radius));
  ForPixels(
      w, h, [](uint8_t i, int32_t a, int32_t b) { return std::clamp(b + ((i * a) >> 8), 0, 255); },
      PlaneView{q, pitch}, guide, PlaneView<const int32_t>{A.get(), w},
      PlaneView<const int32_t>{B.get(), w});
  return QHDR_OK;
}
