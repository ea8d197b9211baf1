#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "face/mask/tools/mask_tools.h"
#include "platform/memory.h"

namespace {

struct Point {
  int64_t x, y;
};

uint8_t Painted(MaskColour paint, uint8_t pixel, uint64_t colour) {
  return static_cast<uint8_t>(paint ? paint(pixel, colour) : colour);
}

void Include(Rect* rect, int64_t left, int64_t right, int64_t y) {
  const Rect added = {static_cast<int32_t>(left), static_cast<int32_t>(y),
                      static_cast<int32_t>(right + 1), static_cast<int32_t>(y + 1)};
  *rect = RectUnion(rect, &added);
}

// The rectangle of one pixel.
Rect Around(int64_t x, int64_t y) {
  return {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(x + 1),
          static_cast<int32_t>(y + 1)};
}

int64_t SquaredDistance(const Point& a, const Point& b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

int64_t WholeRoot(int64_t square) {
  return static_cast<int64_t>(std::sqrt(static_cast<double>(square)));
}

// Sets the pixels of the square around `centre` that lie in the mask and in the shape.
template <typename Shape>
void FillShape(FMSK_MASK* mask, const Point& centre, int64_t r, uint8_t value, Shape contains) {
  const int64_t bottom = std::min(centre.y + r + 1, mask->lHeight);
  const int64_t right = std::min(centre.x + r + 1, mask->lWidth);
  for (int64_t y = std::max<int64_t>(centre.y - r, 0); y < bottom; ++y) {
    uint8_t* row = RowOf(*mask, y);
    for (int64_t x = std::max<int64_t>(centre.x - r, 0); x < right; ++x) {
      if (contains(Point{x, y})) row[x] = value;
    }
  }
}

void FillCircle(FMSK_MASK* mask, const Point& centre, int64_t r, uint8_t value) {
  FillShape(mask, centre, r, value,
            [&](const Point& p) { return SquaredDistance(p, centre) <= r * r; });
}

// An outermost row or column of a region, and the pixels in it that lie farthest apart.
struct Side {
  int64_t at = 0;
  int64_t first = 0;
  int64_t last = -1;

  void Include(int64_t place, int64_t along, int outward) {
    if (last < first || (place - at) * outward > 0) {
      *this = {place, along, along};
    } else if (place == at) {
      first = std::min(first, along);
      last = std::max(last, along);
    }
  }
};

}  // namespace

void DrawLine(uint8_t* data, int64_t line, int64_t x0, int64_t y0, int64_t x1, int64_t y1,
              MaskColour paint, uint64_t colour) {
  if (x0 == x1 && y0 == y1) return;
  const bool steep = std::abs(y1 - y0) >= std::abs(x1 - x0);
  // Along the longer side there is one pixel a step.
  Point from = {steep ? y0 : x0, steep ? x0 : y0}, to = {steep ? y1 : x1, steep ? x1 : y1};
  if (from.x > to.x) std::swap(from, to);
  for (int64_t i = from.x; i <= to.x; ++i) {
    const int64_t j = (to.y * from.x - from.y * to.x + i * (from.y - to.y)) / (from.x - to.x);
    uint8_t& pixel = data[(steep ? i : j) * line + (steep ? j : i)];
    pixel = Painted(paint, pixel, colour);
  }
}

int64_t qelfmsk_MaskFillBySeed(FMSK_MASK* mask, int64_t x, int64_t y, MaskMatch match,
                               uint64_t value, MaskColour paint, uint64_t colour) {
  const Rect area = Content(*mask);
  if (!Holds(area, x, y)) return 0;
  const int64_t pixels = int64_t{Width(area)} * Height(area);
  const Scratch<Point> waiting(pixels);
  if (!waiting) return 0;

  Rect bounds = Around(x, y);
  int64_t top = 0, count = 0;
  // A pixel is painted before it waits for its neighbours' turn, so none waits twice.
  const auto visit = [&](int64_t px, int64_t py) {
    if (!Holds(area, px, py) || count == pixels) return;
    uint8_t& pixel = RowOf(*mask, py)[px];
    const uint8_t painted = Painted(paint, pixel, colour);
    if (!Matches(match, pixel, value) || painted == pixel) return;
    pixel = painted;
    Include(&bounds, px, px, py);
    waiting[top++] = {px, py};
    ++count;
  };
  visit(x, y);
  while (top > 0) {
    const Point p = waiting[--top];
    visit(p.x - 1, p.y);
    visit(p.x + 1, p.y);
    visit(p.x, p.y - 1);
    visit(p.x, p.y + 1);
  }
  mask->rcMask = bounds;
  return count;
}

int64_t qelfmsk_MaskFloodFill(FMSK_MASK* mask, int64_t x, int64_t y, uint8_t value,
                              uint8_t newValue, int64_t* stack, int64_t stackWords) {
  const Rect area = Content(*mask);
  if (value == newValue || !Holds(area, x, y) || RowOf(*mask, y)[x] != value) return 0;
  Rect bounds = Around(x, y);
  int64_t top = 0, count = 0;
  // Columns left to right of row y wait for being searched; dy leads away from the run that
  // they touch.
  const auto push = [&](int64_t left, int64_t right, int64_t row, int64_t dy) {
    if (left > right || row < area.top || row >= area.bottom || top + 3 > stackWords) return;
    stack[top++] = left;
    stack[top++] = right;
    stack[top++] = dy > 0 ? row : ~row;
  };
  const auto search = [&](int64_t left, int64_t right, int64_t row, int64_t dy) {
    uint8_t* pixels = RowOf(*mask, row);
    for (int64_t column = left; column <= right; ++column) {
      if (pixels[column] != value) continue;
      int64_t start = column, end = column;
      while (start > area.left && pixels[start - 1] == value) --start;
      while (end + 1 < area.right && pixels[end + 1] == value) ++end;
      std::fill(pixels + start, pixels + end + 1, newValue);
      Include(&bounds, start, end, row);
      count += end - start + 1;
      push(start, end, row + dy, dy);
      push(start, std::min(end, left - 1), row - dy, -dy);
      push(std::max(start, right + 1), end, row - dy, -dy);
      column = end;
    }
  };
  search(x, x, y, 1);
  push(x, x, y - 1, -1);
  while (top > 0) {
    const int64_t row = stack[--top], right = stack[--top], left = stack[--top];
    search(left, right, row < 0 ? ~row : row, row < 0 ? -1 : 1);
  }
  mask->rcMask = bounds;
  return count;
}

int64_t qelfmsk_MaskReplace(FMSK_MASK* mask, MaskMatch match, uint64_t value, MaskColour paint,
                            uint64_t colour) {
  const Rect area = Content(*mask);
  int64_t count = 0;
  for (int y = area.top; y < area.bottom; ++y) {
    uint8_t* row = RowOf(*mask, y);
    for (int x = area.left; x < area.right; ++x) {
      if (!Matches(match, row[x], value)) continue;
      row[x] = Painted(paint, row[x], colour);
      ++count;
    }
  }
  return count;
}

void qelfmsk_MaskReplaceValue(FMSK_MASK* mask, uint8_t from, uint8_t to) {
  qelfmsk_MaskReplace(mask, nullptr, from, nullptr, to);
}

void qelfmsk_MaskDrawHull(FMSK_MASK* mask, MaskMatch match, uint64_t value, MaskColour paint,
                          uint64_t colour) {
  const Rect area = Content(*mask);
  Side left, right, top, bottom;
  for (int y = area.top; y < area.bottom; ++y) {
    const uint8_t* row = RowOf(*mask, y);
    for (int x = area.left; x < area.right; ++x) {
      if (!Matches(match, row[x], value)) continue;
      left.Include(x, y, -1);
      right.Include(x, y, 1);
      top.Include(y, x, -1);
      bottom.Include(y, x, 1);
    }
  }
  const auto draw = [&](int64_t x, int64_t y) {
    uint8_t& pixel = RowOf(*mask, y)[x];
    pixel = Painted(paint, pixel, colour);
  };
  for (const Side& side : {top, bottom}) {
    for (int64_t x = side.first; x <= side.last; ++x) draw(x, side.at);
  }
  for (const Side& side : {left, right}) {
    for (int64_t y = side.first; y <= side.last; ++y) draw(side.at, y);
  }

  // From an end of the top or bottom row to the nearer end of a side, over those rows'
  // outermost pixels that don't lie farther in than the last one.
  const auto connect = [&](Point vertex, int64_t endRow, const Side& side, int inward) {
    const int down = endRow > vertex.y ? 1 : -1;
    for (int64_t y = vertex.y; y != endRow;) {
      y += down;
      const uint8_t* row = RowOf(*mask, y);
      int64_t x = side.at;
      while (x >= area.left && x < area.right && !Matches(match, row[x], value)) x += inward;
      if (x < area.left || x >= area.right || (x - vertex.x) * inward > 0) continue;
      DrawLine(mask->pData, mask->lMaskLine, vertex.x, vertex.y, x, y, paint, colour);
      vertex = {x, y};
    }
  };
  if (top.last < top.first) return;
  connect({top.first, top.at}, left.first, left, 1);
  connect({bottom.first, bottom.at}, left.last, left, 1);
  connect({top.last, top.at}, right.first, right, -1);
  connect({bottom.last, bottom.at}, right.last, right, -1);
}

int qelfmsk_MaskFillCircle(FMSK_MASK* mask, const int32_t centre[2], int64_t r, uint8_t value) {
  if (!mask || !centre) return kMaskErrArgument;
  FillCircle(mask, {centre[0], centre[1]}, r, value);
  return 0;
}

int qelfmsk_MaskFillEllipse(FMSK_MASK* mask, const int32_t points[6], uint8_t value) {
  if (!mask || !points) return kMaskErrArgument;
  const Point first = {points[0], points[1]}, second = {points[2], points[3]};
  const Point centre = {(first.x + points[4]) / 2, (first.y + points[5]) / 2};
  const int64_t a = WholeRoot(SquaredDistance(first, centre));
  const int64_t b = WholeRoot(SquaredDistance(second, centre));
  if (a == 0 || b == 0) return 0;
  if (a == b) {
    FillCircle(mask, centre, a, value);
    return 0;
  }
  const int64_t longer = std::max(a, b), shorter = std::min(a, b);
  const Point& end = a > b ? first : second;
  const int64_t toFocus = WholeRoot(longer * longer - shorter * shorter);
  const Point d = {(end.x - centre.x) * toFocus / longer, (end.y - centre.y) * toFocus / longer};
  const Point focus = {centre.x + d.x, centre.y + d.y}, other = {centre.x - d.x, centre.y - d.y};
  FillShape(mask, centre, longer, value, [&](const Point& p) {
    const int64_t square = SquaredDistance(p, centre);
    if (square <= shorter * shorter) return true;
    return square <= longer * longer &&
           WholeRoot(SquaredDistance(p, focus)) + WholeRoot(SquaredDistance(p, other)) <=
               2 * longer;
  });
  return 0;
}

int qelfmsk_MaskFillPoly(FMSK_MASK* mask, const int32_t* points, int32_t count, uint8_t value) {
  if (!mask || !points || count < 3 || mask->lMaskLine < 0) return kMaskErrArgument;
  const Scratch<Point> corners(count);
  const Scratch<int64_t> crossings(count);
  if (!corners || !crossings) return kMaskErrMemory;
  Rect area = {INT32_MAX, INT32_MAX, 0, 0};
  for (int i = 0; i < count; ++i) {
    corners[i] = {std::clamp<int64_t>(points[2 * i], 0, mask->lWidth - 1),
                  std::clamp<int64_t>(points[2 * i + 1], 0, mask->lHeight - 1)};
    Include(&area, corners[i].x, corners[i].x, corners[i].y);
  }
  area = {area.left - 1, area.top - 1, area.right + 1, area.bottom + 1};
  ClipRect(&area, 0, 0, mask->lWidth, mask->lHeight);

  for (int y = area.top; y < area.bottom; ++y) {
    int found = 0;
    for (int i = 0; i < count; ++i) {
      const Point &a = corners[i], &b = corners[i == 0 ? count - 1 : i - 1];
      if ((a.y < y) == (b.y < y)) continue;
      crossings[found++] = a.x + (y - a.y) * (b.x - a.x) / (b.y - a.y);
    }
    std::sort(crossings.get(), crossings.get() + found);
    for (int i = 0; i + 1 < found; i += 2) {
      const int64_t left = std::max<int64_t>(crossings[i], area.left);
      const int64_t right = std::min<int64_t>(crossings[i + 1], area.right);
      if (left < right) std::fill(RowOf(*mask, y) + left, RowOf(*mask, y) + right, value);
    }
  }
  mask->rcMask = area;
  return 0;
}
