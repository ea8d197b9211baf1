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

// Allocates the pixels, undefined at first, of an empty record. rcMask becomes empty.
// Returns 0, -2 (null, a size below 1, or a record in use) or -201.
[[nodiscard]] int qelfmsk_MaskCreate(FMSK_MASK* mask, int64_t lWidth, int64_t lHeight);
// Only for masks from qelfmsk_MaskCreate. Null and released ones do nothing.
void qelfmsk_MaskRelease(FMSK_MASK* mask);

// Views of the same pixels as the other kind of record; the first leaves img's other
// fields alone, the second rcMask. A picture that isn't gray clears the mask.
void qelfmsk_MaskToImg(const FMSK_MASK* mask, FMSK_IMAGE* img);
void qelfmsk_ImgToMask(FMSK_IMAGE img, FMSK_MASK* mask);

// Resamples the whole mask and keeps its edges; rcMask stays. Returns 0, -1 (no pixels), -2 (null,
// or a dst without width) or -201.
[[nodiscard]] int qelfmsk_MaskResize_zqv(const FMSK_MASK* src, FMSK_MASK* dst);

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
