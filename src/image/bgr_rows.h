// The loops that turn YUV images into packed BGR, whatever the matrix.
#pragma once

#include <algorithm>

#include "image/format.h"
#include "image/image.h"
#include "image/yuv_rgb.h"

// Converts one row whose three channels lie apart, one sample a pixel each.
//   matrix  gives a Bgr for y, u and v; u and v count from neutral
template <typename Sample, typename Matrix>
void ConvertRow(const Sample* luma, const Sample* u, const Sample* v, Sample* __restrict bgr,
                int width, int bits, Matrix matrix) {
  const int centre = 1 << (bits - 1);
  const int white = (1 << bits) - 1;
  for (int x = 0; x < width; ++x) {
    const Bgr pixel = matrix(luma[x], u[x] - centre, v[x] - centre);
    bgr[3 * x] = static_cast<Sample>(std::clamp(pixel.b, 0, white));
    bgr[3 * x + 1] = static_cast<Sample>(std::clamp(pixel.g, 0, white));
    bgr[3 * x + 2] = static_cast<Sample>(std::clamp(pixel.r, 0, white));
  }
}

// Converts width x height pixels of a frame with interleaved chroma, without an odd
// last column. An odd last row uses the chroma above.
template <typename Sample, typename Matrix>
void ConvertFrame(const Image& src, const Image& dst, int width, int height, int bits,
                  Matrix matrix) {
  constexpr int kChunk = 512;
  Sample first[kChunk], second[kChunk];  // a chunk's chroma, one sample a pixel
  const bool vFirst = PlaceOfU(src.format) == 1;
  const int lastChromaRow = src.height / 2 - 1;
  for (int y = 0; y < height; ++y) {
    const Sample* chroma = Row<Sample>(src, 1, std::min(y / 2, lastChromaRow));
    for (int x = 0; x < (width & ~1); x += kChunk) {
      const int count = std::min((width & ~1) - x, kChunk);
      for (int i = 0; i < count; i += 2) {
        first[i] = first[i + 1] = chroma[x + i];
        second[i] = second[i + 1] = chroma[x + i + 1];
      }
      ConvertRow(Row<Sample>(src, 0, y) + x, vFirst ? second : first, vFirst ? first : second,
                 Row<Sample>(dst, 0, y) + 3 * x, count, bits, matrix);
    }
  }
}
