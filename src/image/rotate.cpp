#include "image/rotate.h"

#include <algorithm>

#include "image/bgr_rows.h"

namespace {

struct ChromaPair {
  uint8_t first;
  uint8_t second;
};

struct PackedPixel {
  uint8_t bytes[3];
};

// Widths count pixels, pitches bytes.
template <typename Pixel>
void Rotate(int angle, const uint8_t* src, int srcPitch, int width, int height, uint8_t* dst,
            int dstPitch, int dstWidth, int dstHeight) {
  if (!src || !dst) return;
  const auto from = [&](int y) {
    return reinterpret_cast<const Pixel*>(src + int64_t{y} * srcPitch);
  };
  const auto to = [&](int y) { return reinterpret_cast<Pixel*>(dst + int64_t{y} * dstPitch); };

  if (angle == 180) {
    for (int y = 0; y < height; ++y) {
      std::reverse_copy(from(y), from(y) + width, to(dstHeight - 1 - y) + dstWidth - width);
    }
  }
  if (angle != 90 && angle != 270) return;
  // Few rows at a time: then their lines stay in the cache from column to column.
  constexpr int kRows = 64;
  for (int top = 0; top < height; top += kRows) {
    const int bottom = std::min(top + kRows, height);
    for (int x = 0; x < width; ++x) {
      Pixel* out = to(angle == 90 ? x : dstHeight - 1 - x);
      for (int y = top; y < bottom; ++y) out[angle == 90 ? height - 1 - y : y] = from(y)[x];
    }
  }
}

// Full-range BT.601 with factors of 5 bits.
Bgr YuvToBgrQ5(int y, int u, int v) {
  const int luma = 32 * y + 16;
  return {(luma + 57 * u) >> 5, (luma - 11 * u - 23 * v) >> 5, (luma + 45 * v) >> 5};
}

int ConvertQ5(const Image* src, uint32_t srcFormat, Image* dst) {
  if (!src || !dst) return -1;
  if (src->format != srcFormat || dst->format != QVL_PAF_BGR24) return -2;
  if (std::min({src->width, src->height, dst->width, dst->height}) < 2) return -2;
  ConvertFrame<uint8_t>(*src, *dst, dst->width, dst->height & ~1, 8, YuvToBgrQ5);
  return 0;
}

}  // namespace

void RotatePlane(int angle, const uint8_t* src, int srcPitch, int width, int height, uint8_t* dst,
                 int dstPitch, int dstWidth, int dstHeight) {
  Rotate<uint8_t>(angle, src, srcPitch, width, height, dst, dstPitch, dstWidth, dstHeight);
}

void RotateUVPlane(int angle, const uint8_t* src, int srcPitch, int width, int height, uint8_t* dst,
                   int dstPitch, int dstWidth, int dstHeight) {
  Rotate<ChromaPair>(angle, src, srcPitch, width / 2, height, dst, dstPitch, dstWidth / 2,
                     dstHeight);
}

void RotateBGR24(int angle, const uint8_t* src, int srcPitch, int width, int height, uint8_t* dst,
                 int dstPitch, int dstWidth, int dstHeight) {
  Rotate<PackedPixel>(angle, src, srcPitch, width, height, dst, dstPitch, dstWidth, dstHeight);
}

int NV12ToBGR24Q5(const Image* src, Image* dst) { return ConvertQ5(src, QVL_PAF_NV12, dst); }

int NV21ToBGR24Q5(const Image* src, Image* dst) { return ConvertQ5(src, QVL_PAF_NV21, dst); }
