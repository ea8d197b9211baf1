#include "face/mask/tools/mask_tools.h"
#include "platform/memory.h"

int qelfmsk_MaskCpy(const FMSK_MASK* src, FMSK_MASK* dst) {
  if (src->lWidth != dst->lWidth || src->lHeight != dst->lHeight) return kMaskErrSizes;
  if (src == dst || src->pData == dst->pData) return 0;
  qelfmsk_CopyRows(dst->pData, dst->lMaskLine, src->pData, src->lMaskLine, src->lWidth,
                   src->lHeight);
  dst->rcMask = src->rcMask;
  return 0;
}

void qelfmsk_MaskSet(FMSK_MASK* mask, uint8_t value) {
  for (int64_t y = 0; y < mask->lHeight; ++y) MMemSet(RowOf(*mask, y), value, mask->lWidth);
}

int qelfmsk_MaskResizeNearest(const FMSK_MASK* src, FMSK_MASK* dst) {
  if (!src || !dst || dst->lWidth < 1 || dst->lHeight < 1) return kMaskErrArgument;
  FMSK_IMAGE from = {}, to = {};
  qelfmsk_MaskToImg(src, &from);
  qelfmsk_MaskToImg(dst, &to);
  return qelfmsk_ImgZoom(&from, &to);
}

int qelfmsk_MaskResizeBilinear(const FMSK_MASK* src, FMSK_MASK* dst) {
  if (!src || !dst || dst->lWidth < 1 || dst->lHeight < 1) return kMaskErrArgument;
  qelfmsk_MaskSet(dst, 0);
  const int64_t stepX = src->lWidth * 256 / dst->lWidth;
  const int64_t stepY = src->lHeight * 256 / dst->lHeight;
  for (int64_t j = 0; j < dst->lHeight && j * stepY >> 8 < src->lHeight - 1; ++j) {
    uint8_t* out = RowOf(*dst, j);
    for (int64_t i = 0; i < dst->lWidth && i * stepX >> 8 < src->lWidth - 1; ++i) {
      out[i] = InterpolateQ8(src->pData, src->lMaskLine, i * stepX, j * stepY);
    }
  }
  return 0;
}

uint32_t RowValidRange(const uint8_t* row, int64_t length, int64_t threshold) {
  int64_t first = 0, end = length;
  while (first < length && row[first] < threshold) ++first;
  while (end > 0 && row[end - 1] < threshold) --end;
  return static_cast<uint32_t>(end & 0xFFFF) << 16 | static_cast<uint32_t>(first & 0xFFFF);
}
