#include "merge/ghosts/region_blend_crops.h"

#include <algorithm>
#include <cstdlib>

#include "image/box_filter.h"
#include "image/downscale.h"
#include "image/gray_ops.h"
#include "merge/ghosts/diff_map.h"
#include "merge/ghosts/weighted_blend.h"

namespace {

constexpr int kBand = 16;  // width of the fading edge

template <typename Sample>
constexpr bool kTenBit = sizeof(Sample) == 2;

// The 3 x 3 means of a crop's luma, at its own depth.
template <typename Sample>
int SmoothLuma(const Image* image, ImageGuard* out) {
  const int width = image->width, height = image->height;
  if constexpr (kTenBit<Sample>) {
    QHDR_TRY(CreateImage(out->out(), width, height, QVL_PAF_GRAY16));
    return BoxFilterU16(Row<int16_t>(*image, 0, 0), Row<int16_t>(**out, 0, 0), width, height,
                        PitchIn<int16_t>(*image, 0), PitchIn<int16_t>(**out, 0), 1, nullptr,
                        kCropBits<Sample>, 1);
  } else {
    QHDR_TRY(CreateImage(out->out(), width, height, QVL_PAF_GRAY));
    return BoxFilter(image, out->get(), 1, nullptr);
  }
}

// A row of interleaved chroma, read by luma column.
template <typename Sample>
class ChromaRow {
 public:
  ChromaRow(const Image& image, int y) : row_(Row<Sample>(image, 1, y / 2)) {}
  const Sample* Pair(int x) const { return row_ + (x & ~1); }
  int Saturation(int x, int neutral) const {
    const Sample* pair = Pair(x);
    return std::abs(pair[0] - neutral) + std::abs(pair[1] - neutral);
  }
  int Difference(const ChromaRow& other, int x) const {
    const Sample *pair = Pair(x), *otherPair = other.Pair(x);
    return std::abs(pair[0] - otherPair[0]) + std::abs(pair[1] - otherPair[1]);
  }

