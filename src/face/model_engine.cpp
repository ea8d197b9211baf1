#include "face/model_engine.h"

#include "image/result.h"
#include "nn/core/tensor.h"
#include "platform/memory.h"

namespace {

// Bytes of all pixels become planes of floats.
void Normalize(const TensorDesc& desc, const uint8_t* image, PixelOrder order, float* planes) {
  const int64_t pixels = int64_t{desc.height} * desc.width;
  const bool interleaved = order == PixelOrder::kInterleaved;
  for (int c = 0; c < desc.channels; ++c) {
    const uint8_t* from = image + (interleaved ? c : c * pixels);
    const int step = interleaved ? desc.channels : 1;
    float* to = planes + c * pixels;
    if (desc.passThrough) {
      for (int64_t i = 0; i < pixels; ++i) to[i] = from[i * step];
    } else {
      const float mean = desc.mean[c], scale = desc.scale[c];
      for (int64_t i = 0; i < pixels; ++i) to[i] = (from[i * step] - mean) / scale;
    }
  }
}

constexpr int32_t kDense[4] = {1, 1, 1, 1};

// The runtime's codes mean other things elsewhere.
int ResultOf(int runtimeCode) {
  if (runtimeCode == kelp_ok) return QHDR_OK;
  if (runtimeCode == kelp_no_memory) return QHDR_ERR_NO_MEMORY;
  return Refuse(QHDR_ERR_PORTRAIT, "network with the runtime's code %d", runtimeCode);
}

}  // namespace

int ModelEngine::Init(const EngineDesc& desc) {
  desc_ = &desc;
  onProbation_ = desc.gpuModel.graph && model_.Load(desc.gpuModel) == kelp_ok;
  return onProbation_ ? QHDR_OK : ResultOf(model_.Load(desc.model));
}

int ModelEngine::Run(const uint8_t* const* inputs, float* const* outputs, PixelOrder order) {
  if (!inputs || !outputs || !model_.get()) return QHDR_ERR_INVALID_PARAM;
  Scratch<float> planes[kMaxModelTensors];
  float* starts[kMaxModelTensors] = {};
  for (int i = 0; i < desc_->inputCount; ++i) {
    const TensorDesc& desc = desc_->inputs[i];
    if (!planes[i].Allocate(SampleCount(desc))) return QHDR_ERR_NO_MEMORY;
    Normalize(desc, inputs[i], order, planes[i].get());
    starts[i] = planes[i].get();
  }
  int code = Forward(starts, outputs);
  if (code && onProbation_) {
    code = model_.Load(desc_->model);
    if (!code) code = Forward(starts, outputs);
  }
  onProbation_ = false;
  return ResultOf(code);
}

int ModelEngine::Forward(float* const* planes, float* const* outputs) {
  kelp_net* net = model_.get();
  for (int i = 0; i < desc_->inputCount; ++i) {
    QelN_set_input_align(net, i, kDense);
    QelN_set_input_data(net, i, planes[i]);
    QelN_set_input_type(net, i, kelp_f32);
    QelN_set_input_layout(net, i, kelp_planar);
  }
  for (int i = 0; i < desc_->outputCount; ++i) {
    QelN_set_output_align(net, i, kDense);
    QelN_set_output_data(net, i, outputs[i]);
    QelN_set_output_type(net, i, kelp_f32);
    QelN_set_output_layout(net, i, kelp_planar);
  }
  return static_cast<int>(QelN_forward(net, nullptr));
}
