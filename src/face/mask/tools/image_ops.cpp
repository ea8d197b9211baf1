#include <algorithm>
#include <cstring>
#include <limits>

#include "face/mask/tools/mask_tools.h"
#include "image/for_pixels.h"

namespace {

constexpr uint32_t kUnsigned = 0x10;
constexpr uint32_t kSigned = 0x110;

uint32_t SampleType(uint32_t format) { return format & 0xFF0; }

template <typename Sample>
Sample Saturate(int64_t value) {
  return static_cast<Sample>(std::clamp<int64_t>(value, std::numeric_limits<Sample>::min(),
                                                 std::numeric_limits<Sample>::max()));
}

int64_t ScaleQ8(int64_t sample, int64_t k) { return (sample * k + 128) >> 8; }

// dst = rule(src), clamped, with both read as Sample.
template <typename Sample, typename Rule>
void Convert(const uint8_t* src, int64_t srcLine, uint8_t* dst, int64_t dstLine, uint32_t width,
             uint32_t height, Rule rule) {
  ForPixels(
      width, height, [=](Sample s) { return Saturate<Sample>(rule(s)); },
      PlaneView{reinterpret_cast<Sample*>(dst), dstLine},
      PlaneView{reinterpret_cast<const Sample*>(src), srcLine});
}

void ShrinkByMax(const uint8_t* src, int64_t srcLine, int64_t srcW, int64_t srcH, uint8_t* dst,
                 int64_t dstLine, int64_t dstW, int64_t dstH) {
  for (int64_t y = 0; y < dstH; ++y) {
    const int64_t top = y * srcH / dstH, bottom = (y + 1) * srcH / dstH;
    for (int64_t x = 0; x < dstW; ++x) {
      const int64_t left = x * srcW / dstW, right = (x + 1) * srcW / dstW;
      int largest = 0;
      for (int64_t i = top; i < bottom; ++i) {
        const uint8_t* row = src + i * srcLine;
        largest = std::max<int>(largest, *std::max_element(row + left, row + right));
      }
      const int middle = src[(top + bottom) / 2 * srcLine + (left + right) / 2];
      dst[y * dstLine + x] = static_cast<uint8_t>((largest + middle) >> 1);
    }
  }
}

}  // namespace

int qelfmsk_ImgSubtract(const uint8_t* p1, uint32_t dwImgLine1, uint32_t fmt1, const uint8_t* p2,
                        uint32_t dwImgLine2, uint32_t fmt2, int8_t* result, uint32_t dwRltLine,
                        uint32_t fmtR, uint32_t dwWidth, uint32_t height) {
  if (fmt1 != fmt2 || SampleType(fmt1) != kUnsigned || SampleType(fmtR) != kSigned) {
    return kMaskErrSamples;
  }
  ForPixels(
      dwWidth, height, [](uint8_t a, uint8_t b) { return std::clamp(a - b, -128, 127); },
      PlaneView{result, dwRltLine}, PlaneView{p1, dwImgLine1}, PlaneView{p2, dwImgLine2});
  return 0;
}

int qelfmsk_ImgAdd(const uint8_t* p1, uint32_t dwImgLine1, uint32_t fmt1, const int8_t* p2,
                   uint32_t dwImgLine2, uint32_t fmt2, uint8_t* result, uint32_t dwRltLine,
                   uint32_t fmtR, uint32_t dwWidth, uint32_t height) {
  if (fmt1 != fmtR || SampleType(fmt1) != kUnsigned || SampleType(fmt2) != kSigned) {
    return kMaskErrSamples;
  }
  ForPixels(
      dwWidth, height, [](uint8_t a, int8_t b) { return std::clamp(a + b, 0, 255); },
      PlaneView{result, dwRltLine}, PlaneView{p1, dwImgLine1}, PlaneView{p2, dwImgLine2});
  return 0;
}

int qelfmsk_ImgMultiConst(const uint8_t* src, uint32_t srcLine, uint32_t srcType, uint8_t* dst,
                          uint32_t dstLine, uint32_t dstType, uint32_t width, uint32_t height,
                          int64_t k) {
  if (srcType != dstType) return kMaskErrSamples;
  if (k == 256) return 0;
  const auto scale = [=](int64_t s) { return ScaleQ8(s, k); };
  if (srcType == kUnsigned) {
    Convert<uint8_t>(src, srcLine, dst, dstLine, width, height, scale);
  } else if (srcType == kSigned) {
    Convert<int8_t>(src, srcLine, dst, dstLine, width, height, scale);
  } else {
    return kMaskErrSamples;
  }
  return 0;
}

int qelfmsk_ImgMultiConstByMap(const int8_t* src, uint32_t srcLine, uint32_t srcType, int8_t* dst,
                               uint32_t dstLine, uint32_t dstType, uint32_t width, uint32_t height,
                               const uint8_t* map, int64_t mapLine, int64_t shift, int64_t k) {
  if (srcType != dstType) return kMaskErrSamples;
  if (k == 256) return 0;
  if (srcType != kSigned) return kMaskErrSamples;
  const auto entry = [=](int64_t i) { return shift < 0 ? i << -shift : i >> shift; };
  for (int64_t y = 0; y < height; ++y) {
    const int8_t* from = src + y * srcLine;
    int8_t* to = dst + y * dstLine;
    for (int64_t x = 0; x < width; ++x) {
      const int64_t weight = map[entry(y) * mapLine + entry(x)], sample = from[x];
      if (weight == 0) continue;
      to[x] = Saturate<int8_t>(((256 - weight) * sample + weight * ScaleQ8(sample, k) + 128) >> 8);
    }
  }
  return 0;
}

