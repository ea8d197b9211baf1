#include "face/face_detector.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "face/face_networks.h"
#include "image/format.h"
#include "image/plane_ops.h"

// Lists of records have room for maxFaces, or twice as many where noted.
struct FaceDetectHandle {
  int maxFaces;
  FaceNet detector, landmarks, verify;
  Scratch<FaceDetectRecord> candidates;  // of one look at the picture

  Scratch<FaceDetectRecord> raw;  // of all looks
  int rawCount;
  Scratch<FaceDetectRecord> found;  // in the picture; some have become kNoFace
  int foundCount;
  Scratch<FaceDetectRecord> tracked;  // from the call before
  int trackedCount;
  Scratch<FaceDetectRecord> merged;  // found and tracked ones; twice as many
  uint32_t nextIdentifier;

  Scratch<DetectedFace> faces;
  FaceDetectResult result;
};

namespace {

constexpr int kUnusable = 5;
constexpr float kSameFace = 0.5f;  // share of the smaller box that lies in the larger one

FaceBox ToBox(const Rect& rect) {
  return {static_cast<float>(rect.left), static_cast<float>(rect.top),
          static_cast<float>(rect.right), static_cast<float>(rect.bottom)};
}

bool HasArea(const FaceBox& box) { return Width(box) > 0 && Height(box) > 0; }

FaceBox SquareAbout(const FaceBox& box) {
  const float x = (box.left + box.right) / 2, y = (box.top + box.bottom) / 2;
  const float half = std::max(Width(box), Height(box)) / 2;
  return {x - half, y - half, x + half, y + half};
}

// Where the crops of a face are taken: whole pixels.
FaceBox WholePixels(const FaceBox& box) {
  return {std::trunc(box.left), std::trunc(box.top), std::trunc(box.right), std::trunc(box.bottom)};
}

int Init(FaceDetectHandle* h) {
  QHDR_TRY(h->detector.Create(FaceNet_DetectorDesc()));
  QHDR_TRY(h->landmarks.Create(FaceNet_LandmarkDesc()));
  QHDR_TRY(h->verify.Create(FaceNet_VerifyDesc()));
  const size_t count = h->maxFaces;
  const bool allocated = h->candidates.Allocate(kMaxFaceCandidates) && h->raw.Allocate(count) &&
                         h->found.Allocate(count) && h->tracked.Allocate(count) &&
                         h->merged.Allocate(2 * count) && h->faces.Allocate(count);
  return allocated ? QHDR_OK : QHDR_ERR_NO_MEMORY;
}

// Looks for faces in one box of the picture.
int LookIn(FaceDetectHandle* h, const Image& image, const FaceBox& box) {
  if (!HasArea(box) || h->rawCount == h->maxFaces) return QHDR_OK;
  FaceBox square;
  QHDR_TRY(h->detector.Run(image, box, 0, &square));
  const int count = DecodeAnchors(h->detector.outputs(), h->candidates.get());
  const float scale = Width(square) / static_cast<float>(h->detector.size());
  for (int i = 0; i < count && h->rawCount < h->maxFaces; ++i) {
    FaceDetectRecord& record = h->raw[h->rawCount++] = h->candidates[i];
    const FaceBox& at = record.box;
    record.box = {square.left + scale * at.left, square.top + scale * at.top,
                  square.left + scale * at.right, square.top + scale * at.bottom};
  }
  return QHDR_OK;
}

// Tells from the line between eyes and mouth how the face lies.
void FindPose(const float* points, FaceDetectRecord* face) {
  constexpr float kDegrees = 57.29578f;
  const float right = (points[6] + points[8] - points[0] - points[2]) / 2;
  const float down = (points[7] + points[9] - points[1] - points[3]) / 2;
  face->angle = 0;
  if (!(std::abs(right) + std::abs(down) > 0)) return;
  face->angle = std::atan2(right, down) * kDegrees;
  if (face->angle < 0) face->angle += 360;
  if (std::abs(right) <= std::abs(down)) {
    face->pose = down > 0 ? kMouthBelow : kMouthAbove;
  } else {
    face->pose = right > 0 ? kMouthRight : kMouthLeft;
  }
}

int FindLandmarks(FaceDetectHandle* h, const Image& image, FaceDetectRecord* face) {
  const FaceBox box = WholePixels(face->box);
  if (!HasArea(box)) {
    face->pose = kNoFace;
    return QHDR_OK;
  }
  FaceBox square;
  QHDR_TRY(h->landmarks.Run(image, box, 0, &square));
  const float* points = h->landmarks.outputs()[0];
  FindPose(points, face);
  const auto size = static_cast<float>(h->landmarks.size());
  const float scale = Width(square) / size;
  for (int i = 0; i < 10; ++i) {
    const float start = i % 2 == 0 ? square.left : square.top;
    face->landmarks[i] = SaturateToInt(start + scale * (points[i] + size / 2));
  }
  return QHDR_OK;
}

// Has the face looked at again, upright, and drops it when it is something else.
int FaceDetect_Reverify(FaceDetectHandle* h, const Image& image, FaceDetectRecord* face) {
  if (face->pose == kNoFace) return QHDR_OK;
  FaceBox square;
  QHDR_TRY(h->verify.Run(image, WholePixels(face->box), face->pose - 1, &square));
  const float* scores = h->verify.outputs()[0];
  if (scores[0] > 0 && scores[0] >= scores[1]) face->pose = kNoFace;
  return QHDR_OK;
}

bool FaceDetect_IsExcluded(const FaceDetectRecord& face, const FaceBoxList& excluded) {
  return std::any_of(excluded.boxes, excluded.boxes + std::max(excluded.count, 0),
                     [&](const Rect& box) { return SharedPart(face.box, ToBox(box)) > kSameFace; });
}

// Fills the list of found faces.
int FaceDetect_Run(FaceDetectHandle* h, const Image& image, const FaceBoxList* hints,
                   const FaceBoxList* excluded) {
  h->rawCount = 0;
  const Rect whole = {0, 0, image.width, image.height};
  const FaceBoxList places = hints ? *hints : FaceBoxList{1, &whole};
  for (int i = 0; i < places.count; ++i) QHDR_TRY(LookIn(h, image, ToBox(places.boxes[i])));

  FaceDetectRecord* found = h->found.get();
  const int count = FaceNms(h->raw.get(), h->rawCount, found, FaceOrder::kScore, kSameFace);
  h->foundCount = FaceNms(found, count, found, FaceOrder::kArea, kSameFace);
  for (FaceDetectRecord* face = found; face < found + h->foundCount; ++face) {
    QHDR_TRY(FindLandmarks(h, image, face));
    QHDR_TRY(FaceDetect_Reverify(h, image, face));
    if (excluded && FaceDetect_IsExcluded(*face, *excluded)) face->pose = kNoFace;
  }
  return QHDR_OK;
}

void FaceDetect_FillResult(FaceDetectHandle* h, const FaceDetectRecord* records, int count,
                           uint32_t selector) {
  constexpr int32_t kOrientations[] = {0, 1, 2, 4, 3};  // by pose
  int written = 0;
  for (int i = 0; i < count && written < h->maxFaces; ++i) {
    const FaceDetectRecord& record = records[i];
    const int32_t orientation = kOrientations[record.pose];
    const bool wanted =
        selector == kAllOrientations || written == 0 || orientation == h->faces[0].orientation;
    if (record.pose == kNoFace || !wanted) continue;
    const FaceBox square = SquareAbout(record.box);
    const float ratio = Width(record.box) / Height(record.box);
    DetectedFace& face = h->faces[written++];
    face = {{SaturateToInt(square.left), SaturateToInt(square.top), SaturateToInt(square.right),
             SaturateToInt(square.bottom)},
            record.identifier,
            orientation,
            record.score,
            SaturateToInt(record.angle),
            {},
            ratio < 0.5f || ratio > 2.0f};
    std::copy(std::begin(record.landmarks), std::end(record.landmarks), face.landmarks);
  }
  h->result = {written, h->faces.get()};
}

// The tracked face that lies most like `box`; null when none touches it.
FaceDetectRecord* FaceDetect_BestMatch(FaceDetectHandle* h, const FaceBox& box, float* overlap) {
  FaceDetectRecord* best = nullptr;
  *overlap = 0;
  for (int i = 0; i < h->trackedCount; ++i) {
    FaceDetectRecord& tracked = h->tracked[i];
    if (tracked.pose == kNoFace) continue;
    const float iou = IntersectionOverUnion(SquareAbout(tracked.box), SquareAbout(box));
    if (iou > *overlap) {
      *overlap = iou;
      best = &tracked;
    }
  }
  return best;
}

// Gives a found face the identifier, and the more so the less it has moved, the place of a
// tracked one, which is then used up.
FaceDetectRecord Follow(FaceDetectHandle* h, const FaceDetectRecord& found) {
  float overlap;
  FaceDetectRecord* tracked = FaceDetect_BestMatch(h, found.box, &overlap);
  FaceDetectRecord face = found;
  if (overlap > 0.7f) {
    face = *tracked;
    face.score = found.score;
  } else if (overlap > 0.3f) {
    face.identifier = tracked->identifier;
    if (overlap > 0.5f) {
      const FaceBox &a = found.box, &b = tracked->box;
      face.box = {(a.left + b.left) / 2, (a.top + b.top) / 2, (a.right + b.right) / 2,
                  (a.bottom + b.bottom) / 2};
    }
  } else {
    face.identifier = h->nextIdentifier;
    h->nextIdentifier = (h->nextIdentifier + 1) % INT32_MAX;
    return face;
  }
  tracked->pose = kNoFace;
  return face;
}

// Joins the found faces with those of the call before.
int Track(FaceDetectHandle* h, const Image& image, uint32_t selector) {
  int count = 0;
  for (int i = 0; i < h->foundCount; ++i) {
    if (h->found[i].pose != kNoFace) h->merged[count++] = Follow(h, h->found[i]);
  }
  for (int i = 0; i < h->trackedCount; ++i) {
    QHDR_TRY(FaceDetect_Reverify(h, image, &h->tracked[i]));
    if (h->tracked[i].pose != kNoFace) h->merged[count++] = h->tracked[i];
  }
  FaceSortRecords(h->merged.get(), count, FaceOrder::kArea);
  FaceDetect_FillResult(h, h->merged.get(), count, selector);

  constexpr float kLowestTracked = 0.25f;
  h->trackedCount = 0;
  for (int i = 0; i < count && h->trackedCount < h->maxFaces; ++i) {
    if (h->merged[i].score >= kLowestTracked) h->tracked[h->trackedCount++] = h->merged[i];
  }
  return QHDR_OK;
}

}  // namespace

