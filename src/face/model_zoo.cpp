#include "face/model_desc.h"
#include "face/model_runner.h"

namespace {

void DescribePortrait(ModelDesc* desc) {
  constexpr int32_t kSide = 320;
  *desc = {OutputMode::kScores, 1, kSide, kSide, kSide, kSide, 2, {}};
  EngineDesc& engine = desc->engines[0];
  engine.model = kPortraitModel320;
  engine.gpuModel = kPortraitGpuModel320;
  engine.inputCount = engine.outputCount = 1;
  engine.inputs[0] = {kSide, kSide, 3, {0, 0, 0}, {255, 255, 255}, false};
  engine.outputs[0] = {kSide, kSide, 2, {}, {}, false};
}

}  // namespace

bool FindModel(int32_t modelId, ModelDesc* desc) {
  if (modelId != kPortraitModel) return false;
  DescribePortrait(desc);
  return true;
}