int qelfmsk_ImgOffsetScale(const uint8_t* src, uint32_t srcLine, uint32_t srcType, uint8_t* dst,
                           int32_t dstLine, uint32_t dstType, uint32_t width, uint32_t height,
                           int64_t offset, int64_t scale) {
  if (srcType != dstType) return 0;
  const auto convert = [=](int64_t s) { return ((s + offset) * scale) >> 8; };
  if (offset == 0 && scale == 256) {
    const int64_t sampleBytes = srcType >> 4 & 0xF;
    qelfmsk_CopyRows(dst, dstLine, src, srcLine, width * sampleBytes, height);
  } else if (srcType == kUnsigned) {
    Convert<uint8_t>(src, srcLine, dst, dstLine, width, height, convert);
  } else if (srcType == kSigned) {
    Convert<int8_t>(src, srcLine, dst, dstLine, width, height, convert);
  }
  return 0;
}

int qelfmsk_ImgThreshold(const uint8_t* src, uint32_t srcLine, uint8_t* dst, uint32_t dstLine,
                         uint32_t width, uint32_t height, int64_t threshold, int32_t mode) {
  constexpr int kKeep = -1;
  constexpr struct {
    int above, others;
  } kModes[] = {{255, 0}, {0, 255}, {kKeep, 0}, {0, kKeep}, {255, kKeep}, {kKeep, 255}};
  const auto chosen = kModes[mode >= 0 && mode <= 5 ? mode : 0];
  Convert<uint8_t>(src, srcLine, dst, dstLine, width, height, [=](int64_t s) {
    const int value = s > threshold ? chosen.above : chosen.others;
    return value == kKeep ? s : value;
  });
  return 0;
}

int qelfmsk_ImgZoom(const FMSK_IMAGE* src, const FMSK_IMAGE* dst) {
  const int pixelBytes = FmskPixelBytes(src->fmtImg);
  if (src->fmtImg != dst->fmtImg || pixelBytes == 0) return kMaskErrFormat;
  if (src->dwWidth == dst->dwWidth && src->dwHeight == dst->dwHeight) {
    return qelfmsk_ImgCpy(src, dst);
  }
  const int64_t stepX = int64_t{src->dwWidth} * 65536 / dst->dwWidth;
  const int64_t stepY = int64_t{src->dwHeight} * 65536 / dst->dwHeight;
  for (int64_t y = 0; y < dst->dwHeight; ++y) {
    const uint8_t* from = src->pPixel[0] + (y * stepY >> 16) * src->dwImgLine[0];
    uint8_t* to = dst->pPixel[0] + y * dst->dwImgLine[0];
    for (int64_t x = 0; x < dst->dwWidth; ++x) {
      std::memcpy(to + x * pixelBytes, from + (x * stepX >> 16) * pixelBytes, pixelBytes);
    }
  }
  return 0;
}

int qelfmsk_GrayResize(const uint8_t* src, int64_t srcLine, int64_t srcW, int64_t srcH,
                       uint8_t* dst, int64_t dstLine, int64_t dstW, int64_t dstH, int32_t mode) {
  const bool shrinks = dstW <= srcW && dstH <= srcH;
  if (dstW < 1 || dstH < 1) return kMaskErrArgument;
  if (srcW == dstW && srcH == dstH) {
    qelfmsk_CopyRows(dst, dstLine, src, srcLine, srcW, srcH);
    return 0;
  }
  if (mode == 2 && shrinks && dstW <= 256 && dstH <= 256) {
    ShrinkByMax(src, srcLine, srcW, srcH, dst, dstLine, dstW, dstH);
    return 0;
  }
  if (mode != 0 && mode != 1) return kMaskErrArgument;

  const int64_t roundedStep = (srcW * 256 + dstW / 2) / dstW;
  const int64_t stepX = srcW * 256 / dstW, stepY = srcH * 256 / dstH;
  for (int64_t y = 0; y < dstH; ++y) {
    uint8_t* out = dst + y * dstLine;
    for (int64_t x = 0; x < dstW; ++x) {
      if (mode == 0) {
        const int64_t column = std::min((128 + x * roundedStep) >> 8, srcW - 1);
        out[x] = src[y * srcH / dstH * srcLine + column];
      } else if (shrinks) {
        out[x] = InterpolateQ8(src, srcLine, x * srcW * 256 / dstW, y * srcH * 256 / dstH);
      } else {
        // The last row and column have no neighbour to blend with.
        const bool inside = x * stepX >> 8 < srcW - 1 && y * stepY >> 8 < srcH - 1;
        out[x] = InterpolateQ8(src, srcLine, inside ? x * stepX : x * stepX & ~int64_t{255},
                               inside ? y * stepY : y * stepY & ~int64_t{255});
      }
    }
  }
  return 0;
}
