// The image record and the operations that make, release and copy images.
#pragma once

#include <cstdint>

#include "image/result.h"
#include "qel_hdr.h"

using Image = __tag_QVL_OFFSCREEN;
using Rect = __tag_rect;

inline int Width(const Rect& rect) { return rect.right - rect.left; }
inline int Height(const Rect& rect) { return rect.bottom - rect.top; }
inline bool HasSize(const Rect& rect, const Image& image) {
  return Width(rect) == image.width && Height(rect) == image.height;
}
inline bool Holds(const Rect& rect, int64_t x, int64_t y) {
  return x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom;
}
inline bool IsEmpty(const Rect& rect) { return rect.left >= rect.right || rect.top >= rect.bottom; }

// Whether the rectangle lies in the image; it may be empty.
bool Contains(const Image& image, const Rect& rect);

// Start of line y of a plane.
template <typename Sample>
Sample* Row(const Image& image, int plane, int y) {
  return reinterpret_cast<Sample*>(image.plane[plane] + int64_t{y} * image.pitch[plane]);
}

// The plane's pitch in samples.
template <typename Sample>
int PitchIn(const Image& image, int plane) {
  return image.pitch[plane] / static_cast<int>(sizeof(Sample));
}

// Makes an image whose planes lie one behind the other in one block; its pixels
// are undefined. Returns 0, 3 (format) or 4 (no memory, or over 2 GiB) with
// *out null.
[[nodiscard]] int CreateImage(Image** out, int32_t width, int32_t height, uint32_t format);

// Writes format, size and pitches into the record and the planes' line counts
// into `rows`; touches no plane pointer. Returns 0, 2 (null image) or 3, then
// with all pitches 0.
[[nodiscard]] int CalcPlaneLayout(Image* image, int32_t width, int32_t height, uint32_t format,
                                  int32_t rows[3]);

// Frees an image made by CreateImage and sets *image to null. Never for records that wrap memory
// from elsewhere.
void ReleaseImage(Image** image);

// Copies all pixels between images of one format and size. Returns 0, 2, or 3
// for the formats that can't be copied: 0x2xx, 0xCxx, 0x10xx, 0x11xx.
[[nodiscard]] int CopyImage(Image* dst, const Image* src);

// The same for equally large rectangles, null for the whole image. When it
// fails, dst is untouched.
[[nodiscard]] int CopyImageRect(Image* dst, const Rect* dstRect, const Image* src,
                                const Rect* srcRect);

// Copies lines between planes: `bytes` of each of `rows` lines.
void CopyPlane(uint8_t* dst, int dstPitch, const uint8_t* src, int srcPitch, int bytes, int rows);

// A frame or output, and the descriptor of the camera buffer that it lies in.
struct FrameBuffer {
  Image* image = nullptr;
  int32_t fd = 0;  // 0 for ordinary memory
};

// Owns a work image until the end of the scope.
class ImageGuard {
 public:
  ImageGuard() = default;
  ~ImageGuard() { ReleaseImage(&image_); }
  ImageGuard(const ImageGuard&) = delete;
  ImageGuard& operator=(const ImageGuard&) = delete;
  Image* get() const { return image_; }
  Image* operator->() const { return image_; }
  Image& operator*() const { return *image_; }
  Image** out() { return &image_; }  // for CreateImage

 private:
  Image* image_ = nullptr;
};