 private:
  const Sample* row_;
};

// How far the normal crop and the adjusted low one differ, on 8 bits. Smoothed lumas
// keep noise out; colour counts inside the ghost mask, and less in highlights.
template <typename Sample>
void CalcBlendNLDiffMap(const Image& normal, const Image& low, const Image& adjusted,
                        const Image& smoothNormal, const Image& smoothAdjusted,
                        const Image& ghostMask, LumTorrent lum, Image* out) {
  constexpr int kBits = kCropBits<Sample>, kStep = 1 << (kBits - 8);
  const int highLevel = lum.highLevel * kStep, highMatch = lum.highMatch * kStep;
  const int white = 1 << kBits, bright = white - (white >> 4);
  ForEachRow(*out, kSlowPixels, [&](int y) {
    const Sample* rowNormal = Row<Sample>(normal, 0, y);
    const Sample* rowAdjusted = Row<Sample>(adjusted, 0, y);
    const Sample* meanNormal = Row<Sample>(smoothNormal, 0, y);
    const Sample* meanAdjusted = Row<Sample>(smoothAdjusted, 0, y);
    const ChromaRow<Sample> chromaNormal(normal, y), chromaAdjusted(adjusted, y);
    // Clipping is judged by the upper row of each block.
    const Sample* upperNormal = Row<Sample>(normal, 0, y & ~1);
    const Sample* upperLow = Row<Sample>(low, 0, y & ~1);
    const uint8_t* ghost = Row<uint8_t>(ghostMask, 0, y);
    uint8_t* result = Row<uint8_t>(*out, 0, y);
    for (int x = 0; x < out->width; ++x) {
      int color = chromaNormal.Difference(chromaAdjusted, x);
      const int level = (meanAdjusted[x] + rowNormal[x]) >> 1;
      if (level > bright) color = (white - level) * color >> (kBits - 4);
      int difference = std::min(std::abs(rowNormal[x] - rowAdjusted[x]),
                                std::abs(meanNormal[x] - meanAdjusted[x])) +
                       ((color * ghost[x] + 128) >> 8);
      if (upperLow[x] > highMatch && upperNormal[x] > highLevel) difference = 0;
      result[x] = static_cast<uint8_t>(std::min(difference >> (kBits - 8), 255));
    }
  });
}

// Up to kBand pixels from the nearer end of a side.
int DistanceToEnd(int position, int size) {
  return std::min({position, size - 1 - position, kBand});
}

// Fades a mask out towards the rectangle's inner edges. Rows of the upper and lower
// band fade at both ends, whatever lies there.
void FeatherMaskAtRectEdges(Image* mask, const RegionEdgeFlags& border) {
  const int width = mask->width, height = mask->height;
  for (int y = 0; y < height; ++y) {
    uint8_t* row = Row<uint8_t>(*mask, 0, y);
    const auto fade = [row](int x, int factor) {
      row[x] = static_cast<uint8_t>((factor * row[x] + 128) >> 8);
    };
    const bool inTop = y < kBand, inBottom = y >= height - kBand;
    if ((inTop && !border.top) || (inBottom && !border.bottom)) {
      const int distance = DistanceToEnd(y, height);
      for (int x = 0; x < width; ++x) fade(x, distance * DistanceToEnd(x, width));
    } else if (!inTop && !inBottom) {
      const int band = std::min(kBand, width);
      for (int x = 0; x < band && !border.left; ++x) fade(x, kBand * x);
      for (int x = 0; x < band && !border.right; ++x) fade(width - 1 - x, kBand * x);
    }
  }
}

// Brings the edges of `weights` back to what they were before smoothing, so that the
// rectangle can be pasted without a seam.
void RampBorderBand(Image* weights, const Image& unsmoothed) {
  const int width = weights->width, height = weights->height;
  ForEachRow(*weights, kSlowPixels, [&](int y) {
    uint8_t* row = Row<uint8_t>(*weights, 0, y);
    const uint8_t* before = Row<uint8_t>(unsmoothed, 0, y);
    const int distance = DistanceToEnd(y, height);
    for (int x = 0; x < width; ++x) {
      const int factor = distance * DistanceToEnd(x, width);
      row[x] = static_cast<uint8_t>(((256 - factor) * before[x] + factor * row[x] + 128) >> 8);
    }
  });
}

// a = a where the weight is 255, b where it is 0.
template <typename Sample>
void BlendNLApply(Image* a, const Image* b, const Image* weights) {
  static constexpr int kBits = kCropBits<Sample>, kWhite = (1 << kBits) - 1;
  BlendPlanes<Sample>(a, b, weights, a, [](int x, int y, int weight) {
    return std::min(((255 - weight) * y + weight * x + 128) >> 8, kWhite);
  });
}

// Where fine structure differs between the normal luma and the low one brought to its
// brightness; large crops are compared at a quarter of their sides.
int CompareStructure(const Image& normal, const Image& brightLow, Image* out) {
  const int shift = std::min(out->width, out->height) >= 256 ? 2 : 0;
  const int width = DownscaledSize(out->width, 1 << shift);
  const int height = DownscaledSize(out->height, 1 << shift);
  ImageGuard smallNormal, smallLow, census;
  QHDR_TRY(CreateImage(census.out(), width, height, QVL_PAF_GRAY));
  for (auto [image, small] : {std::pair{&normal, &smallNormal}, std::pair{&brightLow, &smallLow}}) {
    QHDR_TRY(CreateImage(small->out(), width, height, QVL_PAF_GRAY));
    BlockMeanU8(image->plane[0], image->width, image->height, image->pitch[0], (*small)->plane[0],
                width, height, (*small)->pitch[0], shift);
    QHDR_TRY(BoxFilter(small->get(), nullptr, 1, nullptr));
  }
  calcCensusDiffMap(smallNormal.get(), smallLow.get(), census.get(), 5, 5, nullptr);
  QHDR_TRY(MinFilter(census.get()));
  Upscale(census.get(), out, shift);
  return QHDR_OK;
}

// Adds to the structure differences in `out` how far both crops differ from their
// counterparts in brightness and, inside the ghost mask, in colour.
void AddDifferences(const Image& low, const Image& normal, const Image& brightLow,
                    const Image& adjusted, const Image& ghostMask, LumTorrent lum, int scene,
                    Image* out) {
  ForEachRow(*out, kSlowPixels, [&](int y) {
    const uint8_t* rowLow = Row<uint8_t>(low, 0, y);
    const uint8_t* rowNormal = Row<uint8_t>(normal, 0, y);
    const uint8_t* rowBright = Row<uint8_t>(brightLow, 0, y);
    const uint8_t* rowAdjusted = Row<uint8_t>(adjusted, 0, y);
    const uint8_t* ghost = Row<uint8_t>(ghostMask, 0, y);
    const ChromaRow<uint8_t> chromaLow(low, y), chromaNormal(normal, y),
        chromaAdjusted(adjusted, y);
    uint8_t* result = Row<uint8_t>(*out, 0, y);
    for (int x = 0; x < out->width; ++x) {
      const int level = rowNormal[x];
      int structure = result[x], color = chromaLow.Difference(chromaAdjusted, x);
      if (level >= 241) {
        structure = ((256 - level) * structure + 8) >> 4;
        color = color * (256 - level) >> 4;
      }
      int difference =
          std::min(std::abs(level - rowBright[x]), std::abs(rowLow[x] - rowAdjusted[x])) +
          ((color * ghost[x] + 128) >> 8);
      const int saturationNormal = scene == 1 ? chromaNormal.Saturation(x, 128) : 0;
      const int saturationLow = scene == 1 ? chromaLow.Saturation(x, 128) : 0;
      if (level + saturationNormal > lum.highLevel && rowLow[x] + saturationLow > lum.highMatch) {
        difference = 0;
      }
      result[x] = static_cast<uint8_t>(std::min(difference + structure, 255));
    }
  });
}

// The same on 10 bits, of brightness alone.
void MeasureDifferences10(const Image& low, const Image& normal, const Image& brightLow,
                          const Image& adjusted, LumTorrent lum, int scene, Image* out) {
  constexpr int kBits = kCropBits<uint16_t>, kStep = 1 << (kBits - 8);
  const int highLevel = lum.highLevel * kStep, highMatch = lum.highMatch * kStep;
  ForEachRow(*out, kSlowPixels, [&](int y) {
    const uint16_t* rowLow = Row<uint16_t>(low, 0, y);
    const uint16_t* rowNormal = Row<uint16_t>(normal, 0, y);
    const uint16_t* rowBright = Row<uint16_t>(brightLow, 0, y);
    const uint16_t* rowAdjusted = Row<uint16_t>(adjusted, 0, y);
    const ChromaRow<uint16_t> chromaLow(low, y);
    uint8_t* result = Row<uint8_t>(*out, 0, y);
    for (int x = 0; x < out->width; ++x) {
      int difference =
          std::min(std::abs(rowNormal[x] - rowBright[x]), std::abs(rowLow[x] - rowAdjusted[x]));
      const int saturation = scene == 1 ? chromaLow.Saturation(x, 1 << (kBits - 1)) : 0;
      if (rowLow[x] + saturation > highMatch && rowNormal[x] > highLevel) difference = 0;
      result[x] = static_cast<uint8_t>(std::min(difference >> (kBits - 8), 255));
    }
  });
}

// Turns the sharp mask into weights for the low crop: the smooth mask decides, and
// the brighter the normal pixel, the more the sharp one.
template <typename Sample>
void CalcBlendNLWeights(Image* sharp, const Image& smooth, const Image& normal,
                        const Image& ghostMask, int scene) {
  constexpr int kBits = kCropBits<Sample>;
  const int white = 1 << kBits, bright = white - (white >> 3);
  ForEachRow(*sharp, kSlowPixels, [&](int y) {
    const Sample* rowNormal = Row<Sample>(normal, 0, y);
    const ChromaRow<Sample> chroma(normal, y);
    const uint8_t* rowSmooth = Row<uint8_t>(smooth, 0, y);
    const uint8_t* ghost = Row<uint8_t>(ghostMask, 0, y);
    uint8_t* row = Row<uint8_t>(*sharp, 0, y);
    for (int x = 0; x < sharp->width; ++x) {
      const int saturation = scene == 1 ? 0 : chroma.Saturation(x, white / 2);
      const int level = std::max(bright, rowNormal[x] - saturation);
      const int replaced =
          ((1 << (kBits - 4)) + (level - bright) * ((row[x] * ghost[x] + 128) >> 8) +
           (white - level) * rowSmooth[x]) >>
          (kBits - 3);
      row[x] = static_cast<uint8_t>(255 - std::min(replaced, 255));
    }
  });
}

}  // namespace

