#include "image/convert.h"

#include <algorithm>

#include "image/vector_loop.h"
#include "image/yuv_rgb.h"

namespace {

// Converts one row whose three channels lie apart, one sample a pixel each.
template <typename Sample>
void ConvertRow(const Sample* luma, const Sample* u, const Sample* v, Sample* __restrict bgr,
                int width, int bits) {
  const int centre = 1 << (bits - 1);
  const int white = (1 << bits) - 1;
  for (int x = 0; x < width; ++x) {
    const Bgr pixel = YuvToBgr(luma[x], u[x] - centre, v[x] - centre);
    bgr[3 * x] = static_cast<Sample>(std::clamp(pixel.b, 0, white));
    bgr[3 * x + 1] = static_cast<Sample>(std::clamp(pixel.g, 0, white));
    bgr[3 * x + 2] = static_cast<Sample>(std::clamp(pixel.r, 0, white));
  }
}

// Converts a frame with interleaved chroma, one pair for 2 x 2 pixels.
template <typename Sample>
void ConvertFrame(const Image& src, const Image& dst, bool vFirst, int bits) {
  constexpr int kChunk = 512;
  Sample first[kChunk], second[kChunk];
  const Sample* u = vFirst ? second : first;
  const Sample* v = vFirst ? first : second;
  const int width = src.width & ~1;
  for (int y = 0; y < src.height; ++y) {
    const Sample* chroma = Row<Sample>(src, 1, std::min(y / 2, src.height / 2 - 1));
    for (int x = 0; x < width; x += kChunk) {
      const int count = std::min(width - x, kChunk);
      for (int i = 0; i < count; i += 2) {
        first[i] = first[i + 1] = chroma[x + i];
        second[i] = second[i + 1] = chroma[x + i + 1];
      }
      ConvertRow(Row<Sample>(src, 0, y) + x, u, v, Row<Sample>(dst, 0, y) + 3 * x, count, bits);
    }
  }
}

void CopyLuma(const Image& src, const Image& dst) {
  CopyPlane(dst.plane[0], dst.pitch[0], src.plane[0], src.pitch[0], src.width, src.height);
}

// Interleaves two half-size rows, each the rounded means of 2 x 2 samples.
void HalveAndInterleave(const uint8_t* first, const uint8_t* firstBelow, const uint8_t* second,
                        const uint8_t* secondBelow, uint8_t* __restrict dst, int pairs) {
  const auto mean = [](const uint8_t* above, const uint8_t* below) {
    return static_cast<uint8_t>((above[0] + above[1] + below[0] + below[1] + 2) >> 2);
  };
  for (int i = 0; i < pairs; ++i) {
    dst[2 * i] = mean(first + 2 * i, firstBelow + 2 * i);
    dst[2 * i + 1] = mean(second + 2 * i, secondBelow + 2 * i);
  }
}

void SwapPairs(const uint8_t* src, uint8_t* __restrict dst, int pairs) {
  for (int i = 0; i < pairs; ++i) {
    dst[2 * i] = src[2 * i + 1];
    dst[2 * i + 1] = src[2 * i];
  }
}

template <typename Shift>
void ShiftSamples(const Image& src, const Image& dst, int width, int height, Shift shift) {
  for (int plane = 0; plane < 2; ++plane) {
    for (int y = 0; y < (plane == 0 ? height : height / 2); ++y) {
      const uint16_t* from = Row<uint16_t>(src, plane, y);
      uint16_t* to = Row<uint16_t>(dst, plane, y);
      QHDR_VECTOR_LOOP
      for (int x = 0; x < width; ++x) to[x] = static_cast<uint16_t>(shift(from[x]));
    }
  }
}

}  // namespace

void YUV444ToBGR24(const Image* src, Image* dst) {
  for (int y = 0; y < src->height; ++y) {
    ConvertRow(Row<uint8_t>(*src, 0, y), Row<uint8_t>(*src, 1, y), Row<uint8_t>(*src, 2, y),
               Row<uint8_t>(*dst, 0, y), src->width, 8);
  }
}

void NV12ToBGR24(const Image* src, Image* dst) {
  ConvertFrame<uint8_t>(*src, *dst, src->format == QVL_PAF_NV21, 8);
}

void YUV16ToBGR48(const Image* src, Image* dst, int bits) {
  ConvertFrame<uint16_t>(*src, *dst, false, bits);
}

void YUV444ToNV21(const Image* src, Image* dst) {
  CopyLuma(*src, *dst);
  for (int y = 0; y < src->height / 2; ++y) {
    HalveAndInterleave(Row<uint8_t>(*src, 2, 2 * y), Row<uint8_t>(*src, 2, 2 * y + 1),
                       Row<uint8_t>(*src, 1, 2 * y), Row<uint8_t>(*src, 1, 2 * y + 1),
                       Row<uint8_t>(*dst, 1, y), src->width / 2);
  }
}

void SwapUVOrder(const Image* src, Image* dst) {
  CopyLuma(*src, *dst);
  for (int y = 0; y < src->height / 2; ++y) {
    SwapPairs(Row<uint8_t>(*src, 1, y), Row<uint8_t>(*dst, 1, y), src->width / 2);
  }
}

void P010MsbToLsb(const Image* src, Image* dst) {
  ShiftSamples(*src, *dst, src->width, src->height, [](uint16_t v) { return v >> 6; });
}

void P010LsbToMsb(const Image* src, Image* dst) {
  ShiftSamples(*src, *dst, dst->width, dst->height, [](uint16_t v) { return v << 6; });
}
