// Downscaling, upscaling, conversions and resizes of 12-megapixel frames, next to a
// plain copy of a frame.
#include <benchmark/benchmark.h>

#include <cstring>

#include "image/convert.h"
#include "image/downscale.h"
#include "image/upscale.h"
#include "support/test_plane.h"

namespace {

constexpr int kWidth = 4000;
constexpr int kHeight = 3000;
constexpr int64_t kPixels = int64_t{kWidth} * kHeight;

void CopyFrame(benchmark::State& state) {
  TestPlane<uint8_t> src(kWidth, kHeight, 0), dst(kWidth, kHeight, 0);
  for (auto _ : state) {
    std::memcpy(dst.data(), src.data(), kPixels);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * kPixels);
}
BENCHMARK(CopyFrame);

// Counts the bytes of the source rows that are read.
void Downscale(benchmark::State& state) {
  const int factor = static_cast<int>(state.range(0));
  const uint32_t srcFormat = static_cast<uint32_t>(state.range(1));
  TestImage src(kWidth, kHeight, srcFormat, 0);
  TestImage dst(DownscaledSize(kWidth, factor), DownscaledSize(kHeight, factor),
                static_cast<uint32_t>(state.range(2)), 0);
  for (auto _ : state) {
    if (DownscaleImage(src.get(), dst.get(), factor, nullptr) != QHDR_OK) std::abort();
    benchmark::ClobberMemory();
  }
  const int lumaRows = factor == 2 ? kHeight : kHeight / 2;
  const int chromaRows = dst->plane[1] ? kHeight / factor * 2 : 0;
  state.SetBytesProcessed(state.iterations() * (lumaRows + chromaRows) * src->pitch[0]);
}
BENCHMARK(Downscale)
    ->ArgNames({"factor", "from", "to"})
    ->Args({2, QVL_PAF_GRAY, QVL_PAF_GRAY})
    ->Args({4, QVL_PAF_GRAY, QVL_PAF_GRAY})
    ->Args({4, QVL_PAF_NV12, QVL_PAF_YUV444P})
    ->Args({8, QVL_PAF_NV12, QVL_PAF_YUV444P})
    ->Args({4, QVL_PAF_P010_LSB, QVL_PAF_YUV444P});

void Upscale(benchmark::State& state) {
  const int s = static_cast<int>(state.range(0));
  TestPlane<uint8_t> src(kWidth >> s, kHeight >> s, 0), dst(kWidth, kHeight, 0);
  src.FillNoise(1, 256);
  for (auto _ : state) {
    ScaleCopyPlane(dst.data(), kWidth, kHeight, dst.pitch(), src.data(), src.width(), src.height(),
                   src.pitch(), nullptr, s);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * kPixels);
}
BENCHMARK(Upscale)->ArgName("shift")->Arg(1)->Arg(2)->Arg(3)->Arg(4);

}  // namespace
