#include "image/rect_resize.h"

#include <algorithm>

#include "image/convert.h"
#include "image/crop_resize.h"
#include "image/format.h"
#include "image/row_bands.h"
#include "platform/memory.h"

namespace {

constexpr int kChromaRowsPerBand = 128;

template <typename Sample>
void ResizeChroma(const Image& src, const Image& dst, const int32_t* columns, const int32_t* rows) {
  const int lastPair = src.width / 2 - 1, lastRow = src.height / 2 - 1;
  const int pairs = dst.width / 2;
  ForRowBands(dst.height / 2, kChromaRowsPerBand, [&](int top, int bottom) {
    for (int y = top; y < bottom; ++y) {
      const Sample* from = Row<Sample>(src, 1, std::min(rows[2 * y + 1] / 2, lastRow));
      Sample* to = Row<Sample>(dst, 1, y);
      for (int i = 0; i < pairs; ++i) {
        const int pair = std::min((columns[2 * i] + 1) / 2, lastPair);
        to[2 * i] = from[2 * pair];
        to[2 * i + 1] = from[2 * pair + 1];
      }
    }
  });
}

template <typename Sample>
int ResizeFrame(const Image& src, Image* dst, const Rect& rect) {
  const Scratch<int32_t> columns(dst->width), rows(dst->height);
  if (!columns || !rows) return QHDR_ERR_NO_MEMORY;
  QHDR_TRY(ResizeImageMT(&src, dst, &rect, 1));
  FillCropPositions(columns.get(), dst->width, rect.left, Width(rect));
  FillCropPositions(rows.get(), dst->height, rect.top, Height(rect));
  ResizeChroma<Sample>(src, *dst, columns.get(), rows.get());
  return QHDR_OK;
}

// Luma is interpolated with 10 bits, so high-bit frames take a detour.
int ResizeHighBits(const Image& src, const Image& dst, const Rect& rect) {
  ImageGuard low;
  QHDR_TRY(CreateImage(low.out(), src.width, src.height, QVL_PAF_P010_LSB));
  P010MsbToLsb(&src, low.get());
  Image lowDst = dst;
  QHDR_TRY(ResizeFrame<uint16_t>(*low, &lowDst, rect));
  P010LsbToMsb(&lowDst, &lowDst);
  return QHDR_OK;
}

}  // namespace

void FitCropRect(const Image& src, const Image& dst, Rect* rect) {
  rect->left = std::max(rect->left, 0);
  rect->top = std::max(rect->top, 0);
  rect->right = std::min({rect->right, dst.width, src.width});
  rect->bottom = std::min({rect->bottom, dst.height, src.height});
  const int width = Width(*rect), height = Height(*rect);
  if (width == dst.width && height == dst.height) return;
  if (width * dst.height > height * dst.width) {
    rect->right = rect->left + (height * dst.width / dst.height & ~7);
  } else {
    rect->bottom = rect->top + (width * dst.height / dst.width & ~1);
  }
}

void FillCropPositions(int32_t* positions, int dstSize, int srcStart, int srcSize) {
  const auto start = static_cast<float>(srcStart);
  const auto srcSteps = static_cast<float>(srcSize - 1);
  const auto dstSteps = static_cast<float>(dstSize - 1);
  for (int i = 0; i < dstSize; ++i) {
    positions[i] = static_cast<int32_t>(start + static_cast<float>(i) * srcSteps / dstSteps);
  }
}

int ImageResizeBasedRect(const Image* src, Image* dst, Rect* rect) {
  const bool tenBit = IsTenBitFrame(src->format);
  if (!tenBit && !IsByteFrame(src->format)) return QHDR_ERR_UNSUPPORTED;
  FitCropRect(*src, *dst, rect);
  if (HasSize(*rect, *dst)) return CopyImageRect(dst, nullptr, src, rect);
  if (LowBitFormat(src->format) != src->format) return ResizeHighBits(*src, *dst, *rect);
  const auto resizeFrame = tenBit ? ResizeFrame<uint16_t> : ResizeFrame<uint8_t>;
  return resizeFrame(*src, dst, *rect);
}
