// The portrait network on OpenCL devices, and the share of each kernel. The machine's
// driver poses as a phone's GPU: one that keeps tensors in buffers, one with images.
#include <benchmark/benchmark.h>

#include <chrono>
#include <string>

#include "model_reader.h"
#include "nn/core/catalogue.h"
#include "nn/core/layers.h"
#include "nn/core/qeln.h"
#include "nn/opencl/runtime.h"
#include "support/test_driver.h"

namespace {

// Layers of one name run the same kernels.
std::string NameOf(const kelp_net* net, kelp_ref layer, const kelp_layer_type& type) {
  if (type.kind != kind_convolution) return type.name;
  const kelp_window_params& w = layer_params<kelp_conv_params>(net, layer).window;
  return (w.group > 1 ? "depthwise " : "convolution ") + std::to_string(w.kernel_h) + "x" +
         std::to_string(w.kernel_w) + " s" + std::to_string(w.stride_h) + " d" +
         std::to_string(w.dilation_h);
}

void Portrait(benchmark::State& state, bool images, uint32_t dtype) {
  Driver().deviceVendor = images ? "QUALCOMM" : "ARM";
  Driver().deviceVersion = images ? "OpenCL 3.0 Adreno(TM) 740" : "OpenCL 3.0";
  const model m = read_model(MODELS_FOLDER, "portrait", kelp_device_opencl, dtype);
  kelp_net* net = nullptr;
  if (QelN_load_model_nw(&net, m.graph.data(), m.graph_bytes(), m.weights.data(), m.weights_bytes(),
                         nullptr)) {
    return state.SkipWithError("can't be loaded");
  }
  std::vector<float> input(3 * 320 * 320, 0.5f), output(2 * 320 * 320);
  QelN_set_input_type(net, 0, kelp_f32);
  QelN_set_output_type(net, 0, kelp_f32);
  QelN_set_input_data(net, 0, input.data());
  QelN_set_output_data(net, 0, output.data());
  benchmark::DoNotOptimize(QelN_forward(net, nullptr));  // compiles
  for (auto _ : state) benchmark::DoNotOptimize(QelN_forward(net, nullptr));

  // Once more, waiting after each layer.
  for (const kelp_u32_array* list : layer_lists(net)) {
    for (uint32_t i = 0; i < list->count; ++i) {
      const kelp_ref layer = element(net, *list, i);
      const kelp_ref op = object_at<kelp_layer>(net, layer)->op;
      const auto start = std::chrono::steady_clock::now();
      const bool done = type_of<kelp_op_type>(net, op)->run(net, op, layer) == kelp_ok &&
                        ocl_runtime::get().finish();
      if (!done) return state.SkipWithError("a layer fails");
      const auto* type = type_of<kelp_layer_type>(net, layer);
      state.counters[NameOf(net, layer, *type) + " ms"] +=
          std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
              .count();
    }
  }
  QelN_release(net);
}
// Most of the time is the device's.
void CountAllThreads(benchmark::internal::Benchmark* b) {
  b->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
}
BENCHMARK_CAPTURE(Portrait, buffers, false, kelp_f32)->Apply(CountAllThreads);
BENCHMARK_CAPTURE(Portrait, images, true, kelp_f32)->Apply(CountAllThreads);
BENCHMARK_CAPTURE(Portrait, buffers_half, false, kelp_f16)->Apply(CountAllThreads);

}  // namespace
