// Whole fusions of a 12-megapixel burst, with the time of each step beside them.
#include <benchmark/benchmark.h>

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/engine.h"
#include "support/burst.h"
#include "support/hdr_scene.h"

namespace {

using Clock = std::chrono::steady_clock;

double MillisecondsSince(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

constexpr int kWidth = 4000, kHeight = 3000;

struct BurstKind {
  const char* name;
  int inputMode;
  int bitDepth;
  std::vector<float> ev;
  // Somebody who walks: on the wall, or in front of the window.
  double walkerX = 1200, walkerY = 1900, step = 100;
};

const BurstKind kBursts[] = {
    {"8bit_mode7_3frames", 7, 8, {0, -4, -2}},
    {"10bit_mode3_4frames", 3, 10, {0, -3, 1.5f, 0}},
    {"8bit_mode3_4frames", 3, 8, {0, -3, 1.5f, 0}},
    {"8bit_mode5_4frames", 5, 8, {0, -2, -4, 0}, 2300, 950, 300},
    {"8bit_mode4_2frames", 4, 8, {0, -3}},
    {"8bit_mode1_3frames", 1, 8, {0, -3, 1.5f}},
    {"10bit_mode4_2frames", 4, 10, {0, -3}},
};

std::unique_ptr<Burst> Render(const BurstKind& kind) {
  static const HdrScene scene(kWidth, kHeight);
  const uint32_t format = kind.bitDepth == 8 ? QVL_PAF_NV12 : QVL_PAF_P010_LSB;
  auto burst = std::make_unique<Burst>(kWidth, kHeight, format, kind.ev);
  for (int i = 0; i < burst->list.count; ++i) {
    scene.Render({.ev = kind.ev[i],
                  .shiftX = 9.0 * i,
                  .shiftY = -7.0 * i,
                  .noise = 1.5,
                  .noiseSeed = uint32_t(i + 1),
                  .object = true,
                  .objectX = kind.walkerX + kind.step * i,
                  .objectY = kind.walkerY},
                 burst->frame(i).get());
  }
  return burst;
}

int FuseOnce(Engine* engine, const BurstKind& kind, Burst* burst,
             std::map<std::string, double>* times) {
  for (int i = 0; i < burst->list.count; ++i) {
    QHDR_TRY(QHDR_InputFrame(engine, &burst->list.frames[i], i == 0, 0, burst->list.EV[i]));
  }
  QHDR_TRY(QHDR_SetInputMode(engine, kind.inputMode));
  const auto run = kind.bitDepth == 8 ? QHDR_Run : QHDR_Run_10Bit;
  return run(engine, burst->out.get(), 0,
             [&](const char* step, int, double milliseconds) { (*times)[step] += milliseconds; });
}

void BM_Fusion(benchmark::State& state, const BurstKind& kind) {
  Engine* engine = nullptr;
  if (QHDR_CreateEngine(&engine, 1) != QHDR_OK) return state.SkipWithError("no engine");
  const std::unique_ptr<Burst> burst = Render(kind);
  std::map<std::string, double> times;
  const auto start = Clock::now();
  int code = FuseOnce(engine, kind, burst.get(), &times);
  state.counters["first_run"] = MillisecondsSince(start);  // kernels and memory are new
  times.clear();
  for (auto _ : state) {
    if (code == QHDR_OK) code = FuseOnce(engine, kind, burst.get(), &times);
  }
  if (code != QHDR_OK) state.SkipWithError(("code " + std::to_string(code)).c_str());
  for (const auto& [step, time] : times) {
    state.counters[step] = benchmark::Counter(time, benchmark::Counter::kAvgIterations);
  }
  QHDR_DestroyEngine(engine);
}

const bool kRegistered = [] {
  for (const BurstKind& kind : kBursts) {
    benchmark::RegisterBenchmark(kind.name, BM_Fusion, kind)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
  }
  return true;
}();

}  // namespace
