#include "face/model_runner.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "face/instance_masks.h"
#include "face/model_engine.h"
#include "face/model_input.h"
#include "platform/memory.h"

struct ModelRunner {
  int32_t modelId;
  ModelDesc desc;
  ModelEngine engines[kMaxModelEngines];
  Scratch<uint8_t> mask;  // of the stronger class
  Scratch<uint8_t> aux;   // a fourth input channel; nothing fills it
  Scratch<float> instanceGrid, instanceMasks;
  int instanceCount = 0;
};

namespace {

constexpr int kNoSuchModel = 12;
constexpr int32_t kProbabilityModel = 44;  // its mask shows probabilities

template <typename T>
int AllocateZeros(Scratch<T>* block, int64_t count) {
  if (!block->Allocate(count)) return QHDR_ERR_NO_MEMORY;
  std::fill_n(block->get(), count, T{});
  return QHDR_OK;
}

int Init(ModelRunner* runner) {
  const ModelDesc& desc = runner->desc;
  if (desc.engineCount == 0) return kNoSuchModel;
  for (int i = 0; i < desc.engineCount; ++i) {
    QHDR_TRY(runner->engines[i].Init(desc.engines[i]));
  }
  const int64_t inputs = int64_t{desc.inputHeight} * desc.inputWidth;
  const int64_t outputs = int64_t{desc.outputHeight} * desc.outputWidth;
  switch (desc.outputMode) {
    case OutputMode::kTwoClassMask:
      return AllocateZeros(&runner->mask, outputs);
    case OutputMode::kScoresWithAux:
      return AllocateZeros(&runner->aux, inputs);
    case OutputMode::kInstances: {
      const TensorDesc* tensors = desc.engines[0].outputs;
      QHDR_TRY(AllocateZeros(&runner->instanceGrid, SampleCount(tensors[0])));
      return AllocateZeros(&runner->instanceMasks, SampleCount(tensors[1]));
    }
    default:
      return QHDR_OK;
  }
}

// Marks where the second class is at least as strong as the first.
void MarkStrongerClass(const float* scores, int64_t pixels, uint8_t* mask) {
  for (int64_t i = 0; i < pixels; ++i) mask[i] = scores[i] - scores[pixels + i] <= 0 ? 255 : 0;
}

int RunWithAux(ModelRunner* runner, const uint8_t* image, float* out) {
  ModelEngine& engine = runner->engines[0];
  if (runner->desc.engines[0].inputCount != 1) {
    const uint8_t* inputs[] = {image, runner->aux.get()};
    return engine.Run(inputs, &out, PixelOrder::kInterleaved);
  }
  const int64_t pixels = int64_t{runner->desc.inputHeight} * runner->desc.inputWidth;
  const Scratch<uint8_t> joined(pixels * 4);
  if (!joined) return QHDR_ERR_NO_MEMORY;
  for (int64_t i = 0; i < pixels; ++i) {
    std::copy_n(image + 3 * i, 3, joined.get() + 4 * i);
    joined[4 * i + 3] = runner->aux[i];
  }
  const uint8_t* input = joined.get();
  return engine.Run(&input, &out, PixelOrder::kInterleaved);
}

int FindInstances(ModelRunner* runner, const uint8_t* image, float* out) {
  const TensorDesc* tensors = runner->desc.engines[0].outputs;
  float* outputs[] = {runner->instanceGrid.get(), runner->instanceMasks.get()};
  QHDR_TRY(runner->engines[0].Run(&image, outputs, PixelOrder::kInterleaved));
  int cells[kMaxInstances];
  int& count = runner->instanceCount;
  count = 0;
  const InstanceGrid grid = {outputs[0], tensors[0].height, outputs[1], tensors[1].height,
                             tensors[1].width};
  QHDR_TRY(DecodeInstanceMasks(grid, cells, &count));
  const int64_t pixels = int64_t{grid.height} * grid.width;
  for (int i = 0; i < count; ++i) {
    std::copy_n(grid.masks + cells[i] * pixels, pixels, out + i * pixels);
  }
  return QHDR_OK;
}

}  // namespace

