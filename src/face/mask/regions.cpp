/*
 * Labels connected pixels in two passes and measures the regions. LabelPixels gives provisional
 * labels from the neighbours above and to the left, and notes in a LabelTable which of them belong
 * together; Resolve then numbers the regions, and a second pass writes these numbers over the
 * labels. qelfmsk_GetConnective_label does this for a whole mask and has to run MeasureComponents
 * before FindCentres, which divides by the areas. ConnectLable does it for rcMask and gathers
 * boxes and areas itself.
 */
#include "face/mask/regions.h"

#include <algorithm>

#include "platform/memory.h"

namespace {

constexpr int kTableFull = -1;

// Labels that turned out to belong together: each leads to a smaller one, until the
// smallest leads to itself.
class LabelTable {
 public:
  LabelTable(int capacity) : parent_(capacity), capacity_(capacity) {}

  explicit operator bool() const { return static_cast<bool>(parent_); }

  // A new label, or 0 when they are used up.
  int32_t Add() {
    // Label 0 is the background and the last entry stays unused: a capacity of 1024 gives the
    // labels 1 to 1022.
    if (next_ + 1 >= capacity_) return 0;
    parent_[next_] = next_;
    return next_++;
  }

  int32_t Join(int32_t a, int32_t b) {
    a = Root(a);
    b = Root(b);
    // The smaller root wins, so an entry never leads to a larger label. Resolve relies on that.
    return parent_[std::max(a, b)] = std::min(a, b);
  }

  // Replaces the entries by numbers of regions, from 1 on, and returns how many there are.
  int Resolve() {
    // One pass is enough, as a smaller label already holds its region number when a larger one
    // looks it up: entries 1, 1, 3, 3 become 1, 1, 2, 2. After this the entries are no longer
    // labels, so Add and Join must not follow.
    int32_t count = 0;
    for (int32_t k = 1; k < next_; ++k) {
      parent_[k] = parent_[k] < k ? parent_[parent_[k]] : ++count;
    }
    return count;
  }

  int32_t Region(int32_t label) const { return label == 0 ? 0 : parent_[label]; }

 private:
  // Shortens the path on the way: with 5 leading to 3 and 3 to 1, Root(5) makes 5 lead to 1.
  int32_t Root(int32_t label) {
    while (parent_[label] < label) label = parent_[label] = parent_[parent_[label]];
    return label;
  }

  Scratch<int32_t> parent_;
  int32_t capacity_;
  int32_t next_ = 1;
};

// Labels the pixels that differ from the background, the first row and column excepted.
// Returns how many regions there are, kTableFull or -201.
int LabelPixels(const uint8_t* pixels, int64_t pixelLine, int width, int height, uint8_t background,
                int capacity, int32_t* labels, int64_t labelLine) {
  LabelTable table(capacity);
  if (!table) return kMaskErrMemory;
  // Row 1 looks here for its neighbours above, so this has to be 0 by then.
  std::fill_n(labels, width, 0);
  for (int y = 1; y < height; ++y) {
    const uint8_t* pixel = pixels + y * pixelLine;
    int32_t* row = labels + y * labelLine;
    const int32_t* above = row - labelLine;
    row[0] = 0;
    for (int x = 1; x < width; ++x) {
      if (pixel[x] == background) {
        row[x] = 0;
        continue;
      }
      // All other neighbours touch the one above, and have its label's region already.
      const int32_t left = above[x - 1] ? above[x - 1] : row[x - 1];
      // When the pixel above is background, the two sides may still be separate regions, and this
      // pixel joins them. If just one side has a label, the sum is that label, as the other is 0.
      const int32_t right = x + 1 < width ? above[x + 1] : 0;
      row[x] = above[x]        ? above[x]
               : left && right ? table.Join(left, right)
               : left || right ? left + right
                               : table.Add();
      // Only Add gives 0, when its labels are used up. The labels written so far stay provisional.
      if (row[x] == 0) return kTableFull;
    }
  }
  const int count = table.Resolve();
  for (int y = 1; y < height; ++y) {
    int32_t* row = labels + y * labelLine;
    for (int x = 1; x < width; ++x) row[x] = table.Region(row[x]);
  }
  return count;
}

// Measures the regions, and clears the last row and column of the labels.
void MeasureComponents(const FMSK_LABIMG& labels, int width, int height, FMSK_COMPONENT* out,
                       int count) {
  for (int k = 0; k < count; ++k) out[k] = {k + 1, {width, height, 0, 0}, 0, 0, 0};
  for (int y = 1; y < height; ++y) {
    int32_t* row = labels.pi32Label + int64_t{y} * labels.imgLine;
    for (int x = 1; x < width; ++x) {
      if (row[x] == 0) continue;
      FMSK_COMPONENT& region = out[row[x] - 1];
      const Rect pixel = {x, y, x, y};
      region.rcBox = RectUnion(&region.rcBox, &pixel);
      // These pixels widen the box, but lose their label and don't count: in a mask 6 wide, a
      // region at x = 4 and 5 of one inner row gets a right side of 5 and an area of 1.
      if (x == width - 1 || y == height - 1) {
        row[x] = 0;
      } else {
        ++region.i32Area;
      }
    }
  }
}

struct Centre {
  float x, y;
};

// The shares are added up in single precision, one after the other: their rounding is
// part of the result.
void FindCentres(const FMSK_LABIMG& labels, int width, int height, Centre* sums,
                 FMSK_COMPONENT* out, int count) {
  std::fill_n(sums, count, Centre{});
  for (int y = 1; y < height - 1; ++y) {
    const int32_t* row = labels.pi32Label + int64_t{y} * labels.imgLine;
    for (int x = 1; x < width - 1; ++x) {
      if (row[x] == 0) continue;
      // At least 1, since this loop visits just the labelled pixels that MeasureComponents
      // counted.
      const double area = out[row[x] - 1].i32Area;
      sums[row[x] - 1].x += static_cast<float>(x / area);
      sums[row[x] - 1].y += static_cast<float>(y / area);
    }
  }
  for (int k = 0; k < count; ++k) {
    // Rounds toward zero: columns 3 and 4 give 1.5 + 2 = 3.5, so 3. A region with an area of 0
    // keeps the centre (0, 0).
    out[k].i32CenterX = static_cast<int32_t>(sums[k].x);
    out[k].i32CenterY = static_cast<int32_t>(sums[k].y);
  }
}

}  // namespace

