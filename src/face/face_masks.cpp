#include "face/face_masks.h"

#include <algorithm>

#include "image/guided_filter.h"
#include "image/label.h"
#include "image/plane_ops.h"
#include "platform/memory.h"

namespace {

constexpr int kSoftenRadius = 8;
constexpr double kSoftenEps = 8.0;

// Brings a rectangle of the frame to its small copy, on even edges.
Rect ScaleDown(const Rect& rect, int scale, const Image& small) {
  const auto evenDown = [](int v) { return v / 2 * 2; };
  const auto evenUp = [](int v) { return (v + 1) / 2 * 2; };
  return {std::max(0, evenDown(rect.left / scale)), std::max(0, evenDown(rect.top / scale)),
          std::min(small.width, evenUp(rect.right / scale)),
          std::min(small.height, evenUp(rect.bottom / scale))};
}

int64_t CountForeground(const Image& mask) {
  int64_t count = 0;
  for (int y = 0; y < mask.height; ++y) {
    const uint8_t* row = Row<uint8_t>(mask, 0, y);
    count += mask.width - std::count(row, row + mask.width, 0);
  }
  return count;
}

// Whether the frames differ in a good part of what is portrait inside the faces.
bool FacesDiffer(const Image& portraitCut, const Image& diffMap, const Rect* faces, int count) {
  constexpr int64_t kMinPixels = 1500;
  int64_t portrait = 0, differing = 0;
  for (int i = 0; i < count; ++i) {
    for (int y = faces[i].top; y < faces[i].bottom; ++y) {
      const uint8_t* cut = Row<uint8_t>(portraitCut, 0, y);
      const uint8_t* diff = Row<uint8_t>(diffMap, 0, y);
      for (int x = faces[i].left; x < faces[i].right; ++x) {
        portrait += cut[x] != 0;
        differing += cut[x] != 0 && diff[x] != 0;
      }
    }
  }
  return differing > kMinPixels || 4 * differing > portrait;
}

}  // namespace

int BuildFaceAndPortraitMasks(void*, const Image*, const Image*, int, const QHDR_FACE* callerFaces,
                              QHDR_FACE* faces, Image*, Image*, FaceSource source, ModelRunner*) {
  // Without a detector, the caller's faces are all there is, and without a
  // portrait model the mask stays empty.
  if (!callerFaces && source == FaceSource::kCaller) return QHDR_OK;
  const bool useCaller = callerFaces && source != FaceSource::kDetectedOnly;
  faces->count = useCaller ? callerFaces->count : 0;
  for (int i = 0; i < faces->count; ++i) {
    faces->orientation[i] = callerFaces->orientation[i];
    faces->rects[i] = callerFaces->rects[i];
  }
  return QHDR_OK;
}

int HasLargeMaskRegion(void* mem, const Image* mask, int minArea, int64_t* large) {
  constexpr int kMaxRegions = 256, kCornersTouch = 8;
  *large = 0;
  if (CountForeground(*mask) < minArea) return QHDR_OK;
  LabelContext labels = {};
  QHDR_TRY(
      InitLabeler(mem, &labels, 0, 0, mask->width, mask->height, mask->pitch[0], 0, kMaxRegions));
  LabelComponents(mem, &labels, mask->plane[0], kCornersTouch, 255, true);
  const int code = labels.regionCount < 0 ? QHDR_ERR_NO_MEMORY : QHDR_OK;
  for (int i = 0; i < labels.regionCount; ++i) {
    if (labels.regions[i].area > static_cast<uint32_t>(std::max(minArea, 0))) *large = 1;
  }
  FreeLabeler(mem, &labels);
  return code;
}

int RefineDiffMapByFaces(void* mem, const Image* small, const Image* portraitCut, Image* faceMask,
                         Image* binaryFaceMask, const Image* diffMap, const QHDR_FACE* faces,
                         int scale) {
  Rect rects[kMaxFaces];
  const int count = std::min(faces->count, kMaxFaces);
  for (int i = 0; i < count; ++i) rects[i] = ScaleDown(faces->rects[i], scale, *small);
  if (!FacesDiffer(*portraitCut, *diffMap, rects, count)) return QHDR_OK;

  // Each face's rectangle stands in for its outline until a network draws that.
  const int width = binaryFaceMask->width, height = binaryFaceMask->height;
  uint8_t* mask = binaryFaceMask->plane[0];
  const int pitch = binaryFaceMask->pitch[0];
  MMemSet(mask, 0, int64_t{pitch} * height);
  for (int i = 0; i < count; ++i) {
    for (int y = rects[i].top; y < rects[i].bottom; ++y) {
      MMemSet(mask + int64_t{y} * pitch + rects[i].left, 255, Width(rects[i]));
    }
  }
  DilateMask(mask, pitch, width, height, kSoftenRadius, nullptr);
  AndMask(mask, pitch, portraitCut->plane[0], portraitCut->pitch[0], mask, pitch, width, height);
  return GuidedFilter(mem, small, binaryFaceMask, faceMask, kSoftenRadius, nullptr, kSoftenEps);
}