template <typename Sample>
int BlendNL_L(Image* normal, const Image* low, const Image* adjusted, const Image* ghostMask,
              const Image* keepMask, LumTorrent lum, const RegionEdgeFlags& border) {
  ImageGuard smoothNormal, smoothAdjusted, difference, weights;
  QHDR_TRY(SmoothLuma<Sample>(normal, &smoothNormal));
  QHDR_TRY(SmoothLuma<Sample>(adjusted, &smoothAdjusted));
  for (ImageGuard* image : {&difference, &weights}) {
    QHDR_TRY(CreateImage(image->out(), normal->width, normal->height, QVL_PAF_GRAY));
  }
  CalcBlendNLDiffMap<Sample>(*normal, *low, *adjusted, *smoothNormal, *smoothAdjusted, *ghostMask,
                             lum, difference.get());
  QHDR_TRY(MinFilter(difference.get()));
  QHDR_TRY(MaxFilter(difference.get()));
  QHDR_TRY(BoxFilter(difference.get(), nullptr, 3, nullptr));
  FeatherMaskAtRectEdges(difference.get(), border);
  if (keepMask) {
    MapPixels(
        difference.get(), [](int d, int keep) { return ((256 - keep) * d + 128) >> 8; },
        difference.get(), keepMask);
  }
  MapPixels(
      weights.get(),
      [](int d, int ghost) {
        const int keep = std::clamp(40 - d, 0, 32);  // out of 32
        return ((256 - ghost) * 255 + ghost * ((keep * 255 + 16) >> 5) + 128) >> 8;
      },
      difference.get(), ghostMask);

  // Ghosts too small to be sure of vanish in the maximum.
  CopyGray(difference.get(), weights.get());
  QHDR_TRY(MaxFilter(weights.get(), 24));
  QHDR_TRY(BoxFilter(weights.get(), nullptr, 32, nullptr));
  RampBorderBand(weights.get(), *difference);
  BlendNLApply<Sample>(normal, adjusted, weights.get());
  return QHDR_OK;
}

