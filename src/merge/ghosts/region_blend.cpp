#include "merge/ghosts/region_blend.h"

#include <algorithm>
#include <cstdlib>

#include "image/box_filter.h"
#include "image/crop.h"
#include "image/format.h"
#include "image/gray_ops.h"
#include "image/histogram.h"
#include "merge/ghosts/region_blend_colors.h"
#include "merge/ghosts/region_blend_crops.h"

namespace {

RegionEdgeFlags FindBorder(const Image& frame, const Rect& rect) {
  return {rect.top == 0, rect.bottom == frame.height, rect.left == 0, rect.right == frame.width};
}

template <typename Sample>
int MatchColors(const Image* src, const Image* ref, Image* dst, const Image* mask) {
  return sizeof(Sample) == 1 ? matchLumByBGR(src, ref, dst, mask)
                             : matchLumByBGR_10Bit(src, ref, dst, mask);
}

template <typename Sample>
int RepairNormal(const ExposurePair& pair, const Image* ghostMask, const Image* keepMask,
                 const Rect& rect, Image* out) {
  const Image *normal = pair.normal, *low = pair.low;
  QHDR_TRY(CopyImageRect(out, nullptr, normal, &rect));
  ImageGuard lowCut, adjusted, ghostCut, keepCut;
  QHDR_TRY(CropImage(*low, rect, &lowCut));
  QHDR_TRY(CreateImage(adjusted.out(), Width(rect), Height(rect), low->format));
  QHDR_TRY(CropImage(GrayView(*ghostMask), rect, &ghostCut));
  if (keepMask) QHDR_TRY(CropImage(GrayView(*keepMask), rect, &keepCut));

  QHDR_TRY(MatchColors<Sample>(lowCut.get(), out, adjusted.get(), ghostCut.get()));
  if (sizeof(Sample) == 2) QHDR_TRY(BoxFilter(ghostCut.get(), nullptr, 4, nullptr));
  return BlendNL_L<Sample>(out, lowCut.get(), adjusted.get(), ghostCut.get(), keepCut.get(),
                           pair.levels, FindBorder(*normal, rect));
}

// Gives nearly neutral highlights most of their own luma back: the matched one would
// turn them gray.
void RestoreHighlights(const Image& normal, Image* adjusted) {
  for (int y = 0; y < normal.height; ++y) {
    const uint8_t* level = Row<uint8_t>(normal, 0, y);
    const uint8_t* chroma = Row<uint8_t>(normal, 1, y / 2);
    uint8_t* out = Row<uint8_t>(*adjusted, 0, y);
    for (int x = 0; x < normal.width; ++x) {
      if (level[x] < 249) continue;
      const uint8_t* pair = chroma + (x & ~1);
      const int neutral = std::max(8 - std::abs(pair[0] - 128) - std::abs(pair[1] - 128), 0);
      const int own = (neutral * (level[x] - 248) + 4) >> 3;
      out[x] = static_cast<uint8_t>(((8 - own) * out[x] + own * level[x] + 4) >> 3);
    }
  }
}

// The luma of `low` with the brightness distribution of `normal`.
int Brighten(const Image& low, const Image& normal, Image* out) {
  uint32_t histLow[256], histNormal[256];
  CalcHist(low.plane[0], low.width, low.height, low.pitch[0], histLow, 1);
  CalcHist(normal.plane[0], normal.width, normal.height, normal.pitch[0], histNormal, 1);
  uint8_t lut[256];
  MatchHistLut(histLow, histNormal, lut);
  QHDR_TRY(SmoothLutByHist(lut, histLow));
  ApplyLut(&low, out, lut);
  return QHDR_OK;
}

template <typename Sample>
int RepairLow(const ExposurePair& pair, const Image* ghostMask, const Rect& rect, Image* out) {
  const Image *normal = pair.normal, *low = pair.low;
  constexpr bool kEightBit = sizeof(Sample) == 1;
  QHDR_TRY(CopyImageRect(out, nullptr, low, &rect));
  ImageGuard normalCut, adjusted, ghostCut, brightLow;
  QHDR_TRY(CropImage(*normal, rect, &normalCut));
  QHDR_TRY(CreateImage(adjusted.out(), Width(rect), Height(rect), normal->format));
  QHDR_TRY(CropImage(GrayView(*ghostMask), rect, &ghostCut));
  QHDR_TRY(CreateImage(brightLow.out(), Width(rect), Height(rect),
                       kEightBit ? QVL_PAF_GRAY : QVL_PAF_GRAY16));

  QHDR_TRY(MatchColors<Sample>(normalCut.get(), out, adjusted.get(), ghostCut.get()));
  if (kEightBit) {
    RestoreHighlights(*normalCut, adjusted.get());
    QHDR_TRY(Brighten(*out, *normalCut, brightLow.get()));
    Dilate(ghostCut.get(), 64);
    QHDR_TRY(BoxFilter(ghostCut.get(), nullptr, 64, nullptr));
  } else {
    QHDR_TRY(MatchHist16Image(out, normalCut.get(), brightLow.get(), kCropBits<Sample>));
    QHDR_TRY(BoxFilter(ghostCut.get(), nullptr, 4, nullptr));
  }
  return BlendNL_N<Sample>(out, normalCut.get(), brightLow.get(), adjusted.get(), ghostCut.get(),
                           pair.levels, pair.scene, FindBorder(*normal, rect));
}

}  // namespace

int High_BlendNormImgRect(const ExposurePair& pair, const Image* ghostMask, const Image* keepMask,
                          const Rect& rect, Image* out) {
  const auto repair = IsTenBitFrame(out->format) ? RepairNormal<uint16_t> : RepairNormal<uint8_t>;
  return repair(pair, ghostMask, keepMask, rect, out);
}

int NoHigh_BlendLowImgRect(const ExposurePair& pair, const Image* ghostMask, const Rect& rect,
                           Image* out) {
  const auto repair = IsTenBitFrame(out->format) ? RepairLow<uint16_t> : RepairLow<uint8_t>;
  return repair(pair, ghostMask, rect, out);
}
