#include "merge/ghosts/warp_repair.h"

#include <algorithm>
#include <cstdlib>

#include "image/box_filter.h"
#include "image/convert.h"
#include "image/gray_ops.h"
#include "image/histogram.h"
#include "merge/ghosts/match_colors.h"
#include "merge/ghosts/weighted_blend.h"
#include "platform/memory.h"

namespace {

// The larger difference of a 2 x 2 block's two chroma samples, for all its pixels.
void DiffChroma(const Image* a, const Image* b, Image* out) {
  for (int y = 0; y < out->height; ++y) {
    const uint8_t* rowA = Row<uint8_t>(*a, 1, y / 2);
    const uint8_t* rowB = Row<uint8_t>(*b, 1, y / 2);
    uint8_t* result = Row<uint8_t>(*out, 0, y);
    for (int x = 0; x < out->width; x += 2) {
      const int first = std::abs(rowA[x] - rowB[x]);
      const int second = std::abs(rowA[x + 1] - rowB[x + 1]);
      result[x] = result[x + 1] = static_cast<uint8_t>(std::max(first, second));
    }
  }
}

}  // namespace

int RepairWarpByRef(Image* warped, const Image* ref, const Image* mask, const OffsetMap& motion,
                    const uint32_t histWarped[256], const uint32_t histRef[256]) {
  ImageGuard smoothWarped, smoothRef, matchedRef, weights;
  for (ImageGuard* image : {&smoothWarped, &smoothRef, &matchedRef, &weights}) {
    QHDR_TRY(CreateImage(image->out(), warped->width, warped->height, QVL_PAF_GRAY));
  }
  QHDR_TRY(BoxFilter(warped, smoothWarped.get(), 4, nullptr));
  QHDR_TRY(BoxFilter(ref, smoothRef.get(), 4, nullptr));
  uint8_t lut[256];
  MatchHistLut(histRef, histWarped, lut);
  ApplyLut(smoothRef.get(), matchedRef.get(), lut);

  DiffChroma(warped, ref, weights.get());
  MapPixels(
      weights.get(),
      [](int chroma, int smoothA, int smoothB, int matched, int a, int b) {
        const int luma =
            std::min({std::abs(smoothA - smoothB), std::abs(smoothA - matched), std::abs(a - b)});
        return std::max(luma, chroma);
      },
      weights.get(), smoothWarped.get(), smoothRef.get(), matchedRef.get(),
      static_cast<const Image*>(warped), ref);
  QHDR_TRY(ReduceOffsetMask(weights.get(), motion));
  MapPixels(
      weights.get(), [](int d, int m) { return m ? std::min(32 * d / 5, 128) : 0; }, weights.get(),
      mask);
  QHDR_TRY(GrowWeights(weights.get(), 4));
  BlendByWeight(warped, ref, weights.get());
  return QHDR_OK;
}

int RepairWarpByRefBGR(Image* warped, const Image* ref, const Image* mask,
                       const OffsetMap& motion) {
  const int width = warped->width, height = warped->height;
  ImageGuard bgrWarped, bgrRef, matched, weights;
  for (ImageGuard* image : {&bgrWarped, &bgrRef}) {
    if (CreateImage(image->out(), width, height, QVL_PAF_BGR24)) return QHDR_OK;
  }
  QHDR_TRY(CreateImage(matched.out(), width, height, ref->format));
  QHDR_TRY(CreateImage(weights.out(), width, height, QVL_PAF_GRAY));

  NV12ToBGR24(warped, bgrWarped.get());
  NV12ToBGR24(ref, bgrRef.get());
  const ChannelLuts luts = MatchChannels(bgrRef.get(), bgrWarped.get());
  QHDR_TRY(CopyImage(matched.get(), ref));
  QHDR_TRY(AdjustNVByBGRLuts(matched.get(), matched.get(), luts.b, luts.g, luts.r));
  uint8_t lut[256];
  MatchGrayHistLut(matched.get(), warped, lut);

  MapPixels(
      weights.get(),
      [&](int m, int a, int b) {
        return m ? std::min(8 * std::min(std::abs(a - b), std::abs(a - lut[b])), 128) : 0;
      },
      mask, static_cast<const Image*>(warped), matched.get());
  for (int i = 0; i < 4; ++i) QHDR_TRY(MaxFilter(weights.get()));
  QHDR_TRY(ReduceOffsetMask(weights.get(), motion));
  QHDR_TRY(GrowWeights(weights.get(), 0));
  BlendByWeight(warped, matched.get(), weights.get());
  return QHDR_OK;
}

int ReduceOffsetMask(Image* diff, const OffsetMap& motion) {
  constexpr int kEven = 16;  // how far a block's neighbours may drift apart
  const int columns = motion.columns(), rows = motion.rows(), block = motion.blockSize();
  Scratch<uint8_t> keep(static_cast<size_t>(columns) * rows);
  if (!keep) return QHDR_ERR_NO_MEMORY;
  bool uneven = false;
  for (int i = 0; i < rows; ++i) {
    const int up = std::max(i - 1, 0) * columns, down = std::min(i + 1, rows - 1) * columns;
    for (int j = 0; j < columns; ++j) {
      const int left = i * columns + std::max(j - 1, 0);
      const int right = i * columns + std::min(j + 1, columns - 1);
      int drift = 0;
      for (const int32_t* off : {motion.x(), motion.y()}) {
        drift += std::abs(off[up + j] - off[down + j]) + std::abs(off[left] - off[right]);
      }
      uneven = uneven || drift > kEven;
      keep[i * columns + j] = static_cast<uint8_t>(std::min(8 * drift, 128));
    }
  }
  if (!uneven) {
    FillGray(diff, 0);
    return QHDR_OK;
  }

  for (int i = 0; i < 2; ++i) QHDR_TRY(MaxFilter3x3InPlace(keep.get(), columns, rows, columns));
  for (int y = 0; y < diff->height; ++y) {
    const uint8_t* rowKeep = &keep[static_cast<size_t>(y / block) * columns];
    uint8_t* row = Row<uint8_t>(*diff, 0, y);
    for (int left = 0; left < diff->width; left += block) {
      const int factor = rowKeep[left / block];
      const int right = std::min(left + block, diff->width);
      for (int x = left; x < right; ++x) {
        if (row[x] < 32) row[x] = static_cast<uint8_t>(row[x] * factor >> 7);
      }
    }
  }
  return QHDR_OK;
}

int HighGhostBlend(const Image* a, Image* b, const Image* c, Image* d, Image* e, const Image* mask,
                   const uint8_t lut[256]) {
  ImageGuard weights;
  QHDR_TRY(CreateImage(weights.out(), a->width, a->height, QVL_PAF_GRAY));
  // In highlights the matched brightness is a better guess than the matched colours.
  MapPixels(
      weights.get(), [](int y) { return 2 * std::max(y - 192, 0); }, a);
  BlendByWeight(b, c, weights.get());

  QHDR_TRY(WeighDifferences(d, a, b, lut, mask, weights.get()));
  QHDR_TRY(GrowWeights(weights.get(), 2));
  BlendByWeight(d, b, weights.get());
  BlendByWeight(e, a, weights.get());
  return QHDR_OK;
}
