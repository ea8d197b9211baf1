// Parts of images.
#pragma once

#include "image/format.h"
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

// A rectangle of an NV12, NV21 or P010 frame as an image on the same memory. Its edges lie on even
// pixels.
inline Image FrameView(const Image& frame, const Rect& rect) {
  Image view = frame;
  view.width = Width(rect);
  view.height = Height(rect);
  const int left = rect.left * FindFormat(frame.format)->sampleBytes;
  for (int k = 0; k < 2; ++k) view.plane[k] = Row<uint8_t>(frame, k, rect.top >> k) + left;
  return view;
}

// Makes a copy of a rectangle, whose edges lie on even pixels where chroma is shared.
// Returns 0 or the code of CreateImage or CopyImageRect.
[[nodiscard]] inline int CropImage(const Image& image, const Rect& rect, ImageGuard* out) {
  QHDR_TRY(CreateImage(out->out(), Width(rect), Height(rect), image.format));
  return CopyImageRect(out->get(), nullptr, &image, &rect);
}
