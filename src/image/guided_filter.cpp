#include "image/guided_filter.h"

#include <algorithm>
#include <array>
#include <type_traits>

#include "image/for_pixels.h"
#include "image/window_sums.h"

namespace {

// A plane, seen from the corner of the area that is filtered.
template <typename Sample>
PlaneView<Sample> ViewFrom(const Rect& area, Sample* plane, int pitch) {
  return {plane + int64_t{area.top} * pitch + area.left, pitch};
}

// Not a number, from a flat guide without eps, counts as 0.
double ClampSlope(double value, double limit) {
  const double low = value > -limit ? value : -limit;
  const double inside = low < limit ? low : limit;
  return value == value ? inside : 0.0;
}

// The linear functions of the guide that fit each window: slopes in units of
// 1 / 1024 and offsets of 1 / 4, packed in rows of the area's width.
class LinearFit {
 public:
  template <typename Sample>
  [[nodiscard]] int Fit(const Sample* guide, int pitchGuide, const Sample* src, int pitchSrc,
                        const Rect& area, int r, int eps);

  // Calls emit(y, slopes, offsets) for each row, with the means over all windows
  // that hold the pixel.
  template <typename Emit>
  [[nodiscard]] int ForMeans(Emit emit) const;

 private:
  int width_ = 0;
  int height_ = 0;
  int r_ = 0;
  Scratch<int32_t> slopes_;
  Scratch<int32_t> offsets_;
};

template <typename Sample>
int LinearFit::Fit(const Sample* guide, int pitchGuide, const Sample* src, int pitchSrc,
                   const Rect& area, int r, int eps) {
  constexpr bool kBytes = std::is_same_v<Sample, uint8_t>;
  using Sum = std::conditional_t<kBytes, int32_t, double>;  // both exact
  constexpr double kMaxSlope = 32;
  constexpr double kMaxOffset = kBytes ? 2048 : 524288;

  width_ = std::max(Width(area), 0);
  height_ = std::max(Height(area), 0);
  r_ = r;
  const size_t pixels = size_t(width_) * height_;
  if (!slopes_.Allocate(pixels) || !offsets_.Allocate(pixels)) return QHDR_ERR_NO_MEMORY;

  const auto guides = ViewFrom(area, guide, pitchGuide);
  const auto sources = ViewFrom(area, src, pitchSrc);
  const auto terms = [=](int y) {
    return [p = sources.row(y), i = guides.row(y)](int x) {
      return std::array<int, 4>{p[x], i[x], i[x] * p[x], i[x] * i[x]};
    };
  };
  const int count = (2 * r + 1) * (2 * r + 1);
  const double share = 1.0 / count;
  const auto fit = [=, this](int y, Sum* const* sums) {
    const Sum* p = sums[0];
    const Sum* i = sums[1];
    const Sum* ip = sums[2];
    const Sum* ii = sums[3];
    int32_t* slopes = slopes_.get() + int64_t{y} * width_;
    int32_t* offsets = offsets_.get() + int64_t{y} * width_;
    const int columns = width_;
    QHDR_VECTOR_LOOP
    for (int x = 0; x < columns; ++x) {
      const double meanGuide = share * i[x];
      const double meanSource = share * p[x];
      const double covariance = share * ip[x] - meanGuide * meanSource;
      const double variance = share * ii[x] - meanGuide * meanGuide;
      const double slope = covariance / (variance + eps);
      const double offset = meanSource - meanGuide * slope;
      slopes[x] = static_cast<int32_t>(ClampSlope(slope, kMaxSlope) * 1024);
      offsets[x] = static_cast<int32_t>(ClampSlope(offset, kMaxOffset) * 4);
    }
    if constexpr (kBytes) {
      // Windows that are black or white throughout stay exactly that.
      QHDR_VECTOR_LOOP
      for (int x = 0; x < columns; ++x) {
        const bool flat = p[x] == 0 || p[x] == 255 * count;
        slopes[x] = flat ? 0 : slopes[x];
        offsets[x] = flat ? (p[x] == 0 ? 0 : 255 * 4) : offsets[x];
      }
    }
  };
  return ForWindowSums<4, Sum>(width_, height_, r, ReflectAtEdge, terms, fit);
}

template <typename Emit>
int LinearFit::ForMeans(Emit emit) const {
  const auto terms = [this](int y) {
    const int64_t start = int64_t{y} * width_;
    return [a = slopes_.get() + start, b = offsets_.get() + start](int x) {
      return std::array<int, 2>{a[x], b[x]};
    };
  };
  // Exact, as the quotient of two integers, and vector code, as theirs isn't.
  const double count = (2 * r_ + 1) * (2 * r_ + 1);
  const auto divide = [=, this](int y, int32_t* const* sums) {
    for (int q = 0; q < 2; ++q) {
      int32_t* sum = sums[q];
      const int columns = width_;
      for (int x = 0; x < columns; ++x) sum[x] = static_cast<int32_t>(sum[x] / count);
    }
    emit(y, sums[0], sums[1]);
  };
  return ForWindowSums<2, int32_t>(width_, height_, r_, ReflectAtEdge, terms, divide);
}

template <typename Sample>
int Filter(const Sample* guide, const Sample* src, Sample* dst, int pitchGuide, int pitchSrc,
           int pitchDst, int r, const Rect& area, double eps) {
  LinearFit fit;
  QHDR_TRY(fit.Fit(guide, pitchGuide, src, pitchSrc, area, r, static_cast<int>(eps)));
  const auto guides = ViewFrom(area, guide, pitchGuide);
  const auto results = ViewFrom(area, dst, pitchDst);
  return fit.ForMeans([&](int y, const int32_t* slopes, const int32_t* offsets) {
    const Sample* in = guides.row(y);
    Sample* out = results.row(y);
    const int columns = Width(area);
    QHDR_VECTOR_LOOP
    for (int x = 0; x < columns; ++x) {
      const int value = (slopes[x] * in[x] + offsets[x] * 256) >> 10;
      if constexpr (std::is_same_v<Sample, uint8_t>) {
        out[x] = static_cast<uint8_t>(std::clamp(value, 0, 255));
      } else {
        out[x] = static_cast<Sample>(value);
      }
    }
  });
}

}  // namespace

