#include "registration/corners.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <utility>

#include "image/image.h"
#include "platform/memory.h"
#include "registration/descriptor_pairs.h"

namespace {

bool AreNear(const Corner& corner, int x, int y, int distance) {
  return (corner.x - x) * (corner.x - x) + (corner.y - y) * (corner.y - y) < distance * distance;
}

// How well each pixel can be told from its neighbours; 0 where it can't.
class ScoreMap {
 public:
  // Does nothing without memory: test it before use.
  ScoreMap(const PlaneView<int8_t>& gradientX, const PlaneView<int8_t>& gradientY)
      : width_(gradientX.width) {
    const int height = gradientX.height;
    Scratch<int32_t> sums(size_t{3} * (width_ + 2));
    if (!sums || !scores_.Allocate(size_t(width_) * height)) {
      scores_.Release();
      return;
    }
    for (int y = 0; y < height; ++y) {
      SumColumns(gradientX, gradientY, y, sums.get());
      ScoreRow(sums.get(), Scores(y));
    }
  }
  explicit operator bool() const { return static_cast<bool>(scores_); }

  // The highest score in the cell, the first in reading order.
  Corner Highest(const Rect& cell) const {
    Corner best = {0, 0, 0};
    for (int y = cell.top; y < cell.bottom; ++y) {
      const int32_t* scores = Scores(y);
      int32_t highest = 0;
      for (int x = cell.left; x < cell.right; ++x) highest = std::max(highest, scores[x]);
      if (highest > best.score) {
        const int32_t* at = std::find(scores + cell.left, scores + cell.right, highest);
        best = {static_cast<int>(at - scores), y, highest};
      }
    }
    return best;
  }

  void ClearAround(const Corner& centre, int distance, const Rect& cell) {
    for (int y = std::max(cell.top, centre.y - distance);
         y < std::min(cell.bottom, centre.y + distance); ++y) {
      for (int x = std::max(cell.left, centre.x - distance);
           x < std::min(cell.right, centre.x + distance); ++x) {
        if (AreNear(centre, x, y, distance)) Scores(y)[x] = 0;
      }
    }
  }
  void Clear(const Rect& cell) {
    for (int y = cell.top; y < cell.bottom; ++y) {
      std::fill(Scores(y) + cell.left, Scores(y) + cell.right, 0);
    }
  }

 private:
  int32_t* Scores(int y) const { return scores_.get() + int64_t{y} * width_; }

  // Sums up gx gx, gx gy and gy gy over three rows, with the edge columns repeated.
  void SumColumns(const PlaneView<int8_t>& gradientX, const PlaneView<int8_t>& gradientY, int y,
                  int32_t* __restrict sums) const {
    const int stride = width_ + 2;
    std::fill_n(sums, 3 * stride, 0);
    for (int dy = -1; dy <= 1; ++dy) {
      const int line = std::clamp(y + dy, 0, gradientX.height - 1);
      const int8_t* gx = gradientX.row(line);
      const int8_t* gy = gradientY.row(line);
      for (int x = 0; x < width_; ++x) {
        sums[x + 1] += gx[x] * gx[x];
        sums[x + 1 + stride] += gx[x] * gy[x];
        sums[x + 1 + 2 * stride] += gy[x] * gy[x];
      }
    }
    for (int k = 0; k < 3; ++k) {
      int32_t* sum = sums + k * stride;
      sum[0] = sum[1];
      sum[width_ + 1] = sum[width_];
    }
  }

  void ScoreRow(const int32_t* sums, int32_t* __restrict out) const {
    constexpr int kLowest = 153;
    const int32_t* xx = sums;
    const int32_t* xy = xx + width_ + 2;
    const int32_t* yy = xy + width_ + 2;
    for (int x = 0; x < width_; ++x) {
      const int a = xx[x] + xx[x + 1] + xx[x + 2];
      const int b = xy[x] + xy[x + 1] + xy[x + 2];
      const int c = yy[x] + yy[x + 1] + yy[x + 2];
      const int score = TwiceSmallerEigenvalue(a, b, c) >> 1;
      out[x] = ((a >= kLowest) & (c >= kLowest) & (score >= kLowest)) ? score : 0;
    }
  }

  int width_;
  Scratch<int32_t> scores_;
};

// Features found so far, at most one within `distance` of each.
struct CornerList {
  Corner* corners;
  int capacity;
  int distance;
  int count = 0;

