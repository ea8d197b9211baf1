// Ghosts in front of clipped highlights, found between two exposures.
#include <algorithm>
#include <cstdlib>

#include "image/crop.h"
#include "image/downscale.h"
#include "image/histogram.h"
#include "image/mask_regions.h"
#include "merge/ghost_rects.h"
#include "merge/gray_ops.h"
#include "registration/perspective_warp.h"
#include "registration/transform.h"

namespace {

constexpr int kMaxRegions = 256;

// Clipped areas and their surroundings. Small ones don't count.
int MarkHighlights(const Image* ref, const Image* matched, Image* mask) {
  MapPixels(
      mask, [](int a, int b) { return std::max(a, b) >= 248 ? 255 : 0; }, ref, matched);
  ImageGuard solid;
  QHDR_TRY(CreateImage(solid.out(), mask->width, mask->height, QVL_PAF_GRAY));
  CopyGray(solid.get(), mask);
  Erode(solid.get(), 4);
  Dilate(solid.get(), 8);
  Intersect(mask, solid.get());
  Dilate(mask, 16);
  return QHDR_OK;
}

// Adds to `mask` every region of `other` that shares a pixel with a large one of it.
int AddTouchingRegions(Image* mask, const Image* other, uint32_t largeArea) {
  MaskRegions regions, others;
  QHDR_TRY(regions.Find(mask, kMaxRegions));
  QHDR_TRY(others.Find(other, kMaxRegions));
  bool touches[kMaxRegions] = {};
  for (int y = 0; y < mask->height; ++y) {
    const uint32_t* labels = regions.Labels(y);
    const uint32_t* otherLabels = others.Labels(y);
    for (int x = 0; x < mask->width; ++x) {
      if (labels[x] && regions[labels[x] - 1].area > largeArea) touches[otherLabels[x]] = true;
    }
  }
  touches[0] = false;
  for (int y = 0; y < mask->height; ++y) {
    const uint32_t* otherLabels = others.Labels(y);
    uint8_t* row = Row<uint8_t>(*mask, 0, y);
    for (int x = 0; x < mask->width; ++x) {
      if (touches[otherLabels[x]]) row[x] = 255;
    }
  }
  return QHDR_OK;
}

// Replaces the regions by the boxes of the large ones and of the medium ones close
// to them.
int BoxRegions(Image* mask) {
  const int width = mask->width, height = mask->height;
  const auto largeArea = static_cast<uint32_t>(width * height / 200);
  const auto mediumArea = static_cast<uint32_t>(width * height / 300);
  MaskRegions regions;
  QHDR_TRY(regions.Find(mask, kMaxRegions));
  FillGray(mask, 0);
  for (const LabelRegion& large : regions) {
    if (large.area <= largeArea) continue;
    const Rect box = Bounds(large);
    FillRect(mask, box, 255);
    const Rect near = {std::max(box.left - width / 8, 0), std::max(box.top - height / 8, 0),
                       std::min(box.right - 1 + width / 8, width - 1),
                       std::min(box.bottom - 1 + height / 8, height - 1)};
    for (const LabelRegion& medium : regions) {
      if (medium.area <= mediumArea || medium.area > largeArea) continue;
      const Rect other = Bounds(medium);
      if (other.top < near.bottom && other.bottom - 1 > near.top && other.left < near.right &&
          other.right - 1 > near.left) {
        FillRect(mask, other, 255);
      }
    }
  }
  return QHDR_OK;
}

// From an eighth of the frame's sides to half of them, rounded outwards, and on to
// the full size.
Rect ScaleToFrame(const Rect& rect, const Image& half, const Image& frame) {
  const auto first = [](int v) { return 2 * std::max(4 * ((v - 1) & ~1), 0); };
  const auto end = [](int v, int halfSize, int size) {
    return std::min(2 * std::min((4 * v + 4) & ~7, halfSize), size);
  };
  return {first(rect.left), first(rect.top), end(rect.right, half.width, frame.width),
          end(rect.bottom, half.height, frame.height)};
}

}  // namespace

int calcHighGhostRect(const Image* ref, const Image* frame, const GlobalTransform& transform,
                      GhostRectList* out) {
  const int halfWidth = DownscaledSize(ref->width, 2), halfHeight = DownscaledSize(ref->height, 2);
  const int width = DownscaledSize(halfWidth, 4), height = DownscaledSize(halfHeight, 4);
  ImageGuard warped, halfRef, matched, highlights, ghosts, solid;
  ImageGuard smallGhosts, smallSolid;
  QHDR_TRY(CreateImage(warped.out(), ref->width, ref->height, QVL_PAF_GRAY));
  for (ImageGuard* image : {&halfRef, &matched, &highlights, &ghosts, &solid}) {
    QHDR_TRY(CreateImage(image->out(), halfWidth, halfHeight, QVL_PAF_GRAY));
  }
  for (ImageGuard* image : {&smallGhosts, &smallSolid}) {
    QHDR_TRY(CreateImage(image->out(), width, height, QVL_PAF_GRAY));
  }

  // Where the warp can't reach, the frame counts as equal to the reference.
  CopyGray(warped.get(), ref);
  const Image luma = GrayView(*frame);
  Rect valid;
  WarpPerspectiveBlocks(&luma, warped.get(), transform, nullptr, &valid);
  ReplicateOutsideRect(warped->plane[0], warped->width, warped->height, warped->pitch[0], &valid);

  QHDR_TRY(DownscaleImage(warped.get(), matched.get(), 2, nullptr));
  QHDR_TRY(DownscaleImage(ref, halfRef.get(), 2, nullptr));
  uint8_t lut[256];
  MatchGrayHistLut(matched.get(), halfRef.get(), lut);
  ApplyLut(matched.get(), matched.get(), lut);

  // The brighter the surroundings, the smaller a difference counts.
  QHDR_TRY(MarkHighlights(halfRef.get(), matched.get(), highlights.get()));
  MapPixels(
      ghosts.get(),
      [](int a, int b, int nearHighlight) {
        const int limit = !nearHighlight ? 64 : std::max(a, b) >= 248 ? 8 : 32;
        return std::abs(a - b) >= limit ? 255 : 0;
      },
      halfRef.get(), matched.get(), highlights.get());
  CopyGray(solid.get(), ghosts.get());
  QHDR_TRY(Open(solid.get(), 1));
  Erode(ghosts.get(), 2);
  Dilate(ghosts.get(), 2);

  for (auto [from, to] : {std::pair{&ghosts, &smallGhosts}, std::pair{&solid, &smallSolid}}) {
    QHDR_TRY(DownscaleImage(from->get(), to->get(), 4, nullptr));
    Threshold(to->get(), to->get(), 1);
    Dilate(to->get(), 4);
    Erode(to->get(), 4);
  }
  QHDR_TRY(AddTouchingRegions(smallGhosts.get(), smallSolid.get(), width * height / 200));
  QHDR_TRY(BoxRegions(smallGhosts.get()));

  MaskRegions regions;
  QHDR_TRY(regions.Find(smallGhosts.get(), kMaxRegions));
  out->count = 0;
  for (const LabelRegion& region : regions) {
    const Rect box = Bounds(region);
    AppendGhostRect(out,
                    {std::max(box.left - 4, 0), std::max(box.top - 4, 0),
                     std::min(box.right + 4, width), std::min(box.bottom + 4, height)},
                    width, height);
  }
  for (int i = 0; i < out->count; ++i) {
    out->rects[i] = ScaleToFrame(out->rects[i], *halfRef, *ref);
  }
  return QHDR_OK;
}
