// The faces that the detector works on: their boxes, and which of them mean the same face.
#pragma once

#include <cstdint>

#include "face/face_crop.h"

// How a face lies in the picture: where its mouth is, seen from its eyes. One less is
// the number of quarter turns that put it upright.
enum FacePose : uint32_t {
  kNoFace = 0,  // rejected, or another record stands for it
  kMouthBelow = 1,
  kMouthRight = 2,
  kMouthAbove = 3,
  kMouthLeft = 4,
};

struct FaceDetectRecord {
  FaceBox box;  // in pixels
  float score;  // how sure the detector is, 0 to 1
  uint32_t pose;
  float angle;            // degrees that the face is turned counter-clockwise, 0 to 360
  int32_t landmarks[10];  // x and y of two eyes, nose and two corners of the mouth
  uint32_t identifier;
};

enum class FaceOrder { kScore, kArea };

// Area that two boxes share: as a part of what they cover together, and of the smaller one.
float IntersectionOverUnion(const FaceBox& a, const FaceBox& b);
float SharedPart(const FaceBox& a, const FaceBox& b);

// Sorts from the highest to the lowest.
void FaceSortRecords(FaceDetectRecord* records, int count, FaceOrder order);

// Keeps one record of each face: sorts them, and drops those that share more than
// `threshold` with one before them. `kept` may be `records`. Returns how many it keeps.
int FaceNms(FaceDetectRecord* records, int count, FaceDetectRecord* kept, FaceOrder order,
            float threshold);
