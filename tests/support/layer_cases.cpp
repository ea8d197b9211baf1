#include "support/layer_cases.h"

#include "support/small_nets.h"

namespace {

constexpr kelp_dims kOdd = {2, 5, 5, 7, 1}, kEven = {2, 5, 5, 8, 1};

std::vector<float> Weights(int count) {
  std::vector<float> values(count);
  for (int i = 0; i < count; ++i) values[i] = static_cast<float>(i * 7 % 11 - 5) / 16;
  return values;
}

std::vector<LayerCase> Activations() {
  const auto number = [](int word, float value) {
    return [=](layer_words words) { words.set(word, value); };
  };
  std::vector<LayerCase> cases = {
      SimpleCase("relu", kind_relu, {kOdd}), SimpleCase("relu6", 34, {kEven}),
      SimpleCase("sigmoid", 11, {kOdd}),     SimpleCase("tanh", 43, {kOdd}),
      SimpleCase("hardswish", 52, {kOdd}),   SimpleCase("elu", 109, {kOdd}, number(8, 0.5f)),
  };
  for (int function = 0; function < 7; ++function) {
    LayerCase math = SimpleCase("math " + std::to_string(function), 46, {kOdd},
                                [=](layer_words words) { words.set(8, function).set(9, 1.5f); });
    math.offset = 4;
    math.scale = 1;
    if (function == 0) math.types = LayerCase::floats;  // too wide a range for bytes
    cases.push_back(math);
  }
  return cases;
}

LayerCase Convolution(std::string name, kelp_dims in, ConvolutionSetup setup) {
  const int inputs = in.c / setup.group;
  return {std::move(name),
          {in},
          [=](net_builder& net, const LayerCase::Tensors& x) {
            const auto weights =
                Weights(setup.out_channels * inputs * setup.kernel_h * setup.kernel_w);
            return LayerCase::Tensors{
                AddConvolution(net, x[0], setup, weights, Weights(setup.out_channels))};
          },
          LayerCase::floats};
}

std::vector<LayerCase> Convolutions() {
  return {
      Convolution("1 x 1", kOdd, {.out_channels = 6}),
      Convolution("3 x 3", kOdd,
                  {.out_channels = 6, .kernel_h = 3, .kernel_w = 3, .activation = 1}),
      Convolution("3 x 3 with pads and strides", kEven,
                  {.out_channels = 6,
                   .kernel_h = 3,
                   .kernel_w = 3,
                   .stride = 2,
                   .pads = {1, 1, 2, 1},
                   .activation = 2}),
      Convolution("2 x 3 spread", kEven,
                  {.out_channels = 3, .kernel_h = 2, .kernel_w = 3, .dilation = 2}),
      Convolution(
          "depthwise", kOdd,
          {.out_channels = 5, .kernel_h = 3, .kernel_w = 3, .group = 5, .pads = {1, 1, 1, 1}}),
      Convolution("grouped", {2, 6, 5, 7, 1},
                  {.out_channels = 4,
                   .kernel_h = 3,
                   .kernel_w = 3,
                   .group = 2,
                   .pads = {1, 0, 0, 1},
                   .activation = 1}),
  };
}

}  // namespace

LayerCase SimpleCase(std::string name, uint32_t kind, std::vector<kelp_dims> inputs,
                     std::function<void(layer_words)> configure,
                     std::vector<net_builder::constant> constants) {
  return {std::move(name), std::move(inputs), [=](net_builder& net, const LayerCase::Tensors& x) {
            return net.add(kind, x, 1, constants, configure);
          }};
}

std::vector<LayerFamily> AllLayerFamilies() {
  return {{"Activations", Activations()}, {"Convolutions", Convolutions()}};
}
