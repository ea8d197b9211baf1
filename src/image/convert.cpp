#include "image/convert.h"

#include "image/bgr_rows.h"
#include "image/vector_loop.h"

namespace {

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
               Row<uint8_t>(*dst, 0, y), src->width, 8, YuvToBgr);
  }
}

void NV12ToBGR24(const Image* src, Image* dst) {
  ConvertFrame<uint8_t>(*src, *dst, src->width, src->height, 8, YuvToBgr);
}

void YUV16ToBGR48(const Image* src, Image* dst, int bits) {
  ConvertFrame<uint16_t>(*src, *dst, src->width, src->height, bits, YuvToBgr);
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