int GuidedFilter(const Image* guide, const Image* src, Image* dst, int r, const Rect* rect,
                 double eps) {
  const Rect area = rect ? *rect : Rect{0, 0, src->width, src->height};
  return Filter(guide->plane[0], src->plane[0], dst->plane[0], guide->pitch[0], src->pitch[0],
                dst->pitch[0], r, area, eps);
}

int GuidedFilter16(const int16_t* guide, const int16_t* src, int16_t* dst, int width, int height,
                   int pitchGuide, int pitchSrc, int pitchDst, int r, const Rect* rect,
                   double eps) {
  const Rect area = rect ? *rect : Rect{0, 0, width, height};
  return Filter(guide, src, dst, pitchGuide, pitchSrc, pitchDst, r, area, eps);
}

int GuidedFilter16AB(const int16_t* guide, const int16_t* src, int16_t* meanA, int16_t* meanB,
                     int width, int height, int pitchGuide, int pitchSrc, int /*pitchMeanA*/,
                     int /*pitchMeanB*/, int r, const Rect* rect, double eps) {
  const Rect area = rect ? *rect : Rect{0, 0, width, height};
  LinearFit fit;
  QHDR_TRY(fit.Fit(guide, pitchGuide, src, pitchSrc, area, r, static_cast<int>(eps)));
  const auto slopesOut = ViewFrom(area, meanA, width);
  const auto offsetsOut = ViewFrom(area, meanB, width);
  return fit.ForMeans([&](int y, const int32_t* slopes, const int32_t* offsets) {
    std::copy_n(slopes, Width(area), slopesOut.row(y));
    std::copy_n(offsets, Width(area), offsetsOut.row(y));
  });
}
