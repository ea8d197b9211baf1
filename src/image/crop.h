// Parts of images.
#pragma once

#include "image/image.h"

// The image's plane 0 as a gray image on the same memory. 8-bit formats only.
inline Image GrayView(const Image& image) {
  Image view = {};
  view.format = QVL_PAF_GRAY;
  view.width = image.width;
  view.height = image.height;
  view.plane[0] = image.plane[0];
  view.pitch[0] = image.pitch[0];
  return view;
}

// Makes a copy of a rectangle, whose edges lie on even pixels where chroma is shared.
// Returns 0 or the code of CreateImage or CopyImageRect.
[[nodiscard]] inline int CropImage(const Image& image, const Rect& rect, ImageGuard* out) {
  QHDR_TRY(CreateImage(out->out(), Width(rect), Height(rect), image.format));
  return CopyImageRect(out->get(), nullptr, &image, &rect);
}
