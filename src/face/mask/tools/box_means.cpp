#include "face/mask/refine.h"
#include "face/mask/tools/mask_tools.h"
#include "image/for_pixels.h"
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

}  // namespace

int BoxMean_U8(const uint8_t* src, int pitch, int w, int h, uint8_t* dst, int r) {
  return BoxMean(src, pitch, w, h, dst, r,
                 [mean = WindowMean(r)](int sum, int y) { return mean.OfBytes(sum, y); });
}

int BoxMean_I32(const int32_t* src, int w, int h, int32_t* dst, int r) {
  return BoxMean(src, w, w, h, dst, r, [mean = WindowMean(r)](int sum, int) { return mean(sum); });
}
