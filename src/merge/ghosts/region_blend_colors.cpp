#include "merge/ghosts/region_blend_colors.h"

#include <algorithm>
#include <cstdlib>

#include "image/convert.h"
#include "image/format.h"
#include "image/gray_ops.h"
#include "image/histogram.h"

namespace {

// What differs between 8-bit and 10-bit pictures.
template <typename Sample>
struct Depth;
template <>
struct Depth<uint8_t> {
  static constexpr int kBits = 8;
  static constexpr int kChangeBits = 3;
  static constexpr uint32_t kBgrFormat = QVL_PAF_BGR24;
  static constexpr float kGain = 1.0f;  // by which leaving pixels out must be better
};
template <>
struct Depth<uint16_t> {
  static constexpr int kBits = 10;
  static constexpr int kChangeBits = 5;
  static constexpr uint32_t kBgrFormat = QVL_PAF_BGR48;
  static constexpr float kGain = 5.0f;
};
template <typename Sample>
constexpr int kLevels = 1 << Depth<Sample>::kBits;

// One entry for each level of the three channels.
template <typename Entry, int levels>
struct Channels {
  Entry b[levels];
  Entry g[levels];
  Entry r[levels];
};
template <typename Sample>
using Luts = Channels<Sample, kLevels<Sample>>;
template <typename Sample>
using Hists = Channels<uint32_t, kLevels<Sample>>;

void Convert(const Image* frame, Image* bgr) {
  if (bgr->format == QVL_PAF_BGR24) {
    NV12ToBGR24(frame, bgr);
  } else {
    YUV16ToBGR48(frame, bgr, Depth<uint16_t>::kBits);
  }
}

// Excludes bright colours: the exposures clip them differently.
template <typename Sample>
void ExcludeBrightColors(const Image* bgr, Image* excluded) {
  constexpr int kBright = kLevels<Sample> - kLevels<Sample> / 16, kColored = kLevels<Sample> / 2;
  ForEachRow(*bgr, kSlowPixels, [&](int y) {
    const Sample* pixel = Row<Sample>(*bgr, 0, y);
    uint8_t* out = Row<uint8_t>(*excluded, 0, y);
    for (int x = 0; x < bgr->width; ++x, pixel += 3) {
      const int b = pixel[0], g = pixel[1], r = pixel[2], mean = (b + g + r) / 3;
      const int color = std::abs(b - mean) + std::abs(g - mean) + std::abs(r - mean);
      if (std::max({b, g, r}) > kBright && color > kColored) out[x] = 255;
    }
  });
}

// Counts the channels, leaving out what `excluded` marks (null: nothing).
void CountChannels(const Image* bgr, const Image* excluded, Hists<uint8_t>* out) {
  const uint8_t* data = bgr->plane[0];
  const int width = bgr->width, height = bgr->height, pitch = bgr->pitch[0];
  if (excluded) {
    CalcHist3Masked(data, excluded->plane[0], width, height, pitch, excluded->pitch[0], out->b,
                    out->g, out->r, 1);
  } else {
    CalcHist3(data, width, height, pitch, out->b, out->g, out->r, 1);
  }
}
void CountChannels(const Image* bgr, const Image* excluded, Hists<uint16_t>* out) {
  const int16_t* data = Row<int16_t>(*bgr, 0, 0);
  const int width = bgr->width, height = bgr->height, pitch = PitchIn<int16_t>(*bgr, 0);
  constexpr int kBits = Depth<uint16_t>::kBits;
  if (excluded) {
    CalcHist3Masked_16(data, excluded->plane[0], width, height, pitch, excluded->pitch[0], out->b,
                       out->g, out->r, 1, kBits);
  } else {
    CalcHist3_16(data, width, height, pitch, out->b, out->g, out->r, 1, kBits);
  }
}

int MatchChannel(const uint32_t* src, const uint32_t* ref, uint8_t* lut) {
  MatchHistLut(src, ref, lut);
  return SmoothLutByHist(lut, src);
}
int MatchChannel(const uint32_t* src, const uint32_t* ref, uint16_t* lut) {
  return MatchHistLut16(src, ref, lut, Depth<uint16_t>::kBits);
}

// Rewrites an image from its own pixels `bgr`, sent through a table for each channel.
// The more neutral a block was, the more of its old chroma stays.
template <typename Sample>
void AdjustImgByBGRTable(Image* image, const Image* bgr, const Luts<Sample>& luts) {
  constexpr int kWhite = kLevels<Sample> - 1, kNeutral = kLevels<Sample> / 2;
  constexpr int kChangeBits = Depth<Sample>::kChangeBits, kFull = 1 << kChangeBits;
  const int atU = PlaceOfU(image->format), atV = 1 - atU;
  ForEachRow(*image, kSlowPixels, [&](int y) {
    if (y % 2) return;
    Sample* chroma = Row<Sample>(*image, 1, y / 2);
    for (int x = 0; x < image->width; x += 2) {
      int sumU = 0, sumV = 0;
      for (int row = y; row < y + 2; ++row) {
        const Sample* pixel = Row<Sample>(*bgr, 0, row) + 3 * x;
        Sample* luma = Row<Sample>(*image, 0, row) + x;
        for (int i = 0; i < 2; ++i, pixel += 3) {
          const int b = luts.b[pixel[0]], g = luts.g[pixel[1]], r = luts.r[pixel[2]];
          const int level = std::min((9798 * r + 19235 * g + 3736 * b + 16384) >> 15, kWhite);
          luma[i] = static_cast<Sample>(level);
          sumU += ((b - level) * 18481 + 16384) >> 15;
          sumV += ((r - level) * 23364 + 16384) >> 15;
        }
      }
      const int oldU = chroma[x + atU], oldV = chroma[x + atV];
      const int change = std::min(std::abs(oldU - kNeutral) + std::abs(oldV - kNeutral), kFull);
      const auto mix = [=](int old, int sum) {
        const int recolored = (sum + 4 * kNeutral + 2) >> 2;
        const int value = (recolored * change + old * (kFull - change) + kFull / 2) >> kChangeBits;
        return static_cast<Sample>(std::clamp(value, 0, kWhite));
      };
      chroma[x + atU] = mix(oldU, sumU);
      chroma[x + atV] = mix(oldV, sumV);
    }
  });
}

// Copies src to dst and gives it the channel distributions of ref.
//   bgrSrc, bgrRef  the pixels of src and ref
template <typename Sample>
int MatchDistributions(const Image* src, const Image* bgrSrc, const Image* bgrRef,
                       const Image* excluded, Image* dst) {
  Hists<Sample> from, to;
  CountChannels(bgrSrc, excluded, &from);
  CountChannels(bgrRef, excluded, &to);
  Luts<Sample> luts;
  QHDR_TRY(MatchChannel(from.b, to.b, luts.b));
  QHDR_TRY(MatchChannel(from.g, to.g, luts.g));
  QHDR_TRY(MatchChannel(from.r, to.r, luts.r));
  QHDR_TRY(CopyImage(dst, src));
  AdjustImgByBGRTable<Sample>(dst, bgrSrc, luts);
  return QHDR_OK;
}

// The difference between two pictures for each pixel that isn't excluded: of luma
// alone, or with the chroma of each block added. NaN when all are.
template <typename Sample>
float MeanDifference(const Image& a, const Image& b, const Image& excluded, bool withChroma) {
  int64_t sum = 0, count = 0;
  for (int y = 0; y < a.height; ++y) {
    const uint8_t* skip = Row<uint8_t>(excluded, 0, y);
    const Sample* rowA = Row<Sample>(a, 0, y);
    const Sample* rowB = Row<Sample>(b, 0, y);
    int rowSum = 0, rowCount = 0;
    for (int x = 0; x < a.width; ++x) {
      rowSum += skip[x] < 128 ? std::abs(rowA[x] - rowB[x]) : 0;
      rowCount += skip[x] < 128;
    }
    if (withChroma && y % 2 == 0) {
      const Sample* chromaA = Row<Sample>(a, 1, y / 2);
      const Sample* chromaB = Row<Sample>(b, 1, y / 2);
      for (int x = 0; x < a.width; x += 2) {
        const int difference =
            std::abs(chromaA[x] - chromaB[x]) + std::abs(chromaA[x + 1] - chromaB[x + 1]);
        rowSum += skip[x] < 128 ? difference : 0;
      }
    }
    sum += rowSum;
    count += rowCount;
  }
  return static_cast<float>(sum) / static_cast<float>(count);
}

template <typename Sample>
int MatchColors(const Image* src, const Image* ref, Image* dst, const Image* mask) {
  const int width = src->width, height = src->height;
  ImageGuard bgrSrc, bgrRef, excluded, unmasked;
  QHDR_TRY(CreateImage(bgrSrc.out(), width, height, Depth<Sample>::kBgrFormat));
  QHDR_TRY(CreateImage(bgrRef.out(), width, height, Depth<Sample>::kBgrFormat));
  QHDR_TRY(CreateImage(excluded.out(), width, height, QVL_PAF_GRAY));
  QHDR_TRY(CreateImage(unmasked.out(), width, height, src->format));
  Convert(src, bgrSrc.get());
  Convert(ref, bgrRef.get());
  CopyGray(excluded.get(), mask);
  ExcludeBrightColors<Sample>(bgrSrc.get(), excluded.get());
  ExcludeBrightColors<Sample>(bgrRef.get(), excluded.get());

  QHDR_TRY(MatchDistributions<Sample>(src, bgrSrc.get(), bgrRef.get(), nullptr, unmasked.get()));
  QHDR_TRY(MatchDistributions<Sample>(src, bgrSrc.get(), bgrRef.get(), excluded.get(), dst));
  constexpr bool kEightBit = sizeof(Sample) == 1;
  const Image& unjudged = kEightBit ? *mask : *excluded;
  const float gain = MeanDifference<Sample>(*ref, *unmasked, unjudged, kEightBit) -
                     MeanDifference<Sample>(*ref, *dst, unjudged, kEightBit);
  return gain < Depth<Sample>::kGain ? CopyImage(dst, unmasked.get()) : QHDR_OK;
}

}  // namespace

int matchLumByBGR(const Image* src, const Image* ref, Image* dst, const Image* mask) {
  return MatchColors<uint8_t>(src, ref, dst, mask);
}

int matchLumByBGR_10Bit(const Image* src, const Image* ref, Image* dst, const Image* mask) {
  return MatchColors<uint16_t>(src, ref, dst, mask);
}
