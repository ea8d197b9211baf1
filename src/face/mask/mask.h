// The masks inside the face-mask library: a byte a pixel, 0 outside.
#pragma once

#include <cstdint>

#include "face/mask/image_record.h"
#include "image/image.h"

struct FMSK_MASK {
  uint8_t* pData;
  int64_t lMaskLine;  // bytes from row to row
  int64_t lWidth;
  int64_t lHeight;
  Rect rcMask;  // what holds content; most operations look no further
};

inline uint8_t* RowOf(const FMSK_MASK& mask, int64_t y) { return mask.pData + y * mask.lMaskLine; }

// Tells which pixels an operation works on. Null stands for those that equal the value.
using MaskMatch = int (*)(uint8_t pixel, uint64_t value);
inline bool Matches(MaskMatch match, uint8_t pixel, uint64_t value) {
  return match ? match(pixel, value) != 0 : pixel == value;
}

// Allocates the pixels, undefined at first, of an empty record. rcMask becomes empty.
// Returns 0, -2 (null, a size below 1, or a record in use) or -201.
[[nodiscard]] int qelfmsk_MaskCreate(FMSK_MASK* mask, int64_t lWidth, int64_t lHeight);
// Only for masks from qelfmsk_MaskCreate. Null and released ones do nothing.
void qelfmsk_MaskRelease(FMSK_MASK* mask);

// Copies pixels and rcMask. Returns 0 or -102.
[[nodiscard]] int qelfmsk_MaskCpy(const FMSK_MASK* src, FMSK_MASK* dst);
void qelfmsk_MaskSet(FMSK_MASK* mask, uint8_t value);

// Views of the same pixels as the other kind of record; the first leaves img's other
// fields alone, the second rcMask. A picture that isn't gray clears the mask.
void qelfmsk_MaskToImg(const FMSK_MASK* mask, FMSK_IMAGE* img);
void qelfmsk_ImgToMask(FMSK_IMAGE img, FMSK_MASK* mask);

// Resample the whole mask; rcMask stays. Return 0, -1 (no pixels), -2 (null, or a dst
// without size) or -201. The first two keep edges, and the last leaves 0 in the rows and
// columns at or beyond the last of src.
[[nodiscard]] int qelfmsk_MaskResize_zqv(const FMSK_MASK* src, FMSK_MASK* dst);
[[nodiscard]] int qelfmsk_MaskResizeNearest(const FMSK_MASK* src, FMSK_MASK* dst);
[[nodiscard]] int qelfmsk_MaskResizeBilinear(const FMSK_MASK* src, FMSK_MASK* dst);

// The smallest rectangle around both, and the largest inside both, which may be empty.
Rect RectUnion(const Rect* a, const Rect* b);
Rect RectIntersect(const Rect* a, const Rect* b);
void ClipRect(Rect* r, int64_t left, int64_t top, int64_t right, int64_t bottom);

// The part of rcMask that lies in the mask; all zeros when there is none.
Rect Content(const FMSK_MASK& mask);

// Fits rcMask around the pixels that aren't 0; all zeros when there are none.
void qelfmsk_MaskUpdateRect(FMSK_MASK* mask);

// The rectangle around the pixels that differ from the background, moved by the corner
// of rcMask, which spans the mask. Without such pixels it is empty.
Rect qelfmsk_MaskValidRect(const FMSK_MASK* mask, uint8_t background);

// Where the row reaches the threshold: the first place (or `length`) in the low 16 bits,
// the one behind the last (or 0) in the high ones.
uint32_t RowValidRange(const uint8_t* row, int64_t length, int64_t threshold);

// Owns a mask until the end of the scope.
class MaskGuard {
 public:
  MaskGuard() = default;
  ~MaskGuard() { qelfmsk_MaskRelease(&mask_); }
  MaskGuard(const MaskGuard&) = delete;
  MaskGuard& operator=(const MaskGuard&) = delete;
  [[nodiscard]] int Create(int64_t width, int64_t height) {
    return qelfmsk_MaskCreate(&mask_, width, height);
  }
  FMSK_MASK* get() { return &mask_; }
  FMSK_MASK* operator->() { return &mask_; }

 private:
  FMSK_MASK mask_ = {};
};
