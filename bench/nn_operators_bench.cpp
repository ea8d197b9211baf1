// The processor's operators, each as a network of one layer.
#include <benchmark/benchmark.h>

#include <cstring>

#include "net_builder.h"
#include "nn/core/image_layouts.h"
#include "nn/core/qeln.h"

namespace {

using Words = std::vector<std::pair<int, std::vector<int32_t>>>;  // by their first number

struct Layer {
  const char* name;
  uint32_t kind;
  std::vector<kelp_dims> inputs;
  uint32_t dtype = kelp_f32, layout = kelp_planar;
  Words words = {};
  kelp_dims weights = {0, 0, 0, 0, 0};
  uint32_t weight_layout = kelp_weights;
  int fast_scratch = 0;
};

std::vector<uint8_t> Values(size_t count, uint32_t dtype) {
  std::vector<uint8_t> data(count * (dtype & 15));
  uint32_t seed = 1;
  for (size_t i = 0; i < count; ++i) {
    seed = seed * 1664525 + 1013904223;
    const float value = static_cast<float>(seed >> 8) * 0x1p-23f - 1;
    const auto half = static_cast<uint16_t>((seed >> 16 & 0x83FF) | 0x3400);  // 0.25 to 0.5
    if (dtype == kelp_f32) std::memcpy(&data[4 * i], &value, 4);
    if (dtype == kelp_f16) std::memcpy(&data[2 * i], &half, 2);
    if (dtype == kelp_u8) data[i] = static_cast<uint8_t>(seed >> 24);
  }
  return data;
}

size_t Count(const kelp_dims& d) { return size_t(d.n) * d.c * d.h * d.w * d.d; }

void Run(benchmark::State& state, const Layer& layer) {
  net_builder net(300);
  if (layer.fast_scratch) net.use_fast_convolution(layer.fast_scratch);
  std::vector<net_builder::tensor> inputs;
  for (const kelp_dims& d : layer.inputs) {
    // Planes of one picture have layouts in a row.
    const auto plane = static_cast<uint32_t>(layer.layout == plane_y ? inputs.size() : 0);
    inputs.push_back(net.input(d, layer.dtype, layer.layout + plane));
  }
  std::vector<net_builder::constant> constants;
  if (layer.weights.n) {
    net_builder::constant weights;
    weights.dtype = layer.dtype;
    weights.dims = layer.weights;
    weights.layout = layer.weight_layout;
    // Transformed weights take up to four times the room.
    weights.data = Values(4 * Count(layer.weights), layer.dtype);
    constants.push_back(weights);
  }
  const auto output = net.add(layer.kind, inputs, 1, constants, [&](layer_words words) {
    for (const auto& [first, values] : layer.words) {
      for (size_t i = 0; i < values.size(); ++i) words.set(first + static_cast<int>(i), values[i]);
    }
  })[0];
  if (layer.layout == kelp_planar5) net.at(output).layout = kelp_planar5;
  net.output(output, layer.dtype, layer.layout == kelp_planar5 ? kelp_planar5 : kelp_planar);
  const model m = net.build();
  kelp_net* loaded = nullptr;
  if (QelN_load_model_nw(&loaded, m.graph.data(), m.graph_bytes(), m.weights.data(),
                         m.weights_bytes(), nullptr)) {
    state.SkipWithError("can't be loaded");
    return;
  }
  std::vector<std::vector<uint8_t>> data;
  for (size_t i = 0; i < inputs.size(); ++i) {
    data.push_back(Values(Count(layer.inputs[i]), layer.dtype));
    QelN_set_input_data(loaded, static_cast<uint32_t>(i), data.back().data());
  }
  int32_t dims[6] = {};
  const uint32_t rank = QelN_get_output_dims(loaded, 0, dims, 6);
  size_t count = 4;
  for (uint32_t i = 0; i < rank; ++i) count *= dims[i];
  std::vector<uint8_t> result(count);
  QelN_set_output_data(loaded, 0, result.data());
  if (const uint32_t status = QelN_forward(loaded, nullptr)) {
    state.SkipWithError(("status " + std::to_string(status)).c_str());
  }
  // The operator alone, without copies between the caller and the network.
  const kelp_ref ref = element(loaded, loaded->layers, 0);
  const kelp_ref op = object_at<kelp_layer>(loaded, ref)->op;
  const auto* type = type_of<kelp_op_type>(loaded, op);
  for (auto _ : state) benchmark::DoNotOptimize(type->run(loaded, op, ref));
  QelN_release(loaded);
}

// Words 12 to 24 of a convolution.
Words Window(int group, int outputs, int kernel, int stride, int dilation, int pad) {
  return {
      {12,
       {group, outputs, kernel, kernel, stride, stride, dilation, dilation, pad, pad, pad, pad}},
      {29, {1 << 20, 20 << 24}}};
}
Words Window3d(int outputs) {
  return {{12, {1, outputs, 3, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0}},
          {34, {1 << 20, 20 << 24}}};
}

// clang-format off
const Layer kLayers[] = {
    {"depthwise 3x3 dilated, 480 x 40x40", kind_convolution, {{1, 480, 40, 40, 1}}, kelp_f32, 0,
     Window(480, 480, 3, 1, 4, 4), {480, 1, 3, 3, 1}},
    {"depthwise 3x3, 480 x 40x40", kind_convolution, {{1, 480, 40, 40, 1}}, kelp_f32, 0,
     Window(480, 480, 3, 1, 1, 1), {480, 1, 3, 3, 1}},
    {"deconvolution 2x2 by 2, 64 to 64 x 80x80", kind_deconvolution, {{1, 64, 80, 80, 1}},
     kelp_f32, 0, Window(1, 64, 2, 2, 1, 0), {64, 64, 2, 2, 1}},
    {"3x3, 64 to 64 x 320x320", kind_convolution, {{1, 64, 320, 320, 1}}, kelp_f32, 0,
     Window(1, 64, 3, 1, 1, 1), {64, 64, 3, 3, 1}},
    {"1x1 u8, 64 to 64 x 320x320", kind_convolution, {{1, 64, 320, 320, 1}}, kelp_u8, 0,
     Window(1, 64, 1, 1, 1, 0), {64, 64, 1, 1, 1}},
    {"1x1, 1280 to 1000 x 1x1", kind_convolution, {{1, 1280, 1, 1, 1}}, kelp_f32, 0,
     Window(1, 1000, 1, 1, 1, 0), {1000, 1280, 1, 1, 1}},
    {"3x3 f16, 64 to 64 x 80x80", kind_convolution, {{1, 64, 80, 80, 1}}, kelp_f16, 0,
     Window(1, 64, 3, 1, 1, 1), {64, 64, 3, 3, 1}},
    {"1x1 f16, 64 to 64 x 80x80", kind_convolution, {{1, 64, 80, 80, 1}}, kelp_f16, 0,
     Window(1, 64, 1, 1, 1, 0), {64, 64, 1, 1, 1}},
    {"depthwise 3x3 f16, 64 x 80x80", kind_convolution, {{1, 64, 80, 80, 1}}, kelp_f16, 0,
     Window(64, 64, 3, 1, 1, 1), {64, 1, 3, 3, 1}},
    {"deconvolution 2x2 by 2 f16, 64 to 64 x 40x40", kind_deconvolution, {{1, 64, 40, 40, 1}},
     kelp_f16, 0, Window(1, 64, 2, 2, 1, 0), {64, 64, 2, 2, 1}},
    {"inner product f16, 1024 to 1000", kind_innerproduct, {{1, 1024, 1, 1, 1}}, kelp_f16, 0,
     {{10, {1000, 0, 1, 1000, 1, 1}}}, {1000, 1024, 1, 1, 1}},
    {"max pooling 3x3 by 2 f16, 64 x 80x80", kind_pooling, {{1, 64, 80, 80, 1}}, kelp_f16, 0,
     {{12, {3, 3, 2, 2}}}},
    {"bilinear resizing f16, 64 x 80x80 to 160x160", kind_resize_bilinear, {{1, 64, 80, 80, 1}},
     kelp_f16, 0, {{8, {0, 1, 160, 160}}}},
    {"relu f16, 64 x 80x80", kind_relu, {{1, 64, 80, 80, 1}}, kelp_f16},
    {"sum f16, 64 x 80x80", kind_eltwise, {{1, 64, 80, 80, 1}, {1, 64, 80, 80, 1}}, kelp_f16},
    {"3x3 u8, 64 to 64 x 80x80", kind_convolution, {{1, 64, 80, 80, 1}}, kelp_u8, 0,
     Window(1, 64, 3, 1, 1, 1), {64, 64, 3, 3, 1}},
    {"1x1 u8, 64 to 64 x 80x80", kind_convolution, {{1, 64, 80, 80, 1}}, kelp_u8, 0,
     Window(1, 64, 1, 1, 1, 0), {64, 64, 1, 1, 1}},
    {"sum u8, 64 x 160x160", kind_eltwise, {{1, 64, 160, 160, 1}, {1, 64, 160, 160, 1}}, kelp_u8, 0,
     {{9, {1 << 21, 1 << 21}}}},
    {"3x3x3, 16 to 16 x 16x64x64", kind_conv3d, {{1, 16, 64, 64, 16}}, kelp_f32, kelp_planar5,
     Window3d(16), {16, 16, 3, 3, 3}, 45},
    {"3x3x3 transformed, 16 to 16 x 16x64x64", kind_conv3d, {{1, 16, 64, 64, 16}},
     kelp_f32, kelp_planar5, Window3d(16), {16, 16, 3, 3, 3}, 44},
    {"3x3x3 u8, 16 to 16 x 16x64x64", kind_conv3d, {{1, 16, 64, 64, 16}}, kelp_u8, kelp_planar5,
     Window3d(16), {16, 16, 3, 3, 3}, 45},
    {"square root, 64 x 160x160", kind_math, {{1, 64, 160, 160, 1}}, kelp_f32, 0, {{8, {3}}}},
    {"tanh, 64 x 80x80", kind_tanh, {{1, 64, 80, 80, 1}}},
    {"sigmoid, 64 x 80x80", kind_sigmoid, {{1, 64, 80, 80, 1}}},
    {"soft-max of channels, 21 x 320x320", kind_softmax, {{1, 21, 320, 320, 1}}},
    {"largest channel, 21 x 320x320", kind_argmax, {{1, 21, 320, 320, 1}}, kelp_f32, 0, {{8, {1}}}},
    {"maximum mask, 21 x 320x320", kind_max_select, {{1, 21, 320, 320, 1}}},
    {"max pooling 3x3 by 2, 64 x 160x160", kind_pooling, {{1, 64, 160, 160, 1}}, kelp_f32, 0,
     {{12, {3, 3, 2, 2}}}},
    {"max pooling 3x3x3, 16 x 16x64x64", kind_pooling3d, {{1, 16, 64, 64, 16}},
     kelp_f32, kelp_planar5, {{12, {3, 3, 3, 1, 1, 1}}}},
    {"matrices 256 x 256 x 256", kind_matmul, {{1, 1, 256, 256, 1}, {1, 1, 256, 256, 1}}},
    {"matrices f16, 256 x 256 x 256", kind_matmul, {{1, 1, 256, 256, 1}, {1, 1, 256, 256, 1}},
     kelp_f16},
    {"NV21 to RGB, 1080p", kind_nv21_to_rgb, {{1, 2, 1080, 1920, 1}}, kelp_u8, 16},
    {"nearest crop of I420 to RGB, 1080p", kind_crop_i420_to_rgb,
     {{1, 1, 1080, 1920, 1}, {1, 1, 540, 960, 1}, {1, 1, 540, 960, 1}}, kelp_u8, plane_y,
     {{8, {0, 0, 1080, 1920, 0, 1, 960, 540}}}},
    {"RGB to NV21, 1080p", kind_rgb_to_nv21, {{1, 3, 1080, 1920, 1}}, kelp_u8},
    {"3x3 transformed, 64 to 64 x 80x80", kind_convolution, {{1, 64, 80, 80, 1}}, kelp_f32, 0,
     Window(1, 64, 3, 1, 1, 1), {64, 64, 3, 3, 1}, 38, 400000},
};
// clang-format on

const bool kRegistered = [] {
  for (const Layer& layer : kLayers) {
    benchmark::RegisterBenchmark(layer.name, [&layer](benchmark::State& s) {
      Run(s, layer);
    })->Unit(benchmark::kMillisecond);
  }
  return true;
}();

}  // namespace
