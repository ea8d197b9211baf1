#include "face/mask/mask.h"

#include <algorithm>

#include "image/resize.h"
#include "platform/memory.h"

namespace {

// The rectangle around the pixels that differ from the background, or all zeros.
Rect FindBounds(const FMSK_MASK& mask, uint8_t background) {
  const auto isContent = [=](uint8_t pixel) { return pixel != background; };
  int64_t left = mask.lWidth, top = mask.lHeight, right = 0, bottom = 0;
  for (int64_t y = 0; y < mask.lHeight; ++y) {
    const uint8_t* row = RowOf(mask, y);
    const int64_t first = std::find_if(row, row + mask.lWidth, isContent) - row;
    if (first == mask.lWidth) continue;
    int64_t end = mask.lWidth;
    while (row[end - 1] == background) --end;
    left = std::min(left, first);
    right = std::max(right, end);
    top = std::min(top, y);
    bottom = y + 1;
  }
  if (bottom == 0) return {};
  return {static_cast<int32_t>(left), static_cast<int32_t>(top), static_cast<int32_t>(right),
          static_cast<int32_t>(bottom)};
}

}  // namespace

int qelfmsk_MaskCreate(FMSK_MASK* mask, int64_t lWidth, int64_t lHeight) {
  if (!mask || mask->pData || lWidth < 1 || lHeight < 1) return kMaskErrArgument;
  if (lWidth > INT32_MAX - 3 || lHeight > INT32_MAX / qelfmsk_JMemLength(lWidth)) {
    return kMaskErrMemory;
  }
  const int64_t line = qelfmsk_JMemLength(lWidth);
  auto* data = static_cast<uint8_t*>(MMemAlloc(nullptr, line * lHeight));
  if (!data) return kMaskErrMemory;
  *mask = {data, line, lWidth, lHeight, {}};
  return 0;
}

void qelfmsk_MaskRelease(FMSK_MASK* mask) {
  if (!mask) return;
  MMemFree(nullptr, mask->pData);
  mask->pData = nullptr;
}

void qelfmsk_MaskToImg(const FMSK_MASK* mask, FMSK_IMAGE* img) {
  img->dwWidth = static_cast<int32_t>(mask->lWidth);
  img->dwHeight = static_cast<int32_t>(mask->lHeight);
  img->fmtImg = kFmskGray;
  img->dwImgLine[0] = static_cast<int32_t>(mask->lMaskLine);
  img->pPixel[0] = mask->pData;
}

void qelfmsk_ImgToMask(FMSK_IMAGE img, FMSK_MASK* mask) {
  if (img.fmtImg != kFmskGray || qelfmsk_ImgLocatePlanes(&img) != 0) {
    *mask = {};
    return;
  }
  *mask = {img.pPixel[0], img.dwImgLine[0], img.dwWidth, img.dwHeight, mask->rcMask};
}

int qelfmsk_MaskResize_zqv(const FMSK_MASK* src, FMSK_MASK* dst) {
  constexpr int kScratchPerColumn = 12;
  if (!src || !dst || dst->lWidth < 1 || dst->lWidth > INT32_MAX / kScratchPerColumn) {
    return kMaskErrArgument;
  }
  const int scratchSize = kScratchPerColumn * static_cast<int>(dst->lWidth);
  const Scratch<uint8_t> scratch(scratchSize);
  if (!scratch) return kMaskErrMemory;
  FMSK_IMAGE from = {}, to = {};
  qelfmsk_MaskToImg(src, &from);
  qelfmsk_MaskToImg(dst, &to);
  return ResizeGrayBilinear(scratch.get(), scratchSize, from.pPixel[0], from.dwWidth, from.dwHeight,
                            from.dwImgLine[0], to.pPixel[0], to.dwWidth, to.dwHeight,
                            to.dwImgLine[0]);
}

Rect RectUnion(const Rect* a, const Rect* b) {
  return {std::min(a->left, b->left), std::min(a->top, b->top), std::max(a->right, b->right),
          std::max(a->bottom, b->bottom)};
}

Rect RectIntersect(const Rect* a, const Rect* b) {
  return {std::max(a->left, b->left), std::max(a->top, b->top), std::min(a->right, b->right),
          std::min(a->bottom, b->bottom)};
}

void ClipRect(Rect* r, int64_t left, int64_t top, int64_t right, int64_t bottom) {
  r->left = static_cast<int32_t>(std::max<int64_t>(r->left, left));
  r->top = static_cast<int32_t>(std::max<int64_t>(r->top, top));
  r->right = static_cast<int32_t>(std::min<int64_t>(r->right, right));
  r->bottom = static_cast<int32_t>(std::min<int64_t>(r->bottom, bottom));
}

Rect Content(const FMSK_MASK& mask) {
  Rect content = mask.rcMask;
  ClipRect(&content, 0, 0, mask.lWidth, mask.lHeight);
  return IsEmpty(content) ? Rect{} : content;
}

void qelfmsk_MaskUpdateRect(FMSK_MASK* mask) {
  if (mask) mask->rcMask = FindBounds(*mask, 0);
}

Rect qelfmsk_MaskValidRect(const FMSK_MASK* mask, uint8_t background) {
  const Rect bounds = FindBounds(*mask, background);
  const Rect& frame = mask->rcMask;
  if (IsEmpty(bounds)) {
    const auto bottom = static_cast<int32_t>(frame.top + mask->lHeight);
    return {frame.left + 1, bottom, frame.left + 1, bottom};
  }
  return {frame.left + bounds.left, frame.top + bounds.top, frame.left + bounds.right,
          frame.top + bounds.bottom};
}