template <typename Sample>
int BlendNL_N(Image* low, const Image* normal, const Image* brightLow, const Image* adjusted,
              const Image* ghostMask, LumTorrent lum, int scene, const RegionEdgeFlags& border) {
  // Differences between these limits fade in.
  static constexpr int kSure = kTenBit<Sample> ? 64 : 32, kUnsure = 8;
  static constexpr int kRampEnd = kTenBit<Sample> ? 255 : 256;
  constexpr int kRadius = kTenBit<Sample> ? 8 : 24;
  ImageGuard smooth, sharp;
  for (ImageGuard* image : {&smooth, &sharp}) {
    QHDR_TRY(CreateImage(image->out(), low->width, low->height, QVL_PAF_GRAY));
  }
  if constexpr (kTenBit<Sample>) {
    MeasureDifferences10(*low, *normal, *brightLow, *adjusted, lum, scene, smooth.get());
  } else {
    QHDR_TRY(CompareStructure(*normal, *brightLow, smooth.get()));
    AddDifferences(*low, *normal, *brightLow, *adjusted, *ghostMask, lum, scene, smooth.get());
    QHDR_TRY(MinFilter(smooth.get()));
  }
  QHDR_TRY(MaxFilter(smooth.get()));
  QHDR_TRY(BoxFilter(smooth.get(), nullptr, 3, nullptr));
  MapPixels(
      sharp.get(),
      [](int d, int ghost) {
        const int ramp = std::min(256 * std::max(d - kUnsure, 0) / (kSure - kUnsure), kRampEnd);
        return std::min(((d > kSure ? 255 : ramp) * ghost + 128) >> 8, 255);
      },
      smooth.get(), ghostMask);

  CopyGray(smooth.get(), sharp.get());
  QHDR_TRY(MinFilter(smooth.get(), kRadius));
  QHDR_TRY(BoxFilter(smooth.get(), nullptr, kRadius, nullptr));
  FeatherMaskAtRectEdges(sharp.get(), border);
  FeatherMaskAtRectEdges(smooth.get(), border);
  CalcBlendNLWeights<Sample>(sharp.get(), *smooth, *normal, *ghostMask, scene);
  BlendNLApply<Sample>(low, adjusted, sharp.get());
  return QHDR_OK;
}

template int BlendNL_L<uint8_t>(Image*, const Image*, const Image*, const Image*, const Image*,
                                LumTorrent, const RegionEdgeFlags&);
template int BlendNL_L<uint16_t>(Image*, const Image*, const Image*, const Image*, const Image*,
                                 LumTorrent, const RegionEdgeFlags&);
template int BlendNL_N<uint8_t>(Image*, const Image*, const Image*, const Image*, const Image*,
                                LumTorrent, int, const RegionEdgeFlags&);
template int BlendNL_N<uint16_t>(Image*, const Image*, const Image*, const Image*, const Image*,
                                 LumTorrent, int, const RegionEdgeFlags&);
