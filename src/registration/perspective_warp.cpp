#include "registration/perspective_warp.h"

#include <algorithm>

#include "image/format.h"
#include "image/plane_ops.h"

namespace {

// Blocks have 1 << BlockShift pixels a side: 10 to 22 of them along the longer side
// of all but the smallest and largest images.
int BlockShift(int longerSide) {
  constexpr int kLargest = 10;
  if (longerSide < 20) return kLargest;
  int shift = 1;
  while (shift < kLargest && longerSide >= 22 << shift) ++shift;
  return shift;
}

// Where in the source a block's corners lie, in sixteenths of a pixel.
struct Corner {
  int64_t x, y;
};
struct BlockCorners {
  Corner topLeft, topRight, bottomLeft, bottomRight;
};

Corner MapCorner(const GlobalTransform& transform, int x, int y) {
  const double depth = transform.Depth(x, y);
  if (!(depth > 0)) return {16 * x, 16 * y};
  const GlobalTransform::Point point = transform.Map(x, y, depth);
  // Far beyond any image, yet small enough for the arithmetic below.
  static constexpr double kFarthest = 1 << 30;
  const auto sixteenths = [](double v) {
    return static_cast<int64_t>(std::clamp(16 * v, -kFarthest, kFarthest));
  };
  return {sixteenths(point.x), sixteenths(point.y)};
}

struct Span {
  int64_t begin, end;
};

// The steps along a block's edge, of `length` at most, at which the source position
// is at least 0 and below `limit`. It moves from `from` to `to`, which is greater,
// in blockSize steps.
Span StepsInside(int64_t from, int64_t to, int64_t limit, int blockSize, int length) {
  const int64_t slope = to - from;
  Span inside = {0, length};
  if (from < 0) inside.begin = (slope - from * blockSize - 1) / slope;
  if (from >= limit) {
    inside.end = 0;
  } else if (to >= limit) {
    inside.end = std::min<int64_t>(length, ((limit - from) * blockSize - 1) / slope + 1);
  }
  return inside;
}

Span Intersect(Span a, Span b) { return {std::max(a.begin, b.begin), std::min(a.end, b.end)}; }

// Returns the part of the block (a rectangle of dst) that has a source everywhere,
// and takes from `valid` what lies on the other side of what is missing.
Rect BlockWarpExtent(const BlockCorners& at, const Image& image, const Rect& block, int blockSize,
                     Rect* valid) {
  constexpr Rect kNothing = {};
  const auto& [a, b, c, d] = at;
  const bool folded = b.x <= a.x || d.y <= b.y || c.y <= a.y || d.x <= c.x;
  if (folded) return kNothing;

  // The last row and column only serve as neighbours.
  const int64_t limitX = 16 * (image.width - 1);
  const int64_t limitY = 16 * (image.height - 1);
  const int width = Width(block);
  const int height = Height(block);
  const Span rows = Intersect(StepsInside(a.y, c.y, limitY, blockSize, height),
                              StepsInside(b.y, d.y, limitY, blockSize, height));
  Span columns = Intersect(StepsInside(a.x, b.x, limitX, blockSize, width),
                           StepsInside(c.x, d.x, limitX, blockSize, width));
  // The last pixel of a group of four is read one column beyond its neighbour.
  if ((b.x >= limitX || d.x >= limitX) && columns.end % 4 == 0) --columns.end;

  const bool above = rows.begin >= height;
  const bool below = rows.end <= 0;
  const bool left = columns.begin >= width;
  const bool right = columns.end <= 0;
  if (above) valid->top = std::max(valid->top, block.bottom);
  if (below) valid->bottom = std::min(valid->bottom, block.top);
  if (left) valid->left = std::max(valid->left, block.right);
  if (right) valid->right = std::min(valid->right, block.left);
  if (above || below || left || right || rows.begin >= rows.end || columns.begin >= columns.end) {
    return kNothing;
  }

  const Rect usable = {
      block.left + static_cast<int>(columns.begin), block.top + static_cast<int>(rows.begin),
      block.left + static_cast<int>(columns.end), block.top + static_cast<int>(rows.end)};
  if (usable.left > block.left) valid->left = std::max(valid->left, usable.left);
  if (usable.top > block.top) valid->top = std::max(valid->top, usable.top);
  if (usable.right < block.right) valid->right = std::min(valid->right, usable.right);
  if (usable.bottom < block.bottom) valid->bottom = std::min(valid->bottom, usable.bottom);
  return usable;
}

// The displacement along one row of a block, in sixteenths of a pixel shifted left
// by `shift`.
struct RowDisplacement {
  int64_t x, y;  // at column `origin`
  int64_t stepX, stepY;
  int origin;
  int shift;
};

// The source position of a destination pixel.
struct SourcePoint {
  int x, y;
  int fractionX, fractionY;  // in sixteenths
};

SourcePoint Locate(const RowDisplacement& row, int x, int y) {
  const int64_t dx = (row.x + (x - row.origin) * row.stepX) >> row.shift;
  const int64_t dy = (row.y + (x - row.origin) * row.stepY) >> row.shift;
  return {x + static_cast<int>(dx >> 4), y + static_cast<int>(dy >> 4), static_cast<int>(dx & 15),
          static_cast<int>(dy & 15)};
}

// Calls pixel(x, point) or pair(x, point) until all of a row segment is done. From
// its first to its last multiple of 4, pixels go in pairs that share a displacement.
template <typename Pixel, typename Pair>
void ForSegment(const RowDisplacement& row, int y, int begin, int end, Pixel pixel, Pair pair) {
  const int firstPair = std::min((begin + 3) & ~3, end);
  const int lastPair = std::max(end & ~3, firstPair);
  for (int x = begin; x < firstPair; ++x) pixel(x, Locate(row, x, y));
  for (int x = firstPair; x < lastPair; x += 2) pair(x, Locate(row, x, y));
  for (int x = lastPair; x < end; ++x) pixel(x, Locate(row, x, y));
}

uint8_t Sample(const uint8_t* source, int pitch, int fractionX, int fractionY) {
  const int left = 16 * source[0] + (source[pitch] - source[0]) * fractionY;
  const int right = 16 * source[1] + (source[pitch + 1] - source[1]) * fractionY;
  return static_cast<uint8_t>((16 * left + (right - left) * fractionX) >> 8);
}

void WarpBlockRow(const Image& src, const Image& dst, int plane, const RowDisplacement& row, int y,
                  int begin, int end) {
  uint8_t* out = Row<uint8_t>(dst, plane, y);
  const int pitch = src.pitch[plane];
  const auto pixel = [&](int x, const SourcePoint& at) {
    out[x] = Sample(Row<uint8_t>(src, plane, at.y) + at.x, pitch, at.fractionX, at.fractionY);
  };
  ForSegment(row, y, begin, end, pixel, [&](int x, SourcePoint at) {
    pixel(x, at);
    // Where the image shrinks, the shared displacement can point past the end.
    at.x = std::min(at.x + 1, src.width - 2);
    pixel(x + 1, at);
  });
}

// Takes each chroma pair from the nearest one. y is odd.
void WarpChromaRow(const Image& src, const Image& dst, const RowDisplacement& row, int y, int begin,
                   int end) {
  uint8_t* out = Row<uint8_t>(dst, 1, y / 2);
  const int lastPair = (src.width & ~1) - 2;
  const auto pair = [&](int x, const SourcePoint& at) {
    const int column = std::min((at.x + 1) & ~1, lastPair);
    const uint8_t* source = Row<uint8_t>(src, 1, at.y / 2) + column;
    out[x & ~1] = source[0];
    if ((x | 1) < dst.width) out[x | 1] = source[1];
  };
  ForSegment(row, y, begin, end, pair, pair);
}

// Warps the part `area` of a block whose top left corner is (left, top).
void WarpBlock(const Image& src, const Image& dst, const BlockCorners& at, int left, int top,
               int blockShift, const Rect& area) {
  const int64_t size = int64_t{1} << blockShift;
  const auto displacement = [&](const Corner& corner, int64_t x, int64_t y) {
    return Corner{corner.x - 16 * x, corner.y - 16 * y};
  };
  const Corner a = displacement(at.topLeft, left, top);
  const Corner b = displacement(at.topRight, left + size, top);
  const Corner c = displacement(at.bottomLeft, left, top + size);
  const Corner d = displacement(at.bottomRight, left + size, top + size);

  const bool semiPlanar = IsByteFrame(src.format);
  const int fullPlanes = src.format == QVL_PAF_YUV444P ? 3 : 1;
  for (int y = area.top; y < area.bottom; ++y) {
    const int64_t j = y - top;
    const Corner start = {a.x * size + (c.x - a.x) * j, a.y * size + (c.y - a.y) * j};
    const Corner end = {b.x * size + (d.x - b.x) * j, b.y * size + (d.y - b.y) * j};
    const RowDisplacement row = {start.x * size,  start.y * size, end.x - start.x,
                                 end.y - start.y, left,           2 * blockShift};
    for (int plane = 0; plane < fullPlanes; ++plane) {
      WarpBlockRow(src, dst, plane, row, y, area.left, area.right);
    }
    if (semiPlanar && y % 2 == 1) WarpChromaRow(src, dst, row, y, area.left, area.right);
  }
}

Rect Intersect(const Rect& a, const Rect& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
          std::min(a.bottom, b.bottom)};
}

bool CanWarp(uint32_t format) {
  return format == QVL_PAF_GRAY || format == QVL_PAF_YUV444P || IsByteFrame(format);
}

}  // namespace

void WarpPerspectiveBlocks(const Image* src, Image* dst, const GlobalTransform& transform,
                           const Rect* region, Rect* valid) {
  const Rect whole = {0, 0, dst->width, dst->height};
  const Rect wanted = region ? *region : whole;
  const int shift = BlockShift(std::max(src->width, src->height));
  const int size = 1 << shift;
  Rect covered = whole;
  for (int top = wanted.top & -size; top < wanted.bottom; top += size) {
    for (int left = wanted.left & -size; left < wanted.right; left += size) {
      const BlockCorners corners = {
          MapCorner(transform, left, top), MapCorner(transform, left + size, top),
          MapCorner(transform, left, top + size), MapCorner(transform, left + size, top + size)};
      const Rect block = Intersect({left, top, left + size, top + size}, whole);
      const Rect usable = BlockWarpExtent(corners, *dst, block, size, &covered);
      if (CanWarp(src->format)) {
        WarpBlock(*src, *dst, corners, left, top, shift, Intersect(usable, wanted));
      }
    }
  }
  if (valid) *valid = covered;
}
