#include "image/resize.h"

#include "image/line_ring.h"
#include "image/plane_view.h"

namespace {

// Where a column or row of the result lies in the source: `weight` of 256 on the way
// from `first` to the one behind it.
struct Position {
  uint16_t first;
  uint16_t weight;
};

// Positions that map the centres of the pixels, in single precision.
class CentredPositions {
 public:
  CentredPositions(int srcSize, int dstSize)
      : srcSize_(srcSize), scale_(static_cast<float>(srcSize) / static_cast<float>(dstSize)) {}

  Position operator()(int i) const {
    const float centre = (static_cast<float>(i) + 0.5f) * scale_;
    const float place = centre - 0.5f;
    if (place < 0) return {0, 0};
    const int first = static_cast<int>(place);
    if (first > srcSize_ - 2) return {static_cast<uint16_t>(std::max(srcSize_ - 2, 0)), 256};
    const float beyond = place - static_cast<float>(first);
    return {static_cast<uint16_t>(first), static_cast<uint16_t>(beyond * 256)};
  }

 private:
  int srcSize_;
  float scale_;
};

// Positions that map the first pixels onto each other, in 16-bit fractions. They count
// from `start` on.
class CornerPositions {
 public:
  CornerPositions(int srcSize, int dstSize, int start = 0)
      : srcSize_(srcSize), step_((srcSize << 16) / std::max(dstSize, 1)), start_(start) {}

  Position operator()(int i) const {
    int place = (start_ + i) * step_;
    if (place >= (srcSize_ - 1) << 16) place = std::max(srcSize_ - 2, 0) << 16;
    const int first = place >> 16;
    const int firstWeight = (((first + 1) << 16) - place) >> 8;
    return {static_cast<uint16_t>(first), static_cast<uint16_t>(256 - firstWeight)};
  }

 private:
  int srcSize_;
  int step_;
  int start_;
};

using Plane = PlaneView<const uint8_t>;

// Resizes a plane row by row. Takes 4 bytes of scratch a column, and 4 a sample.
template <int kChannels, typename Positions>
class Resizer {
 public:
  Resizer(uint8_t* scratch, const Plane& src, int dstWidth, const Positions& columns,
          const Positions& rows)
      : src_(src),
        dstWidth_(dstWidth),
        columns_(reinterpret_cast<Position*>(scratch)),
        rows_(rows),
        lines_(reinterpret_cast<uint16_t*>(columns_ + dstWidth), kChannels * dstWidth) {
    for (int x = 0; x < dstWidth; ++x) columns_[x] = columns(x);
  }

  const Position* columns() const { return columns_; }

  // Writes row y of the result and returns the source row at or above it.
  int WriteRow(int y, uint8_t* dst) {
    const Position row = rows_(y);
    const auto resample = [&](int from, uint16_t* line) { ResampleLineQ8(src_.row(from), line); };
    const uint16_t* upper = lines_.Line(row.first, resample);
    const uint16_t* lower = lines_.Line(std::min(row.first + 1, src_.height - 1), resample);
    BlendLinesQ8(upper, lower, dst, kChannels * dstWidth_, row.weight);
    return row.first;
  }

 private:
  // Leaves 256 times the values.
  void ResampleLineQ8(const uint8_t* row, uint16_t* __restrict line) const {
    const int next = src_.width > 1 ? kChannels : 0;
    for (int x = 0; x < dstWidth_; ++x) {
      const Position column = columns_[x];
      const uint8_t* pixel = row + kChannels * column.first;
      for (int k = 0; k < kChannels; ++k) {
        line[kChannels * x + k] = static_cast<uint16_t>(pixel[k] * (256 - column.weight) +
                                                        pixel[k + next] * column.weight);
      }
    }
  }

  static void BlendLinesQ8(const uint16_t* upper, const uint16_t* lower, uint8_t* __restrict dst,
                           int count, uint32_t weight) {
    for (int i = 0; i < count; ++i) {
      dst[i] = static_cast<uint8_t>((upper[i] * (256 - weight) + lower[i] * weight) >> 16);
    }
  }