int ModelRunner_Create(int32_t modelId, ModelRunner** out) {
  constexpr int32_t kLargestModel = 9999;
  if (!out || *out || modelId < 1 || modelId > kLargestModel) return QHDR_ERR_INVALID_PARAM;
  ModelDesc desc;
  if (!FindModel(modelId, &desc)) {
    desc = {};
    desc.outputMode = OutputMode::kAbsent;
  }
  return ModelRunner_CreateFrom(modelId, desc, out);
}

int ModelRunner_CreateFrom(int32_t modelId, const ModelDesc& desc, ModelRunner** out) {
  void* block = MMemAlloc(nullptr, sizeof(ModelRunner));
  if (!block) return QHDR_ERR_NO_MEMORY;
  auto* runner = new (block) ModelRunner{};
  runner->modelId = modelId;
  runner->desc = desc;
  *out = runner;
  return Init(runner);
}

void ModelRunner_Destroy(ModelRunner** runner) {
  if (!runner || !*runner) return;
  (*runner)->~ModelRunner();
  MMemFree(nullptr, *runner);
  *runner = nullptr;
}

int ModelRunner_Process(ModelRunner* runner, const Image* image, const Rect* crop,
                        uint32_t rotation, uint8_t* buffer) {
  if (!runner || !image || !buffer) return QHDR_ERR_INVALID_PARAM;
  constexpr int32_t kAreaModels[] = {1038, 5007, 5008, 5015, 5016, 5017, 5018};
  const bool area = runner->desc.outputMode == OutputMode::kAreaInput ||
                    std::find(std::begin(kAreaModels), std::end(kAreaModels), runner->modelId) !=
                        std::end(kAreaModels);
  return PrepareModelInput(*image, crop, rotation, area, runner->desc.inputWidth,
                           runner->desc.inputHeight, buffer);
}

int ModelRunner_GetOutput(ModelRunner* runner, const uint8_t* buffer, float* out) {
  if (!runner || !buffer || !out) return QHDR_ERR_INVALID_PARAM;
  const ModelDesc& desc = runner->desc;
  switch (desc.outputMode) {
    case OutputMode::kScores:
      return runner->engines[0].Run(&buffer, &out, PixelOrder::kInterleaved);
    case OutputMode::kTwoClassMask: {
      const uint8_t* inputs[] = {buffer, runner->mask.get()};
      QHDR_TRY(runner->engines[0].Run(inputs, &out, PixelOrder::kInterleaved));
      const int64_t pixels = int64_t{desc.outputHeight} * desc.outputWidth;
      if (runner->modelId == kProbabilityModel) {
        MarkProbabilities(out, pixels, runner->mask.get());
      } else {
        MarkStrongerClass(out, pixels, runner->mask.get());
      }
      return QHDR_OK;
    }
    case OutputMode::kScoresWithAux:
      return RunWithAux(runner, buffer, out);
    case OutputMode::kInstances:
      return FindInstances(runner, buffer, out);
    default:
      return QHDR_ERR_INVALID_PARAM;
  }
}

int ModelRunner_GetInstanceCount(const ModelRunner* runner) { return runner->instanceCount; }

int ModelRunner_GetOutputSize(const ModelRunner* runner, uint32_t* width, uint32_t* height,
                              uint32_t* channels) {
  if (!runner || !width || !height || !channels) return QHDR_ERR_INVALID_PARAM;
  *width = static_cast<uint32_t>(runner->desc.outputWidth);
  *height = static_cast<uint32_t>(runner->desc.outputHeight);
  *channels = static_cast<uint32_t>(runner->desc.outputChannels);
  return QHDR_OK;
}

void MarkProbabilities(float* scores, int64_t pixels, uint8_t* mask) {
  float highest = 0, lowest = 1;
  for (int64_t i = 0; i < pixels; ++i) {
    scores[i] = 1 / (1 + std::exp(scores[i] - scores[pixels + i]));
    highest = std::max(highest, scores[i]);
    lowest = std::min(lowest, scores[i]);
  }
  const float stretch = highest > lowest ? 255 / (highest - lowest) : 0;
  for (int64_t i = 0; i < pixels; ++i) {
    mask[i] = static_cast<uint8_t>(std::clamp(stretch * (scores[i] - lowest), 0.0f, 255.0f));
  }
}
