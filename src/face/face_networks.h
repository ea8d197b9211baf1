// The three networks of the face detector: one proposes faces, one finds the eyes, nose
// and mouth of a face, one tells faces from other things.
#pragma once

#include "face/face_boxes.h"
#include "face/loaded_model.h"

constexpr int kMaxFaceCandidates = 200;
constexpr int kDetectorHeads = 8;  // class scores and box offsets of four levels, in turn

// How a network wants its picture.
struct FaceNetDesc {
  EmbeddedModel model;
  int size;         // of the square input, in pixels
  uint32_t planes;  // one of CropPlanes
  bool centred;     // a crop grows to a square on both sides, not only right or below
  float mean[3];
  float scale;  // a value becomes (value - mean) * scale
};

FaceNetDesc FaceNet_DetectorDesc();
FaceNetDesc FaceNet_LandmarkDesc();
FaceNetDesc FaceNet_VerifyDesc();

class FaceNet {
 public:
  // Returns 0, 4 or the runtime's code. Called once.
  [[nodiscard]] int Create(const FaceNetDesc& desc);

  // Looks at a square about `box`, which is in pixels and not empty, turned clockwise by
  // so many quarters. `square` receives it, also in pixels; it may leave the picture.
  // Returns 0, 3 (format) or the runtime's code.
  [[nodiscard]] int Run(const Image& image, const FaceBox& box, uint32_t quarters, FaceBox* square);

  int size() const { return desc_.size; }
  const float* const* outputs() const { return outputs_; }

 private:
  FaceNetDesc desc_ = {};
  LoadedModel model_;
  Scratch<float> input_;
  Scratch<float> results_;
  const float* outputs_[kDetectorHeads] = {};
};

// Turns the detector's output into candidates, in pixels of its input: the surest first,
// one for each face. Returns their number.
int DecodeAnchors(const float* const heads[kDetectorHeads],
                  FaceDetectRecord candidates[kMaxFaceCandidates]);
