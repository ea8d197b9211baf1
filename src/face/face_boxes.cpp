#include "face/face_boxes.h"

#include <algorithm>
#include <utility>

namespace {

float Area(const FaceBox& box) {
  return Width(box) > 0 && Height(box) > 0 ? Width(box) * Height(box) : 0;
}

float SharedArea(const FaceBox& a, const FaceBox& b) {
  return Area({std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
               std::min(a.bottom, b.bottom)});
}

}  // namespace

float IntersectionOverUnion(const FaceBox& a, const FaceBox& b) {
  const float shared = SharedArea(a, b);
  return shared > 0 ? shared / (Area(a) + Area(b) - shared) : 0;
}

float SharedPart(const FaceBox& a, const FaceBox& b) {
  const float shared = SharedArea(a, b);
  return shared > 0 ? shared / std::min(Area(a), Area(b)) : 0;
}

// std::sort leaves the order of equal keys open. It decides which of two faces survives,
// and must be the same on every phone.
void FaceSortRecords(FaceDetectRecord* records, int count, FaceOrder order) {
  if (count < 2) return;
  const auto key = [&](const FaceDetectRecord& record) {
    return order == FaceOrder::kScore ? record.score : Area(record.box);
  };
  FaceDetectRecord* pivot = records + count - 1;
  FaceDetectRecord* front = records;
  for (FaceDetectRecord* record = records; record < pivot; ++record) {
    if (key(*record) > key(*pivot)) std::swap(*record, *front++);
  }
  std::swap(*front, *pivot);
  const int before = static_cast<int>(front - records);
  FaceSortRecords(records, before, order);
  FaceSortRecords(front + 1, count - before - 1, order);
}

int FaceNms(FaceDetectRecord* records, int count, FaceDetectRecord* kept, FaceOrder order,
            float threshold) {
  FaceSortRecords(records, count, order);
  int keptCount = 0;
  for (int i = 0; i < count; ++i) {
    if (records[i].pose == kNoFace) continue;
    for (int j = i + 1; j < count; ++j) {
      if (SharedPart(records[i].box, records[j].box) > threshold) records[j].pose = kNoFace;
    }
    kept[keptCount++] = records[i];
  }
  return keptCount;
}
