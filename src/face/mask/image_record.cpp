#include "face/mask/image_record.h"

#include <algorithm>
#include <array>

#include "platform/memory.h"

namespace {

struct Family {
  uint32_t code;   // bits 24-31 of its formats
  int pixelBytes;  // of an interleaved format; 0 where each component has a byte
  int group;       // pixels that an interleaved format packs together
  bool pairs;      // the second plane holds K2 and K3
  int xShare;      // how many pixels share K2 and K3 in a row, and in a column
  int yShare;
  uint8_t pair[4] = {};  // offsets of the left K1, the right K1, K2 and K3 in a group of 2

  bool Planar() const { return (code & 0x10) != 0; }
};

constexpr Family kFamilies[] = {
    {0x00, 0, 1, false, 1, 1},
    {0x01, 2, 1, false, 1, 1},
    {0x20, 2, 2, false, 2, 1, {0, 2, 1, 3}},
    {0x21, 2, 2, false, 2, 1, {1, 3, 0, 2}},
    {0x22, 2, 8, false, 2, 1},
    {0x23, 2, 2, false, 2, 1, {0, 1, 2, 3}},
    {0x24, 2, 2, false, 2, 1, {2, 0, 3, 1}},
    {0x10, 1, 1, false, 1, 1},
    {0x30, 1, 1, false, 2, 1},
    {0x35, 1, 1, true, 2, 1},
    {0x50, 1, 1, false, 2, 2},
    {0x51, 1, 1, true, 2, 2},
    {0x52, 1, 1, true, 2, 2},
};

int Components(uint32_t format) { return format & 0xF; }

const Family* FindFamily(uint32_t format) {
  if ((Components(format) != 1 && Components(format) != 3) || (format & 0xF0) != 0x10) {
    return nullptr;
  }
  const auto* found = std::find_if(std::begin(kFamilies), std::end(kFamilies),
                                   [&](const Family& f) { return f.code == format >> 24; });
  return found == std::end(kFamilies) ? nullptr : found;
}

// Of an interleaved format.
int PixelBytes(const Family& family, uint32_t format) {
  return family.pixelBytes ? family.pixelBytes : Components(format);
}

int PlaneCount(const Family& family, uint32_t format) {
  return !family.Planar() ? 1 : family.pairs ? 2 : Components(format);
}

struct PlaneSize {
  int64_t rowBytes;
  int rows;
};

PlaneSize SizeOfPlane(const Family& family, const FMSK_IMAGE& img, int plane) {
  if (!family.Planar()) {
    const int64_t pixels = (img.dwWidth + family.group - 1) / family.group * family.group;
    return {pixels * PixelBytes(family, img.fmtImg), img.dwHeight};
  }
  if (plane == 0) return {img.dwWidth, img.dwHeight};
  return {family.pairs ? img.dwWidth : img.dwWidth / family.xShare, img.dwHeight / family.yShare};
}

// Places the planes one behind the other from `block` on, and returns their size.
int64_t LayOut(const Family& family, FMSK_IMAGE* img, uint8_t* block) {
  int64_t bytes = 0;
  for (int k = 0; k < PlaneCount(family, img->fmtImg); ++k) {
    const PlaneSize size = SizeOfPlane(family, *img, k);
    const int64_t line = qelfmsk_JMemLength(size.rowBytes);
    img->dwImgLine[k] = static_cast<int32_t>(line);
    img->pPixel[k] = block ? block + bytes : nullptr;
    bytes += line * size.rows;
  }
  return bytes;
}

// Where the components of a pixel lie; null for those that it doesn't have.
using Places = std::array<uint8_t*, 3>;

Places FindPixel(const Family& family, const FMSK_IMAGE& img, int x, int y) {
  uint8_t* row = img.pPixel[0] + int64_t{y} * img.dwImgLine[0];
  const bool gray = Components(img.fmtImg) == 1;
  if (!family.Planar()) {
    if (family.group == 8) {
      uint8_t* group = row + x / 8 * 16;
      return {group + x % 8, group + 8 + x % 8 / 2, group + 12 + x % 8 / 2};
    }
    if (family.group == 2) {
      uint8_t* pair = row + x / 2 * 4;
      return {pair + family.pair[x % 2], pair + family.pair[2], pair + family.pair[3]};
    }
    uint8_t* pixel = row + int64_t{x} * (gray ? 1 : 3);
    return gray ? Places{pixel} : Places{pixel, pixel + 1, pixel + 2};
  }

  const int columns = img.dwWidth / family.xShare, rows = img.dwHeight / family.yShare;
  if (gray || columns == 0 || rows == 0) return {row + x};
  const int column = std::min(x / family.xShare, columns - 1);
  const int line = std::min(y / family.yShare, rows - 1);
  uint8_t* second = img.pPixel[1] + int64_t{line} * img.dwImgLine[1];
  if (!family.pairs) {
    return {row + x, second + column, img.pPixel[2] + int64_t{line} * img.dwImgLine[2] + column};
  }
  const int swapped = family.code == 0x52;
  return {row + x, second + 2 * column + swapped, second + 2 * column + 1 - swapped};
}

uint16_t* FindWord(const FMSK_IMAGE& img, int x, int y) {
  return reinterpret_cast<uint16_t*>(img.pPixel[0] + int64_t{y} * img.dwImgLine[0]) + x;
}

struct FormatPair {
  uint32_t inner;
  uint32_t outer;
};
constexpr FormatPair kOuterFormats[] = {
    {kFmskBgr, QVL_PAF_BGR24},
    {kFmskGray, QVL_PAF_GRAY},
    {kFmsk422Yuyv, 0x501},
    {kFmsk420Pairs, QVL_PAF_NV12},
    {kFmsk420Swapped, QVL_PAF_NV21},
    {kFmsk422Pairs, QVL_PAF_YUV422SP},
    {kFmsk420Planar, QVL_PAF_YUV420P},
};

}  // namespace

