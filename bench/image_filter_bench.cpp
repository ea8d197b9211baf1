// Tables, histograms and filters on 12-megapixel planes. The copy at the top is
// what the others are measured against.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>

#include "image/box_filter.h"
#include "image/clahe.h"
#include "image/extremum_filter.h"
#include "image/guided_filter.h"
#include "image/histogram.h"
#include "image/lookup_table.h"
#include "image/plane_ops.h"
#include "image/rank_filter.h"
#include "support/test_plane.h"

namespace {

constexpr int kWidth = 4000, kHeight = 3000;

template <typename T>
TestPlane<T>& Source() {
  static TestPlane<T> plane = TestPlane<T>(kWidth, kHeight, 0).FillNoise(1, 256);
  return plane;
}
template <typename T>
TestPlane<T>& Target() {
  static TestPlane<T> plane(kWidth, kHeight, 0);
  return plane;
}

// Runs the operation and counts the bytes that it reads and writes.
template <typename T, typename Operation>
void Measure(benchmark::State& state, Operation operation) {
  T* src = Source<T>().data();
  T* dst = Target<T>().data();
  for (auto _ : state) {
    operation(src, dst);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * int64_t{kWidth} * kHeight * 2 * sizeof(T));
}

void MemoryCopy(benchmark::State& state) {
  Measure<uint8_t>(state, [](auto* src, auto* dst) { std::memcpy(dst, src, kWidth * kHeight); });
}
BENCHMARK(MemoryCopy)->UseRealTime();

void Table(benchmark::State& state) {
  uint8_t lut[256];
  for (int i = 0; i < 256; ++i) lut[i] = static_cast<uint8_t>(255 - i);
  Measure<uint8_t>(state, [&](auto* src, auto* dst) {
    AdjustImgByTable(src, kWidth, kHeight, kWidth, dst, kWidth, lut);
  });
}
BENCHMARK(Table)->UseRealTime();

void Recolour(benchmark::State& state) {
  uint8_t lut[256];
  for (int i = 0; i < 256; ++i) lut[i] = static_cast<uint8_t>(255 - i);
  TestImage frame(kWidth, kHeight, QVL_PAF_NV12, 0);
  frame.FillNoise(1, 256);
  Measure<uint8_t>(state, [&](auto*, auto*) {
    if (AdjustNVByBGRLuts(frame.get(), frame.get(), lut, lut, lut)) std::abort();
  });
}
BENCHMARK(Recolour)->UseRealTime();

void Histogram(benchmark::State& state) {
  uint32_t hist[256];
  Measure<uint8_t>(state,
                   [&](auto* src, auto*) { CalcHist(src, kWidth, kHeight, kWidth, hist, 1); });
}
BENCHMARK(Histogram)->UseRealTime();

void Dilate(benchmark::State& state) {
  Measure<uint8_t>(state,
                   [](auto*, auto* dst) { DilateMask(dst, kWidth, kWidth, kHeight, 8, nullptr); });
}
BENCHMARK(Dilate)->UseRealTime();

void Box(benchmark::State& state) {
  const int r = static_cast<int>(state.range(0));
  Measure<uint8_t>(state, [=](auto* src, auto* dst) {
    benchmark::DoNotOptimize(BoxFilterU8(src, dst, kWidth, kHeight, kWidth, kWidth, r, nullptr, 1));
  });
}
BENCHMARK(Box)->Arg(1)->Arg(8)->Arg(64)->UseRealTime();

void Maximum(benchmark::State& state) {
  const int r = static_cast<int>(state.range(0));
  Measure<uint8_t>(state, [=](auto* src, auto* dst) {
    if (maxfilter_radius(src, dst, kWidth, kHeight, kWidth, r)) std::abort();
  });
}
BENCHMARK(Maximum)->Arg(1)->Arg(8)->Arg(24)->UseRealTime();

void Guided(benchmark::State& state) {
  Measure<int16_t>(state, [](auto* src, auto* dst) {
    benchmark::DoNotOptimize(
        GuidedFilter16(src, src, dst, kWidth, kHeight, kWidth, kWidth, kWidth, 8, nullptr, 4));
  });
}
BENCHMARK(Guided)->UseRealTime();

void Median(benchmark::State& state) {
  Measure<float>(state, [](auto* src, auto* dst) {
    if (medianfilter_5x5(src, dst, kWidth, kHeight, kWidth, 0)) std::abort();
  });
}
BENCHMARK(Median)->UseRealTime();

void LocalContrast(benchmark::State& state) {
  TestPlane<uint8_t> protection(kWidth / 4, kHeight / 4, 0);
  Image mask = {};
  mask.width = kWidth / 4;
  mask.height = kHeight / 4;
  mask.plane[0] = protection.data();
  mask.pitch[0] = protection.pitch();
  Measure<uint16_t>(state, [&](auto* src, auto* dst) {
    Image in = {};
    in.width = kWidth;
    in.height = kHeight;
    in.plane[0] = reinterpret_cast<uint8_t*>(src);
    in.pitch[0] = 2 * kWidth;
    Image out = in;
    out.plane[0] = reinterpret_cast<uint8_t*>(dst);
    benchmark::DoNotOptimize(CLAHE(&in, &out, &mask, 2, 10, 4));
  });
}
BENCHMARK(LocalContrast)->UseRealTime();

}  // namespace