int qelfmsk_Create_Labimg(FMSK_LABIMG* img, int32_t width, int32_t height) {
  if (!img || img->pi32Label || width < 1 || height < 1) return kMaskErrArgument;
  const int64_t line = qelfmsk_JMemLength(width);
  // Keeps the line * height * 4 bytes within INT32_MAX; dividing avoids an overflow in the test
  // itself.
  if (line > INT32_MAX / 4 / height) return kMaskErrMemory;
  auto* labels = static_cast<int32_t*>(MMemAlloc(nullptr, line * height * 4));
  if (!labels) return kMaskErrMemory;
  *img = {width, height, static_cast<int32_t>(line), labels};
  return 0;
}

void qelfmsk_Release_Labimg(FMSK_LABIMG* img) {
  if (!img) return;
  MMemFree(nullptr, img->pi32Label);
  *img = {0, 0, img->imgLine, nullptr};
}

int qelfmsk_GetConnective_label(const FMSK_MASK* mask, FMSK_LABIMG* labels, FMSK_COMPONENT** out,
                                int32_t* count) {
  if (!mask || !labels || !out || !count || *out) return kMaskErrArgument;
  if (mask->lWidth < 1 || mask->lHeight < 1 || mask->lWidth > labels->width ||
      mask->lHeight > labels->height) {
    return kMaskErrArgument;
  }
  constexpr int kSmallMask = 32799;
  const int width = static_cast<int>(mask->lWidth), height = static_cast<int>(mask->lHeight);
  const int64_t pixels = mask->lWidth * mask->lHeight;
  // pixels / 32 reaches 1025 at 32800, just above the limit, so a larger mask never gets a smaller
  // table.
  const int capacity = pixels > kSmallMask ? static_cast<int>(pixels / 32) : 1024;
  // Clears all of the labels, as they may be larger than the mask and LabelPixels writes only the
  // mask's part.
  for (int y = 0; y < labels->height; ++y) {
    std::fill_n(labels->pi32Label + int64_t{y} * labels->imgLine, labels->width, 0);
  }
  const int found = LabelPixels(mask->pData, mask->lMaskLine, width, height, 0, capacity,
                                labels->pi32Label, labels->imgLine);
  // Leaves *count as the caller set it, so it needs a value before the call.
  if (found == kTableFull) return 0;
  if (found < 0) return found;
  if (found > 0) {
    const Scratch<Centre> centres(found);
    auto* regions =
        static_cast<FMSK_COMPONENT*>(MMemAlloc(nullptr, int64_t{found} * sizeof(FMSK_COMPONENT)));
    if (!centres || !regions) {
      MMemFree(nullptr, regions);
      return kMaskErrMemory;
    }
    MeasureComponents(*labels, width, height, regions, found);
    FindCentres(*labels, width, height, centres.get(), regions, found);
    *out = regions;
  }
  *count = found;
  return 0;
}

int64_t ConnectLable(const FMSK_MASK* mask, uint8_t background, int32_t* labels,
                     FMSK_REGION** out) {
  if (!mask || !labels || !out || !mask->pData) return kMaskErrArgument;
  const Rect& rect = mask->rcMask;
  const Rect inside = Content(*mask);
  // Content clips rcMask to the mask, so an equal size means that rcMask lies inside it.
  if (IsEmpty(rect) || Width(inside) != Width(rect) || Height(inside) != Height(rect)) {
    return kMaskErrArgument;
  }
  const int width = Width(rect), height = Height(rect);
  const int capacity = static_cast<int>(std::max<int64_t>(int64_t{width} * height / 32, 1000));
  const int count =
      LabelPixels(mask->pData + rect.top * mask->lMaskLine + rect.left, mask->lMaskLine, width,
                  height, background, capacity, labels, width);
  if (count <= 0) return count;

  auto* regions =
      static_cast<FMSK_REGION*>(MMemAlloc(nullptr, int64_t{count} * sizeof(FMSK_REGION)));
  if (!regions) return kMaskErrMemory;
  std::fill_n(regions, count, FMSK_REGION{rect.right, rect.bottom, 0, 0, 0});
  // The boxes are in coordinates of the mask, while labels runs through rcMask without padding.
  // Unlike in MeasureComponents, pixels of the last row and column count towards the area.
  for (int y = rect.top; y < rect.bottom; ++y) {
    for (int x = rect.left; x < rect.right; ++x) {
      const int32_t label = *labels++;
      if (label == 0) continue;
      FMSK_REGION& region = regions[label - 1];
      region = {std::min(region.left, x), std::min(region.top, y), std::max(region.right, x),
                std::max(region.bottom, y), region.area + 1};
    }
  }
  *out = regions;
  return count;
}