int FmskPixelBytes(uint32_t format) {
  const Family* family = FindFamily(format);
  if (!family || family->group > 1) return 0;
  if (family->Planar()) return Components(format) == 1 ? 1 : 0;
  return PixelBytes(*family, format);
}

int qelfmsk_ImgCreate(FMSK_IMAGE* img, uint32_t format, int32_t width, int32_t height) {
  if (!img || img->block || width < 1 || height < 1) return kMaskErrArgument;
  const Family* family = FindFamily(format);
  if (!family) return kMaskErrFormat;
  FMSK_IMAGE made = {width, height, format, {}, {}, nullptr};
  const int64_t bytes = LayOut(*family, &made, nullptr);
  if (bytes > INT32_MAX) return kMaskErrMemory;
  made.block = static_cast<uint8_t*>(MMemAlloc(nullptr, bytes));
  if (!made.block) return kMaskErrMemory;
  *img = made;
  return qelfmsk_ImgLocatePlanes(img);
}

void qelfmsk_ImgRelease(FMSK_IMAGE* img) {
  if (!img) return;
  MMemFree(nullptr, img->block);
  *img = {};
}

int qelfmsk_ImgLocatePlanes(FMSK_IMAGE* img) {
  if (img->pPixel[0]) return 0;
  const Family* family = FindFamily(img->fmtImg);
  if (!family) return kMaskErrFormat;
  LayOut(*family, img, img->block);
  return 0;
}

int qelfmsk_ImgCpy(const FMSK_IMAGE* src, const FMSK_IMAGE* dst) {
  if (src == dst) return 0;
  const Family* family = FindFamily(src->fmtImg);
  if (!family || src->fmtImg != dst->fmtImg) return kMaskErrFormat;
  for (int k = 0; k < PlaneCount(*family, src->fmtImg); ++k) {
    const PlaneSize size = SizeOfPlane(*family, *src, k);
    qelfmsk_CopyRows(dst->pPixel[k], dst->dwImgLine[k], src->pPixel[k], src->dwImgLine[k],
                     size.rowBytes, size.rows);
  }
  return 0;
}

void qelfmsk_CopyRows(uint8_t* dst, int64_t dstStep, const uint8_t* src, int64_t srcStep,
                      int64_t rowBytes, int64_t rows) {
  if (dst == src) return;
  for (int64_t y = 0; y < rows; ++y) MMemCpy(dst + y * dstStep, src + y * srcStep, rowBytes);
}

