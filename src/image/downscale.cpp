#include "image/downscale.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "image/format.h"
#include "image/plane_ops.h"

namespace {

constexpr int kMaxTaps = 8;

// A mean out of a sum: (sum + round) >> shift.
struct Mean {
  int round;
  int shift;
};

template <typename Src, typename Dst, typename Sum>
Dst Divide(Sum sum, Mean mean) {
  const Sum value = static_cast<Sum>(sum + mean.round) >> mean.shift;
  if constexpr (sizeof(Src) > sizeof(Dst)) return static_cast<Dst>(std::min<Sum>(value, 255));
  return static_cast<Dst>(value);
}

// The integer type of that many bytes.
template <int kBytes>
using Word = std::conditional_t<
    kBytes == 1, uint8_t,
    std::conditional_t<kBytes == 2, uint16_t, std::conditional_t<kBytes == 4, uint32_t, uint64_t>>>;

// Writes the means of blocks `begin` to `end` - 1, which lie within the kTaps rows. Of
// each row's kFactor samples, kTaps count, evenly spaced from `first` on.
template <typename Src, typename Dst, int kFactor, int kTaps>
void AverageBlocks(const Src* const* rows, int first, Dst* __restrict dst, int begin, int end,
                   Mean mean) {
  constexpr int kStep = kFactor / kTaps;
  constexpr int kBytes = kFactor * sizeof(Src);
  const Src* row[kTaps];
  std::copy_n(rows, kTaps, row);
  for (int x = begin; x < end; ++x) {
    if constexpr (kBytes <= 8) {
      // One load for all samples of a row, as compilers vectorise strided loads badly.
      // Their sum fits the same word.
      Word<kBytes> sum = 0;
      for (int j = 0; j < kTaps; ++j) {
        Word<kBytes> samples;
        std::memcpy(&samples, row[j] + x * kFactor, kBytes);
        samples >>= 8 * sizeof(Src) * first;
        for (int i = 0; i < kTaps; ++i) {
          sum += static_cast<Src>(samples >> (8 * sizeof(Src) * kStep * i));
        }
      }
      dst[x] = Divide<Src, Dst>(sum, mean);
    } else {
      uint32_t sum = 0;
      for (int j = 0; j < kTaps; ++j) {
        for (int i = 0; i < kTaps; ++i) sum += row[j][x * kFactor + first + i * kStep];
      }
      dst[x] = Divide<Src, Dst>(sum, mean);
    }
  }
}

template <typename Src, typename Dst>
using BlockFunction = void (*)(const Src* const* rows, int first, Dst* dst, int begin, int end,
                               Mean mean);

template <typename Src, typename Dst>
BlockFunction<Src, Dst> ChooseBlocks(int factor, int taps) {
  if (taps == 4) {
    return factor == 8 ? AverageBlocks<Src, Dst, 8, 4> : AverageBlocks<Src, Dst, 16, 4>;
  }
  switch (factor) {
    case 2:
      return AverageBlocks<Src, Dst, 2, 2>;
    case 4:
      return AverageBlocks<Src, Dst, 4, 2>;
    case 8:
      return AverageBlocks<Src, Dst, 8, 2>;
    default:
      return AverageBlocks<Src, Dst, 16, 2>;
  }
}

// What to sample for one plane of the result.
struct Sampling {
  int plane;  // of the source
  int first;  // 1 for the second member of interleaved chroma
  int factor;
  int taps;  // in each direction
  Mean mean;
};

// Taps beyond the last column or row move to the last but one.
int Inside(int position, int size) { return position < size ? position : size - 2; }

template <typename Src, typename Dst>
void AveragePlane(const Image& src, const Sampling& from, const Image& dst, int dstPlane,
                  const Rect& area) {
  const PlaneInfo& info = FindFormat(src.format)->plane[from.plane];
  const bool pairs = info.yShare == 2;
  const int width = pairs ? src.width & ~1 : src.width;  // an odd column has no chroma
  const int lines = src.height / info.yShare;
  const int step = from.factor / from.taps;
  const auto averageBlocks = ChooseBlocks<Src, Dst>(from.factor, from.taps);
  const int whole = std::max(std::min(width / from.factor, area.right), area.left);
  for (int y = area.top; y < area.bottom; ++y) {
    const Src* rows[kMaxTaps];
    for (int i = 0; i < from.taps; ++i) {
      const int line = Inside(y * from.factor + i * step, src.height) / info.yShare;
      rows[i] = Row<Src>(src, from.plane, std::min(line, lines - 1));
    }
    Dst* out = Row<Dst>(dst, dstPlane, y);
    averageBlocks(rows, from.first, out, area.left, whole, from.mean);
    for (int x = whole; x < area.right; ++x) {
      const int column = Inside(x * from.factor, width);
      uint32_t sum = 0;
      for (int i = 0; i < from.taps; ++i) {
        const int tap = Inside(column + i * step, width) + from.first;
        for (int j = 0; j < from.taps; ++j) sum += rows[j][tap];
      }
      out[x] = Divide<Src, Dst>(sum, from.mean);
    }
  }
}

struct Conversion {
  uint32_t dst;
  uint32_t src;
  int factors;  // their sum
};

// NV12 stands for all 8-bit frames.
constexpr Conversion kConversions[] = {
    {QVL_PAF_GRAY, QVL_PAF_YUV444P, 1 | 2 | 4 | 8},
    {QVL_PAF_GRAY, QVL_PAF_GRAY, 1 | 2 | 4 | 8},
    {QVL_PAF_GRAY, QVL_PAF_NV12, 1 | 2 | 4 | 8},
    {QVL_PAF_GRAY, QVL_PAF_GRAY16, 2 | 4 | 8},
    {QVL_PAF_GRAY, QVL_PAF_P010_LSB, 2 | 4 | 8},
    {QVL_PAF_YUV444P, QVL_PAF_YUV444P, 2 | 4},
    {QVL_PAF_YUV444P, QVL_PAF_NV12, 4 | 8 | 16},
    {QVL_PAF_YUV444P, QVL_PAF_P010_LSB, 4 | 8 | 16},
    {QVL_PAF_GRAY16, QVL_PAF_P010_LSB, 2 | 4 | 8},
    {QVL_PAF_YUV444P16, QVL_PAF_P010_LSB, 4 | 8 | 16},
};

bool CanDownscale(uint32_t src, uint32_t dst, int factor) {
  if ((factor & (factor - 1)) != 0) return false;
  if (IsByteFrame(src)) src = QVL_PAF_NV12;
  for (const Conversion& known : kConversions) {
    if (known.src == src && known.dst == dst) return (known.factors & factor) != 0;
  }
  return false;
}

// The part of the small image that covers the rectangle.
Rect CoveringArea(const Rect& rect, int factor, const Image& dst) {
  const auto begin = [&](int edge) { return std::max((edge / factor - 1) & ~1, 0); };
  return {begin(rect.left), begin(rect.top),
          std::min(DownscaledSize(rect.right, factor), dst.width),
          std::min(DownscaledSize(rect.bottom, factor), dst.height)};
}

template <typename Sample>
void ReplicatePlane(const Image& image, int plane, const Rect& valid) {
  ReplicateOutsideRect(Row<Sample>(image, plane, 0), image.width, image.height,
                       PitchIn<Sample>(image, plane), &valid);
}

}  // namespace

