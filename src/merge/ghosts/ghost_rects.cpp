#include "merge/ghosts/ghost_rects.h"

#include <algorithm>
#include <cstdlib>

#include "image/downscale.h"
#include "image/gray_ops.h"
#include "image/histogram.h"
#include "image/mask_regions.h"

namespace {

constexpr int kMaxRegions = 256;  // as many as the labeller tells apart, and one

// Whether bright areas make up enough of a ghost. An area counts whole once it
// overlaps the ghost's core.
//   box    the ghost's rectangle, which holds `area` ghost pixels
//   core   mask of the ghosts without their rims
bool IsBrightGhost(const Rect& box, uint32_t area, const Image& core, const MaskRegions& bright) {
  uint32_t overlap[kMaxRegions] = {};
  for (int y = box.top; y < box.bottom; ++y) {
    const uint8_t* rowCore = Row<uint8_t>(core, 0, y);
    const uint32_t* labels = bright.Labels(y);
    for (int x = box.left; x < box.right; ++x) overlap[labels[x]] += rowCore[x] == 255;
  }
  uint32_t brightArea = 0;
  for (const LabelRegion& region : bright) {
    const uint32_t shared = overlap[region.index + 1];
    if (shared > 16 || (shared > 0 && area < 64 * shared)) brightArea += region.area;
  }
  return brightArea > area / 32 && brightArea > 128;
}

void ScaleUp(GhostRectList* list, int scale, int width, int height) {
  for (int i = 0; i < list->count; ++i) {
    Rect& rect = list->rects[i];
    rect.left = std::max(rect.left * scale, 0);
    rect.top = std::max(rect.top * scale, 0);
    rect.right = std::min(rect.right * scale, width);
    rect.bottom = std::min(rect.bottom * scale, height);
  }
}

// Whether the bounds of a region overlap a rectangle; sharing only the rectangle's
// first column or row isn't enough.
bool Overlap(const LabelRegion& region, const Rect& rect) {
  const auto overlap = [](int first, int last, int begin, int end) {
    return std::abs(first + last - begin - end) < std::abs(begin - end) + last - first;
  };
  return overlap(region.left, region.right, rect.left, rect.right) &&
         overlap(region.top, region.bottom, rect.top, rect.bottom);
}

}  // namespace

GhostRectCollector::GhostRectCollector(GhostRectList* list, int width, int height)
    : list_(list), whole_{0, 0, width, height} {
  list->count = 0;
}

void GhostRectCollector::Add(const Rect& rect) {
  full_ = full_ || list_->count == kMaxGhostRects;
  if (full_) {
    list_->rects[0] = whole_;
    list_->count = 1;
  } else {
    list_->rects[list_->count++] = rect;
  }
}

void AppendGhostRect(GhostRectList* list, const Rect& rect, int width, int height) {
  if (list->count == kMaxGhostRects) {
    list->rects[0] = {0, 0, width, height};
    list->count = 1;
  } else {
    list->rects[list->count++] = rect;
  }
}

int ScaleDiffImg(const Image* diffMap, const Image* norm, GhostRectList* bright,
                 GhostRectList* others, int64_t* largeFlag) {
  constexpr int kScale = 4;
  const int width = DownscaledSize(diffMap->width, kScale);
  const int height = DownscaledSize(diffMap->height, kScale);
  ImageGuard eroded, core, ghosts, boxes, highlights;
  QHDR_TRY(CreateImage(eroded.out(), diffMap->width, diffMap->height, QVL_PAF_GRAY));
  for (ImageGuard* image : {&core, &ghosts, &boxes, &highlights}) {
    QHDR_TRY(CreateImage(image->out(), width, height, QVL_PAF_GRAY));
  }

  CopyGray(eroded.get(), diffMap);
  Erode(eroded.get(), 8);
  QHDR_TRY(DownscaleImage(eroded.get(), core.get(), kScale, nullptr));
  Threshold(core.get(), core.get(), 128);

  QHDR_TRY(DownscaleImage(diffMap, ghosts.get(), kScale, nullptr));
  Threshold(ghosts.get(), ghosts.get(), 255);
  QHDR_TRY(Close(ghosts.get(), 2));
  QHDR_TRY(RemoveSmallBlobs(ghosts.get(), width * height / 1000));

  QHDR_TRY(DownscaleImage(norm, highlights.get(), kScale, nullptr));
  Threshold(highlights.get(), highlights.get(), 241);
  QHDR_TRY(Open(highlights.get(), 1));
  QHDR_TRY(RemoveSmallBlobsBuf(highlights->plane[0], width, height, highlights->pitch[0], 10));

  // Ghosts whose boxes touch are one.
  CopyGray(boxes.get(), ghosts.get());
  MaskRegions regions, brightRegions;
  QHDR_TRY(regions.Find(boxes.get(), kMaxRegions));
  for (const LabelRegion& region : regions) FillRect(boxes.get(), Bounds(region), 255);
  QHDR_TRY(regions.Find(boxes.get(), kMaxRegions));
  QHDR_TRY(brightRegions.Find(highlights.get(), kMaxRegions));

  GhostRectCollector brightRects(bright, width, height), otherRects(others, width, height);
  for (const LabelRegion& region : regions) {
    const Rect box = Bounds(region);
    const auto area = static_cast<uint32_t>(CountAbove(*ghosts, 0, &box));
    if (IsBrightGhost(box, area, *core, brightRegions)) {
      brightRects.Add(box);
      if (largeFlag) *largeFlag = 1;
    } else {
      otherRects.Add(box);
    }
  }
  ScaleUp(bright, kScale, diffMap->width, diffMap->height);
  ScaleUp(others, kScale, diffMap->width, diffMap->height);
  return QHDR_OK;
}

void SplitRectsByMaskCount(const Image* mask, GhostRectList* rects, GhostRectList* out) {
  out->count = 0;
  int kept = 0;
  for (int i = 0; i < rects->count; ++i) {
    const Rect rect = rects->rects[i];
    if (CountAbove(*mask, 0, &rect) > 128) {
      out->rects[out->count++] = rect;
    } else {
      rects->rects[kept++] = rect;
    }
  }
  rects->count = kept;
}

int GhostRectsFromMask(const Image* mask, GhostRectList* separate, GhostRectList* overlapping,
                       const GhostRectList& reference) {
  MaskRegions regions;
  QHDR_TRY(regions.Find(mask, kMaxRegions));
  const Rect* end = reference.rects + reference.count;
  for (const LabelRegion& region : regions) {
    const bool overlaps =
        std::any_of(reference.rects, end, [&](const Rect& rect) { return Overlap(region, rect); });
    AppendGhostRect(overlaps ? overlapping : separate, Bounds(region), mask->width, mask->height);
  }
  return QHDR_OK;
}

void ScaleGhostRects(GhostRectList* rects, int width, int height, int scale, bool widen) {
  constexpr int kGrid = 32;
  const int margin = widen && scale > 0 ? 16 / scale : 0;
  for (int i = 0; i < rects->count; ++i) {
    Rect& rect = rects->rects[i];
    rect = {rect.left - margin, rect.top - margin, rect.right + margin, rect.bottom + margin};
  }
  ScaleUp(rects, scale, width, height);
  const auto down = [](int v) { return v < 2 * kGrid - 1 ? 0 : (v - kGrid + 1) & -kGrid; };
  const auto up = [](int v) { return (v + kGrid - 1) & -kGrid; };
  for (int i = 0; i < rects->count; ++i) {
    Rect& rect = rects->rects[i];
    rect = {down(rect.left), down(rect.top), std::min(up(rect.right), width),
            std::min(up(rect.bottom), height)};
  }
}