int qelfmsk_ImgSet(FMSK_IMAGE* img, uint8_t value) {
  const Family* family = FindFamily(img->fmtImg);
  if (!family) return kMaskErrFormat;
  for (int k = 0; k < PlaneCount(*family, img->fmtImg); ++k) {
    const PlaneSize size = SizeOfPlane(*family, *img, k);
    for (int y = 0; y < size.rows; ++y) {
      MMemSet(img->pPixel[k] + int64_t{y} * img->dwImgLine[k], value, size.rowBytes);
    }
  }
  return 0;
}

int qelfmsk_ImgOffset(FMSK_IMAGE* img, int32_t lOffsetX, int32_t lOffsetY) {
  const Family* family = FindFamily(img->fmtImg);
  if (!family) return kMaskErrFormat;
  if (!family->Planar()) {
    if (lOffsetX % family->group != 0) return kMaskErrArgument;
    img->pPixel[0] += int64_t{lOffsetY} * img->dwImgLine[0] +
                      int64_t{lOffsetX} * PixelBytes(*family, img->fmtImg);
    return 0;
  }
  if (lOffsetX % family->xShare != 0 || lOffsetY % family->yShare != 0) return kMaskErrArgument;
  for (int k = 0; k < PlaneCount(*family, img->fmtImg); ++k) {
    const int x = k == 0 || family->pairs ? lOffsetX : lOffsetX / family->xShare;
    const int y = k == 0 ? lOffsetY : lOffsetY / family->yShare;
    img->pPixel[k] += int64_t{y} * img->dwImgLine[k] + x;
  }
  return 0;
}

uint32_t qelfmsk_ImgGetPixel(const FMSK_IMAGE* img, int32_t x, int32_t y) {
  const Family* family = FindFamily(img->fmtImg);
  if (!family) return 0;
  if (family->code == 0x01) {
    const uint32_t word = *FindWord(*img, x, y);
    return (word >> 11 << 3) << 16 | (word >> 5 & 63) << 2 << 8 | (word & 31) << 3;
  }
  uint32_t value = 0;
  for (const uint8_t* place : FindPixel(*family, *img, x, y)) {
    value = value << 8 | (place ? *place : 0);
  }
  return value;
}

void qelfmsk_ImgSetPixel(FMSK_IMAGE* img, int32_t x, int32_t y, uint32_t value) {
  const Family* family = FindFamily(img->fmtImg);
  if (!family) return;
  if (family->code == 0x01) {
    *FindWord(*img, x, y) = static_cast<uint16_t>((value >> 16 & 0xF8) << 8 |
                                                  (value >> 10 & 63) << 5 | (value >> 3 & 31));
    return;
  }
  for (uint8_t* place : FindPixel(*family, *img, x, y)) {
    if (place) *place = static_cast<uint8_t>(value >> 16);
    value <<= 8;
  }
}

uint8_t qelfmsk_ImgGetY(const FMSK_IMAGE* img, int32_t x, int32_t y) {
  return static_cast<uint8_t>(qelfmsk_ImgGetPixel(img, x, y) >> 16);
}

int64_t qelfmsk_ImgAlignWidth(uint32_t format, int64_t width) {
  const bool planar = (format >> 28 & 1) != 0;
  const int group = planar || format == kFmskPacked ? 4 : format == kFmsk422Groups ? 8 : 2;
  return width < 0 ? 0 : (width + group - 1) / group * group;
}

int64_t qelfmsk_ProbeMaxAlloc() {
  for (int64_t size = 0x500000; size > 0; size -= 0x40000) {
    if (void* block = MMemAlloc(nullptr, size)) {
      MMemFree(nullptr, block);
      return size;
    }
  }
  return 0;
}

Image QFMS_TransInterImgToQVL(const FMSK_IMAGE* img) {
  for (const FormatPair& format : kOuterFormats) {
    if (format.inner != img->fmtImg) continue;
    Image image = {format.outer, img->dwWidth, img->dwHeight, {}, {}};
    std::copy_n(img->pPixel, 4, image.plane);
    std::copy_n(img->dwImgLine, 4, image.pitch);
    return image;
  }
  return {};
}

FMSK_IMAGE QFMS_TransQVLToInterImg(const Image* image) {
  if (image->format != QVL_PAF_BGR24 && image->format != QVL_PAF_GRAY) return {};
  return {
      image->width,      image->height,     image->format == QVL_PAF_BGR24 ? kFmskBgr : kFmskGray,
      {image->pitch[0]}, {image->plane[0]}, nullptr};
}