int DownscaleImage(const Image* src, Image* dst, int factor, const Rect* rect) {
  if (factor < 1) return QHDR_ERR_UNSUPPORTED;
  if (dst->width != DownscaledSize(src->width, factor) ||
      dst->height != DownscaledSize(src->height, factor)) {
    return QHDR_ERR_INVALID_PARAM;
  }
  if (!CanDownscale(src->format, dst->format, factor)) return QHDR_ERR_UNSUPPORTED;

  Rect area = CoveringArea(rect ? *rect : Rect{0, 0, src->width, src->height}, factor, *dst);
  if (factor == 1) {
    area.right = std::min(area.right, src->width);
    area.bottom = std::min(area.bottom, src->height);
    CopyPlane(Row<uint8_t>(*dst, 0, area.top) + area.left, dst->pitch[0],
              Row<uint8_t>(*src, 0, area.top) + area.left, src->pitch[0], Width(area),
              Height(area));
    ReplicateBorder(dst, area);
    return QHDR_OK;
  }

  const FormatInfo& from = *FindFormat(src->format);
  const FormatInfo& to = *FindFormat(dst->format);
  const bool wideSource = from.sampleBytes == 2;
  const bool narrowing = wideSource && to.sampleBytes == 1;
  const auto averagePlane = !wideSource ? AveragePlane<uint8_t, uint8_t>
                            : narrowing ? AveragePlane<uint16_t, uint8_t>
                                        : AveragePlane<uint16_t, uint16_t>;
  for (int k = 0; k < to.planes; ++k) {
    const bool pairs = k > 0 && from.planes == 2;
    const int taps = factor < 8 || pairs ? 2 : 4;
    Mean mean = taps == 2 ? Mean{2, 2} : Mean{8, 4};
    if (narrowing) {
      mean.shift += from.bits - to.bits;
      // Gray images round the 8-bit value, colour images the 10-bit one.
      if (to.planes == 1) mean.round *= 4;
    }
    const bool second = pairs && (k == 2) == (from.uPlace == 0);
    averagePlane(*src, {pairs ? 1 : k, second ? 1 : 0, factor, taps, mean}, *dst, k, area);
  }
  ReplicateBorder(dst, area);
  return QHDR_OK;
}