  Plane src_;
  int dstWidth_;
  Position* columns_;
  Positions rows_;
  LineRing<uint16_t, 2> lines_;
};

template <int kChannels, typename Positions>
int ResizePlane(uint8_t* scratch, int scratchSize, int bytesPerColumn, const Plane& src,
                const Positions& columns, const Positions& rows, uint8_t* dst, int dstWidth,
                int dstHeight, int dstPitch) {
  if (!scratch || !src.data || !dst) return -1;
  if (scratchSize < bytesPerColumn * dstWidth) return -2;
  Resizer<kChannels, Positions> resizer(scratch, src, dstWidth, columns, rows);
  for (int y = 0; y < dstHeight; ++y) resizer.WriteRow(y, dst + int64_t{y} * dstPitch);
  return 0;
}

void PickChromaPairs(const uint8_t* src, uint8_t* dst, int pairs, const Position* columns) {
  for (int i = 0; i < pairs; ++i) {
    const uint8_t* pair = src + (columns[2 * i].first & ~1);
    dst[2 * i] = pair[0];
    dst[2 * i + 1] = pair[1];
  }
}

}  // namespace

int ResizeSemiPlanar(uint8_t* scratch, int scratchSize, const Image* src, Image* dst) {
  if (!scratch || !src || !dst) return -1;
  if (!src->plane[0] || !src->plane[1] || !dst->plane[0] || !dst->plane[1]) return -1;
  if (scratchSize < 18 * dst->width || dst->width % 2 != 0) return -2;
  const Plane luma = {src->plane[0], src->width, src->height, src->pitch[0]};
  Resizer<1, CentredPositions> resizer(scratch, luma, dst->width,
                                       CentredPositions(src->width, dst->width),
                                       CentredPositions(src->height, dst->height));
  for (int y = 0; y < dst->height; ++y) {
    const int srcRow = resizer.WriteRow(y, Row<uint8_t>(*dst, 0, y));
    if (y % 2 != 0 || y / 2 >= dst->height / 2) continue;
    PickChromaPairs(Row<uint8_t>(*src, 1, srcRow / 2), Row<uint8_t>(*dst, 1, y / 2), dst->width / 2,
                    resizer.columns());
  }
  return 0;
}

int ResizeGrayBilinear(uint8_t* scratch, int scratchSize, const uint8_t* src, int srcWidth,
                       int srcHeight, int srcPitch, uint8_t* dst, int dstWidth, int dstHeight,
                       int dstPitch) {
  return ResizePlane<1>(scratch, scratchSize, 10, {src, srcWidth, srcHeight, srcPitch},
                        CentredPositions(srcWidth, dstWidth),
                        CentredPositions(srcHeight, dstHeight), dst, dstWidth, dstHeight, dstPitch);
}

int ResizeBGR24Bilinear(uint8_t* scratch, int scratchSize, const uint8_t* src, int srcWidth,
                        int srcHeight, int srcPitch, uint8_t* dst, int dstWidth, int dstHeight,
                        int dstPitch) {
  return ResizeBGR24BilinearPart(scratch, scratchSize, src, srcWidth, srcHeight, srcPitch, dst,
                                 dstWidth, dstHeight, dstPitch, {0, 0, dstWidth, dstHeight});
}

int ResizeBGR24BilinearPart(uint8_t* scratch, int scratchSize, const uint8_t* src, int srcWidth,
                            int srcHeight, int srcPitch, uint8_t* dst, int dstWidth, int dstHeight,
                            int dstPitch, const Rect& part) {
  return ResizePlane<3>(scratch, scratchSize, 16, {src, srcWidth, srcHeight, srcPitch},
                        CornerPositions(srcWidth, dstWidth, part.left),
                        CornerPositions(srcHeight, dstHeight, part.top), dst, Width(part),
                        Height(part), dstPitch);
}

template <typename Sample>
void Upscale2xLine(const Sample* src, Sample* __restrict dst, int n, int white) {
  const int last = n / 2 - 1;
  const auto midpoint = [&](int before, int i, int next, int after) {
    return static_cast<Sample>(Midpoint(src[before], src[i], src[next], src[after], white));
  };
  dst[0] = src[0];
  dst[1] = midpoint(0, 0, 1, 2);
  for (int i = 1; i < last - 1; ++i) {
    dst[2 * i] = src[i];
    dst[2 * i + 1] = midpoint(i - 1, i, i + 1, i + 2);
  }
  dst[n - 4] = src[last - 1];
  dst[n - 3] = midpoint(last - 2, last - 1, last, last);
  dst[n - 2] = src[last];
  dst[n - 1] = midpoint(last - 1, last, last, last);
}
template void Upscale2xLine(const uint8_t*, uint8_t*, int, int);
template void Upscale2xLine(const uint16_t*, uint16_t*, int, int);
