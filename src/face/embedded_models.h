// The trained networks that the library carries.
#pragma once

#include <cstdint>

// A network as the inference runtime loads it.
struct EmbeddedModel {
  const void* graph;
  uint32_t graphBytes;
  const void* weights;
  uint32_t weightsBytes;
};

extern const EmbeddedModel kDetectorModel;     // faces in a frame
extern const EmbeddedModel kLandmarkModel;     // eyes, nose and mouth of a face
extern const EmbeddedModel kVerifyModel;       // whether a box holds a face
extern const EmbeddedModel kPortraitModel320;  // people, 320 x 320
extern const EmbeddedModel kPortraitGpuModel320;

// Weights of the network that segments a face: its arrays one behind the other, in
// the order of their use.
extern const float* const kFaceMaskWeights;
extern const uint32_t kFaceMaskWeightCount;