namespace {

template <typename Dst>
void BlockMean(const uint8_t* src, int srcWidth, int srcHeight, int srcPitch, Dst* dst,
               int dstWidth, int dstHeight, int dstPitch, int k) {
  constexpr BlockFunction<uint8_t, Dst> kWholeBlocks[] = {
      AverageBlocks<uint8_t, Dst, 1, 1>, AverageBlocks<uint8_t, Dst, 2, 2>,
      AverageBlocks<uint8_t, Dst, 4, 4>, AverageBlocks<uint8_t, Dst, 8, 8>};
  const Mean mean = {k > 0 ? 1 << (2 * k - 1) : 0, 2 * k};
  for (int y = 0; y < dstHeight; ++y) {
    const int top = std::min(y << k, srcHeight);
    const int bottom = std::min((y + 1) << k, srcHeight);
    Dst* out = dst + int64_t{y} * dstPitch;
    int x = 0;
    if (k <= 3 && bottom - top == 1 << k) {
      const uint8_t* rows[kMaxTaps];
      for (int i = 0; i < 1 << k; ++i) rows[i] = src + int64_t{top + i} * srcPitch;
      x = std::min(srcWidth >> k, dstWidth);
      kWholeBlocks[k](rows, 0, out, 0, x, mean);
    }
    for (; x < dstWidth; ++x) {
      const int left = std::min(x << k, srcWidth);
      const int right = std::min((x + 1) << k, srcWidth);
      uint32_t sum = 0;
      for (int row = top; row < bottom; ++row) {
        for (int i = left; i < right; ++i) sum += src[int64_t{row} * srcPitch + i];
      }
      out[x] = Divide<uint8_t, Dst>(sum, mean);
    }
  }
}

}  // namespace

void BlockMeanU8(const uint8_t* src, int srcWidth, int srcHeight, int srcPitch, uint8_t* dst,
                 int dstWidth, int dstHeight, int dstPitch, int k) {
  BlockMean(src, srcWidth, srcHeight, srcPitch, dst, dstWidth, dstHeight, dstPitch, k);
}

void BlockMeanU8ToU16(const uint8_t* src, int srcWidth, int srcHeight, int srcPitch, uint16_t* dst,
                      int dstWidth, int dstHeight, int dstPitch, int k) {
  BlockMean(src, srcWidth, srcHeight, srcPitch, dst, dstWidth, dstHeight, dstPitch, k);
}

void ReplicateBorder(Image* image, const Rect& valid) {
  const FormatInfo& format = *FindFormat(image->format);
  const auto replicatePlane =
      format.sampleBytes == 2 ? ReplicatePlane<uint16_t> : ReplicatePlane<uint8_t>;
  for (int k = 0; k < format.planes; ++k) replicatePlane(*image, k, valid);
}
