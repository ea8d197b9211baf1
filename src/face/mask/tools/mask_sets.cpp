#include <algorithm>

#include "face/mask/tools/mask_tools.h"
#include "image/extremum_filter.h"
#include "image/for_pixels.h"
#include "platform/memory.h"

namespace {

bool SameSize(const FMSK_MASK& a, const FMSK_MASK& b) {
  return a.lWidth == b.lWidth && a.lHeight == b.lHeight;
}

// out = rule(out, other) inside the rectangle.
template <typename Rule>
void Combine(const Rect& rect, FMSK_MASK* out, const FMSK_MASK& other, Rule rule) {
  uint8_t* corner = RowOf(*out, rect.top) + rect.left;
  ForPixels(Width(rect), Height(rect), rule, PlaneView{corner, out->lMaskLine},
            PlaneView<const uint8_t>{corner, out->lMaskLine},
            PlaneView<const uint8_t>{RowOf(other, rect.top) + rect.left, other.lMaskLine});
}

// Makes `out` one of the operands and finds the other.
int TakeOperand(const FMSK_MASK* a, const FMSK_MASK* b, FMSK_MASK* out, const FMSK_MASK** other) {
  if (!SameSize(*a, *b) || !SameSize(*a, *out)) return kMaskErrSizes;
  const bool holdsA = out == a || out->pData == a->pData;
  *other = holdsA ? b : a;
  return holdsA ? 0 : qelfmsk_MaskCpy(b, out);
}

int Spread(Extremum extremum, const FMSK_MASK* src, FMSK_MASK* dst, int64_t k, int64_t skipped) {
  if (!SameSize(*src, *dst)) return kMaskErrSizes;
  const int64_t r = k / 2;
  const int64_t width = src->lWidth - 2 * r - skipped, height = src->lHeight - 2 * r - skipped;
  const bool reaches = width > 0 && height > 0;
  Scratch<uint8_t> result;
  if (reaches) {
    if (!result.Allocate(src->lMaskLine * src->lHeight) ||
        FilterExtremum(extremum, src->pData, result.get(), static_cast<int>(src->lWidth),
                       static_cast<int>(src->lHeight), static_cast<int>(src->lMaskLine),
                       static_cast<int>(r), 0)) {
      return kMaskErrMemory;
    }
  }
  qelfmsk_CopyRows(dst->pData, dst->lMaskLine, src->pData, src->lMaskLine, src->lWidth,
                   src->lHeight);
  if (reaches) {
    qelfmsk_CopyRows(RowOf(*dst, r) + r, dst->lMaskLine, result.get() + r * src->lMaskLine + r,
                     src->lMaskLine, width, height);
  }
  return 0;
}

}  // namespace

int qelfmsk_MaskUnion(const FMSK_MASK* a, const FMSK_MASK* b, FMSK_MASK* out) {
  const FMSK_MASK* other;
  QHDR_TRY(TakeOperand(a, b, out, &other));
  if (IsEmpty(other->rcMask)) return 0;
  if (IsEmpty(out->rcMask)) return qelfmsk_MaskCpy(other, out);
  out->rcMask = RectUnion(&out->rcMask, &other->rcMask);
  Combine(Content(*other), out, *other, [](uint8_t p, uint8_t q) { return std::max(p, q); });
  return 0;
}

int qelfmsk_MaskIntersect(const FMSK_MASK* a, const FMSK_MASK* b, FMSK_MASK* out) {
  const FMSK_MASK* other;
  QHDR_TRY(TakeOperand(a, b, out, &other));
  if (IsEmpty(out->rcMask)) return 0;
  if (IsEmpty(other->rcMask)) {
    qelfmsk_MaskSet(out, 0);
    return 0;
  }
  out->rcMask = RectIntersect(&out->rcMask, &other->rcMask);
  Combine(Content(*out), out, *other, [](uint8_t p, uint8_t q) { return std::min(p, q); });
  return 0;
}

int qelfmsk_MaskSubtract(const FMSK_MASK* a, const FMSK_MASK* b, FMSK_MASK* out) {
  if (!SameSize(*a, *b)) return kMaskErrSizes;
  QHDR_TRY(qelfmsk_MaskCpy(a, out));
  out->rcMask = a->rcMask;
  Combine(Content(*out), out, *b, [](uint8_t p, uint8_t q) { return p > q ? p - q : 0; });
  return 0;
}

int qelfmsk_MaskDilate(const FMSK_MASK* src, FMSK_MASK* dst, int64_t k) {
  return Spread(Extremum::kMax, src, dst, k, 1);
}

int qelfmsk_MaskErode(const FMSK_MASK* src, FMSK_MASK* dst, int64_t k) {
  return Spread(Extremum::kMin, src, dst, k, 0);
}

int qelfmsk_MaskErodeCross(const FMSK_MASK* src, FMSK_MASK* dst, int64_t r) {
  if (!src || !dst) return kMaskErrArgument;
  if (!SameSize(*src, *dst)) return kMaskErrSizes;
  const int64_t width = src->lWidth - 2 * r, height = src->lHeight - 2 * r;
  if (width <= 0 || height <= 0) return 0;
  const Scratch<uint8_t> result(width * height);
  if (!result) return kMaskErrMemory;
  for (int64_t y = 0; y < height; ++y) {
    for (int64_t x = 0; x < width; ++x) {
      const uint8_t* centre = RowOf(*src, y + r) + x + r;
      uint8_t smallest = 255;
      for (int64_t i = -r; i <= r; ++i) {
        smallest = std::min({smallest, centre[i], centre[i * src->lMaskLine]});
      }
      result[y * width + x] = smallest;
    }
  }
  qelfmsk_MaskSet(dst, 0);
  qelfmsk_CopyRows(RowOf(*dst, r) + r, dst->lMaskLine, result.get(), width, width, height);
  return 0;
}