int FaceDetect_Create(FaceDetectHandle** out, int maxFaces) {
  if (!out || maxFaces < 1) return QHDR_ERR_INVALID_PARAM;
  void* block = MMemAlloc(nullptr, sizeof(FaceDetectHandle));
  if (!block) return QHDR_ERR_NO_MEMORY;
  auto* handle = new (block) FaceDetectHandle{};
  handle->maxFaces = maxFaces;
  if (const int code = Init(handle)) {
    FaceDetect_Release(handle);
    return code;
  }
  *out = handle;
  return QHDR_OK;
}

void FaceDetect_Release(FaceDetectHandle* handle) {
  if (!handle) return;
  handle->~FaceDetectHandle();
  MMemFree(nullptr, handle);
}

int FaceDetect_CheckImage(const Image& image) {
  constexpr int kSmallestSide = 48;
  const bool odd = image.width % 2 != 0 || image.height % 2 != 0;
  if (odd && IsByteFrame(image.format)) return kUnusable;
  const bool fits = CanCrop(image) && std::min(image.width, image.height) >= kSmallestSide;
  return fits ? QHDR_OK : QHDR_ERR_INVALID_PARAM;
}

int FaceDetect_Process(FaceDetectHandle* handle, uint32_t selector, int check, FaceMode mode,
                       const Image* image, const FaceDetectResult** out, const FaceBoxList* hints,
                       const FaceBoxList* excluded) {
  constexpr int kMaxBoxes = 100;
  if (!handle || !out || !image) return QHDR_ERR_INVALID_PARAM;
  QHDR_TRY(FaceDetect_CheckImage(*image));
  const auto tooLong = [](const FaceBoxList* list) { return list && list->count > kMaxBoxes; };
  if (selector > kAllOrientations || tooLong(excluded) || tooLong(hints)) {
    return QHDR_ERR_INVALID_PARAM;
  }
  if (selector < 4 || check != kFaceDetectCheck) return kUnusable;
  QHDR_TRY(FaceDetect_Run(handle, *image, hints, excluded));
  if (mode == FaceMode::kTracking) {
    QHDR_TRY(Track(handle, *image, selector));
  } else {
    FaceDetect_FillResult(handle, handle->found.get(), handle->foundCount, selector);
  }
  *out = &handle->result;
  return QHDR_OK;
}
