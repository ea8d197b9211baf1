// What the library knows of a model: its networks, and how they meet the engine.
#pragma once

#include <cstdint>

#include "face/embedded_models.h"

constexpr int kMaxModelTensors = 4;   // inputs or outputs of a network
constexpr int kMaxModelChannels = 4;  // with a normalisation of their own
constexpr int kMaxModelEngines = 8;   // networks of a model

// One input or output of a network.
struct TensorDesc {
  int32_t height, width, channels;
  // Inputs: a byte becomes (byte - mean) / scale, or a float of the same value.
  float mean[kMaxModelChannels], scale[kMaxModelChannels];
  bool passThrough;
};

inline int64_t SampleCount(const TensorDesc& desc) {
  return int64_t{desc.height} * desc.width * desc.channels;
}

struct EngineDesc {
  EmbeddedModel model;
  int32_t inputCount, outputCount;
  TensorDesc inputs[kMaxModelTensors], outputs[kMaxModelTensors];
  EmbeddedModel gpuModel;  // the same network for the GPU; may be absent
};

// What becomes of a model's output.
enum class OutputMode {
  kScores = 0,         // the network's own floats
  kTwoClassMask = 1,   // also a mask of the stronger class
  kScoresWithAux = 3,  // the input has a fourth channel
  kInstances = 7,      // a mask for each thing found
  kAreaInput = 9,      // only chooses how the input is made
  kAbsent = 10
};

struct ModelDesc {
  OutputMode outputMode;
  int32_t engineCount;
  int32_t inputHeight, inputWidth;
  int32_t outputHeight, outputWidth, outputChannels;
  EngineDesc engines[kMaxModelEngines];
};

// Fills in the description of a built-in model. False when the number has none: the
// engine knows many more models than the library carries.
[[nodiscard]] bool FindModel(int32_t modelId, ModelDesc* desc);