  // Takes the candidate, the highest score of the cell, into the list if it can and
  // clears it from the cell.
  void Offer(const Corner& candidate, const Rect& cell, ScoreMap* scores) {
    Corner* const end = corners + count;
    const auto weaker = [](const Corner& a, const Corner& b) { return a.score < b.score; };
    Corner* place = std::find_if(corners, end, [&](const Corner& corner) {
      return AreNear(corner, candidate.x, candidate.y, distance);
    });
    if (place != end) {
      if (weaker(*place, candidate)) *place = candidate;
    } else if (count < capacity) {
      corners[count++] = candidate;
    } else {
      place = std::min_element(corners, end, weaker);
      if (place == end || !weaker(*place, candidate)) return scores->Clear(cell);
      *place = candidate;
    }
    scores->ClearAround(*place, distance, cell);
  }
};

// Splits `length` into `count` cells, the first ones a pixel longer where it doesn't
// come out even, and returns where one starts.
int CellStart(int length, int count, int cell) {
  return cell * (length / count) + std::min(cell, length % count);
}

}  // namespace

int TwiceSmallerEigenvalue(int a, int b, int c) {
  const int p = std::abs(a - c);
  const int q = std::abs(2 * b);
  const int larger = std::max(p, q);
  const int smaller = std::min(p, q);
  const int steep = (217 * larger + 145 * smaller + 255) >> 8;
  const int flat = larger + ((51 * smaller + 255) >> 8);
  const int root = 53 * larger < 128 * smaller ? steep : flat;
  return a + c - std::min(root, a + c);
}

int DetectCorners(const PlaneView<int8_t>& gradientX, const PlaneView<int8_t>& gradientY,
                  int columns, int rows, int perCell, Corner* corners, int capacity) {
  ScoreMap scores(gradientX, gradientY);
  if (!scores) return -1;

  constexpr int kBorder = 10;
  const int width = gradientX.width;
  const int height = gradientX.height;
  const Rect area = {kBorder, kBorder, std::max(width - kBorder, kBorder),
                     std::max(height - kBorder, kBorder)};
  if (width != height && (width > height) != (columns > rows)) std::swap(columns, rows);
  const int distance = std::max(width, height) / std::max(columns, rows) / 4;
  CornerList found = {corners, capacity, distance};
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      const Rect cell = {area.left + CellStart(Width(area), columns, column),
                         area.top + CellStart(Height(area), rows, row),
                         area.left + CellStart(Width(area), columns, column + 1),
                         area.top + CellStart(Height(area), rows, row + 1)};
      for (int i = 0; i < perCell; ++i) {
        const Corner best = scores.Highest(cell);
        if (best.score == 0) break;
        found.Offer(best, cell, &scores);
      }
    }
  }
  return found.count;
}

FeatureDescriptor ComputeBinaryDescriptor(const PlaneView<uint8_t>& plane, int x, int y) {
  constexpr int kReach = 18;
  constexpr int kSide = 2 * kReach + 1;
  constexpr int kBox = 3;  // the compared areas have 7 x 7 pixels

  // total[i][j] adds up all pixels of the surroundings above row i and left of
  // column j.
  uint32_t total[kSide + 1][kSide + 1] = {};
  for (int i = 0; i < kSide; ++i) {
    const uint8_t* row = plane.nearestRow(y - kReach + i);
    uint32_t sum = 0;
    for (int j = 0; j < kSide; ++j) {
      sum += row[std::clamp(x - kReach + j, 0, plane.width - 1)];
      total[i + 1][j + 1] = total[i][j + 1] + sum;
    }
  }
  const auto boxSum = [&](int dx, int dy) {
    const int left = kReach + dx - kBox, right = kReach + dx + kBox + 1;
    const int top = kReach + dy - kBox, bottom = kReach + dy + kBox + 1;
    return total[bottom][right] - total[bottom][left] - total[top][right] + total[top][left];
  };
  FeatureDescriptor descriptor = {};
  for (int i = 0; i < 256; ++i) {
    const DescriptorPair& pair = kDescriptorPairs[i];
    const bool brighter = boxSum(pair.x1, pair.y1) > boxSum(pair.x2, pair.y2);
    descriptor.bits[i / 64] |= uint64_t{brighter} << i % 64;
  }
  return descriptor;
}

int HammingDistance256(const FeatureDescriptor& a, const FeatureDescriptor& b) {
  int distance = 0;
  for (int i = 0; i < 4; ++i) distance += std::popcount(a.bits[i] ^ b.bits[i]);
  return distance;
}
