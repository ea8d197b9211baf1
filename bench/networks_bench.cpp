// The trained networks, and the convolutions that they spend their time in.
#include <benchmark/benchmark.h>

#include "model_reader.h"
#include "nn/core/qeln.h"
#include "nn/cpu/conv/planes.h"
#include "nn/cpu/vec.h"

namespace {

void RunNetwork(benchmark::State& state, const char* name) {
  const model m = read_model(MODELS_FOLDER, name);
  kelp_net* net = nullptr;
  if (QelN_load_model_nw(&net, m.graph.data(), m.graph_bytes(), m.weights.data(), m.weights_bytes(),
                         nullptr)) {
    state.SkipWithError("can't be loaded");
    return;
  }
  std::vector<float> input(3 * 320 * 320, 0.5f), output(2 * 320 * 320);
  QelN_set_input_data(net, 0, input.data());
  for (uint32_t i = 0; i < QelN_get_output_count(net); ++i) {
    QelN_set_output_data(net, i, output.data());
  }
  for (auto _ : state) benchmark::DoNotOptimize(QelN_forward(net, nullptr));
  QelN_release(net);
}
BENCHMARK_CAPTURE(RunNetwork, detector, "detector")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RunNetwork, landmark, "landmark")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RunNetwork, verify, "verify")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RunNetwork, portrait, "portrait")->Unit(benchmark::kMillisecond);

// What the processor can do at most: independent multiply-adds.
void PeakMultiplyAdds(benchmark::State& state) {
  vec_f32 sums[12];
  unrolled<12>([&](auto i) { sums[i] = vec_all(static_cast<float>(i)); });
  vec_f32 a = vec_all(0.999f), b = vec_all(0.001f);
  benchmark::DoNotOptimize(a);
  benchmark::DoNotOptimize(b);
  constexpr int rounds = 1000;
  for (auto _ : state) {
    for (int r = 0; r < rounds; ++r) {
      unrolled<12>([&](auto i) { sums[i] = vec_fma(sums[i], a, b); });
    }
    unrolled<12>([&](auto i) { benchmark::DoNotOptimize(sums[i]); });
  }
  state.counters["multiply-adds/s"] =
      benchmark::Counter(12.0 * rounds * vec_lanes, benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(PeakMultiplyAdds);

template <typename Element>
void Convolution(benchmark::State& state) {
  const int kernel = static_cast<int>(state.range(0)), channels = static_cast<int>(state.range(1));
  const int size = static_cast<int>(state.range(2)), stride = static_cast<int>(state.range(3));
  const bool depthwise = state.range(4);
  std::vector<Element> input(channels * size * size, Element(1)), output(input.size());
  std::vector<Element> weights(kernel * kernel * channels * channels, Element(1));
  std::vector<conv_bias<Element>> bias(channels);
  conv_args<Element> a = {};
  a.input = input.data();
  a.output = output.data();
  a.weights = weights.data();
  a.bias = bias.data();
  a.in_channels = a.out_channels = channels;
  a.in_h = a.in_w = size;
  a.out_h = a.out_w = size / stride;
  a.in_row = size;
  a.out_row = a.out_w;
  a.in_plane = size * size;
  a.out_plane = a.out_h * a.out_w;
  a.kernel_h = a.kernel_w = kernel;
  a.stride_h = a.stride_w = stride;
  a.dilation_h = a.dilation_w = 1;
  a.pad_top = a.pad_left = kernel / 2;
  a.depthwise = depthwise;
  const int32_t one = 1, zero = 0;
  a.quantised = {&one, &one, &zero, false, 0};
  std::vector<char> scratch(conv_scratch_bytes(a));
  for (auto _ : state) {
    convolve(a, scratch.data());
    benchmark::DoNotOptimize(output.data());
    benchmark::ClobberMemory();
  }
  state.counters["multiply-adds/s"] =
      benchmark::Counter(static_cast<double>(kernel) * kernel * channels *
                             (depthwise ? 1 : channels) * a.out_h * a.out_w,
                         benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(Convolution<float>)
    ->ArgNames({"kernel", "channels", "size", "stride", "depthwise"})
    ->Args({3, 64, 80, 1, 0})
    ->Args({1, 64, 80, 1, 0})
    ->Args({3, 64, 80, 2, 0})
    ->Args({3, 64, 20, 1, 0})
    ->Args({3, 64, 80, 1, 1})
    ->Args({3, 64, 80, 2, 1});
BENCHMARK(Convolution<uint8_t>)->Args({3, 64, 80, 1, 0})->Args({1, 64, 80, 1, 0});
BENCHMARK(Convolution<f16>)->Args({3, 64, 80, 1, 0});

}  // namespace
