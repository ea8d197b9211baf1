// A model small enough to know its results.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "face/model_desc.h"
#include "face/model_runner.h"
#include "net_builder.h"

// A model of one 1 x 1 convolution: out = weights * in + bias.
class TinyModel {
 public:
  TinyModel(OutputMode mode, int inputs, int outputs, std::vector<float> weights,
            std::vector<float> bias, int side = 2) {
    net_builder net;
    const auto in = net.input({1, inputs, side, side, 1});
    net.output(net.add(
        kind_convolution, {in}, [&](layer_words words) { words.set(13, {outputs}).set(24, 1); },
        {net_builder::floats(weights.data(), weights.size(), {outputs, inputs, 1, 1, 1}),
         net_builder::floats(bias.data(), bias.size(), {outputs, 1, 1, 1, 1})}));
    model_ = net.build();
    desc = {mode, 1, side, side, side, side, outputs, {}};
    desc.engines[0].model = {model_.graph.data(), model_.graph_bytes(), model_.weights.data(),
                             model_.weights_bytes()};
    desc.engines[0].inputCount = desc.engines[0].outputCount = 1;
    desc.engines[0].inputs[0] = {side, side, inputs, {}, {1, 1, 1, 1}, true};
    desc.engines[0].outputs[0] = {side, side, outputs, {}, {}, false};
  }
  ~TinyModel() { ModelRunner_Destroy(&runner_); }

  // One that stays with this object.
  ModelRunner* MakeRunner(int modelId = 1) {
    EXPECT_EQ(ModelRunner_CreateFrom(modelId, desc, &runner_), 0);
    return runner_;
  }
  std::vector<float> Run(const std::vector<uint8_t>& image, int modelId = 1) {
    MakeRunner(modelId);
    std::vector<float> out(desc.outputWidth * desc.outputHeight * desc.outputChannels);
    EXPECT_EQ(ModelRunner_GetOutput(runner_, image.data(), out.data()), 0);
    return out;
  }

  ModelDesc desc;

 private:
  model model_;
  ModelRunner* runner_ = nullptr;
};

// Takes bright blue for people.
class BrightnessModel : public TinyModel {
 public:
  BrightnessModel() : TinyModel(OutputMode::kScores, 3, 2, {0, 0, 0, 0.02f, 0, 0}, {2, 0}, 16) {}
};
