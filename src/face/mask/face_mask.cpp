#include "face/mask/face_mask.h"

#include <algorithm>

#include "face/mask/face_region.h"
#include "face/mask/mask.h"
#include "face/mask/refine.h"
#include "image/resize.h"
#include "platform/memory.h"
#include "platform/system.h"
#include "platform/workers.h"

struct QFMS_HANDLE {
  int threads;  // segment faces side by side: one for each processor that was online
};

namespace {

constexpr int kFacesAtOnce = 16;

// Makes a gray copy of the picture in the mask's size, of which it keeps only `area`. Its rows
// lie as far apart as the mask's.
int MakeGuide(const Image& picture, const Image& mask, const Rect& area, uint8_t* guide) {
  constexpr int kScratchPerColumn = 16;
  const int width = Width(area), height = Height(area);
  const int scratchSize = kScratchPerColumn * width;
  const Scratch<uint8_t> scratch(scratchSize);
  MaskImageGuard small;
  if (!scratch) return kMaskErrMemory;
  QHDR_TRY(small.Create(kFmskBgr, width, height));
  QHDR_TRY(ResizeBGR24BilinearPart(scratch.get(), scratchSize, picture.plane[0], picture.width,
                                   picture.height, picture.pitch[0], small->pPixel[0], mask.width,
                                   mask.height, small->dwImgLine[0], area));
  for (int64_t y = 0; y < height; ++y) {
    const uint8_t* bgr = small->pPixel[0] + y * small->dwImgLine[0];
    uint8_t* gray = guide + y * mask.pitch[0];
    for (int x = 0; x < width; ++x) {
      gray[x] = static_cast<uint8_t>((bgr[3 * x] + bgr[3 * x + 1] + bgr[3 * x + 2]) / 3);
    }
  }
  return 0;
}

// Segments the faces side by side and puts their masks in place one after the other, up to the
// first that fails.
int SegmentFaces(const QFMS_HANDLE& handle, const Image& picture, const QFMS_FACES& faces,
                 Image* mask) {
  for (int64_t first = 0; first < faces.count; first += kFacesAtOnce) {
    const int count = static_cast<int>(std::min<int64_t>(faces.count - first, kFacesAtOnce));
    FaceMask found[kFacesAtOnce];
    const auto segment = [&](int i) {
      return SegmentRegion(nullptr, &faces.rects[first + i], faces.orientations[first + i], picture,
                           *mask, &found[i]);
    };
    const int code = ForEachItem(count, segment, handle.threads);
    for (int i = 0; i < count && found[i].pixels->block; ++i) Unite(&found[i], mask);
    QHDR_TRY(code);
  }
  return QHDR_OK;
}

bool IsUsable(const Image* image, uint32_t format) {
  return image && image->format == format && image->width >= 1 && image->height >= 1;
}

}  // namespace

int QFMS_Create(QFMS_HANDLE** out) {
  *out = static_cast<QFMS_HANDLE*>(MMemAlloc(nullptr, sizeof(QFMS_HANDLE)));
  if (!*out) return QHDR_ERR_NO_MEMORY;
  **out = {OnlineProcessors()};
  return QHDR_OK;
}

void QFMS_Destroy(QFMS_HANDLE* handle) { MMemFree(nullptr, handle); }

int QFMS_FaceMaskExtract(QFMS_HANDLE* handle, const Image* picture, const QFMS_FACES* faces,
                         Image* mask) {
  if (!handle || !IsUsable(picture, QVL_PAF_BGR24) || !IsUsable(mask, QVL_PAF_GRAY)) {
    return QHDR_ERR_INVALID_PARAM;
  }
  FMSK_IMAGE view = QFMS_TransQVLToInterImg(mask);
  QHDR_TRY(qelfmsk_ImgSet(&view, 0));
  QHDR_TRY(faces ? SegmentFaces(*handle, *picture, *faces, mask)
                 : GetDealImg(nullptr, nullptr, 0, picture, mask));

  // The filter leaves zeros as they are unless there is content near them.
  const int radius = std::clamp((mask->width + mask->height) / 80, 4, 24);
  FMSK_MASK content = {};
  qelfmsk_ImgToMask(view, &content);
  qelfmsk_MaskUpdateRect(&content);
  Rect& area = content.rcMask;
  if (IsEmpty(area)) return QHDR_OK;
  area = {area.left - 2 * radius, area.top - 2 * radius, area.right + 2 * radius,
          area.bottom + 2 * radius};
  ClipRect(&area, 0, 0, mask->width, mask->height);

  const int64_t pitch = mask->pitch[0];
  const Scratch<uint8_t> guide(pitch * Height(area));
  if (!guide) return kMaskErrMemory;
  QHDR_TRY(MakeGuide(*picture, *mask, area, guide.get()));
  uint8_t* pixels = Row<uint8_t>(*mask, 0, area.top) + area.left;
  return GuidedFilter_U8(guide.get(), pixels, pixels, pitch, Width(area), Height(area), radius,
                         1.0f);
}

const QEL_HDR_VERSION* QFMS_GetVersion() {
  static constexpr QEL_HDR_VERSION kVersion = {
      1, 0, 0, 0, "1.0.0.0", "03/24/2025", "Finds the pixels of faces."};
  return &kVersion;
}
