#include "face/model_runner.h"

#include "platform/memory.h"

struct ModelRunner {
  void* mem;
  int32_t modelId;
};

int ModelRunner_Create(void* mem, int32_t modelId, ModelRunner** out) {
  constexpr int32_t kLargestModel = 9999;
  if (!out || *out || modelId < 1 || modelId > kLargestModel) return QHDR_ERR_INVALID_PARAM;
  auto* runner = static_cast<ModelRunner*>(MMemAlloc(mem, sizeof(ModelRunner)));
  if (!runner) return QHDR_ERR_NO_MEMORY;
  *runner = {mem, modelId};
  *out = runner;
  return QHDR_OK;
}

void ModelRunner_Destroy(ModelRunner** runner) {
  if (!runner || !*runner) return;
  MMemFree((*runner)->mem, *runner);
  *runner = nullptr;
}

int ModelRunner_Process(ModelRunner*, const Image*, const Rect*, uint32_t, uint8_t*) {
  return QHDR_ERR_PORTRAIT;
}
