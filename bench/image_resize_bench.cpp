// Downscaling, upscaling, conversions and resizes of 12-megapixel frames, next to a
// plain copy of a frame.
#include <benchmark/benchmark.h>

#include <cstring>

#include "image/convert.h"
#include "image/downscale.h"
#include "image/rect_resize.h"
#include "image/upscale.h"
#include "support/test_plane.h"

namespace {

constexpr int kWidth = 4000;
constexpr int kHeight = 3000;
constexpr int64_t kPixels = int64_t{kWidth} * kHeight;

void Copy(benchmark::State& state) {
  const int64_t bytes = state.range(0) * 1000000;
  TestPlane<uint8_t> src(1000, static_cast<int>(bytes / 1000), 0);
  TestPlane<uint8_t> dst(1000, static_cast<int>(bytes / 1000), 0);
  for (auto _ : state) {
    std::memcpy(dst.data(), src.data(), bytes);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK(Copy)->ArgName("megabytes")->Arg(6)->Arg(12)->Arg(18)->Arg(36);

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

void Convert(benchmark::State& state, void (*convert)(const Image*, Image*), uint32_t from,
             uint32_t to) {
  TestImage src(kWidth, kHeight, from, 0), dst(kWidth, kHeight, to, 0);
  src.FillNoise(1, 256);
  for (auto _ : state) {
    convert(src.get(), dst.get());
    benchmark::ClobberMemory();
  }
  int64_t bytes = 0;
  for (int k = 0; k < 3 && src->plane[k]; ++k) bytes += src.bytes(k).height() * src->pitch[k];
  state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK_CAPTURE(Convert, YUV444ToBGR24, YUV444ToBGR24, QVL_PAF_YUV444P, QVL_PAF_BGR24);
BENCHMARK_CAPTURE(Convert, NV12ToBGR24, NV12ToBGR24, QVL_PAF_NV12, QVL_PAF_BGR24);
BENCHMARK_CAPTURE(Convert, YUV444ToNV21, YUV444ToNV21, QVL_PAF_YUV444P, QVL_PAF_NV21);
BENCHMARK_CAPTURE(Convert, SwapUVOrder, SwapUVOrder, QVL_PAF_NV12, QVL_PAF_NV21);
BENCHMARK_CAPTURE(Convert, P010MsbToLsb, P010MsbToLsb, QVL_PAF_P010_MSB, QVL_PAF_P010_LSB);

// Enlarges 90 % of a frame to the whole.
void CropResize(benchmark::State& state) {
  const auto format = static_cast<uint32_t>(state.range(0));
  TestImage src(kWidth, kHeight, format, 0), dst(kWidth, kHeight, format, 0);
  src.FillNoise(1, 256);
  for (auto _ : state) {
    Rect rect = {kWidth / 20, kHeight / 20, kWidth - kWidth / 20, kHeight - kHeight / 20};
    if (ImageResizeBasedRect(src.get(), dst.get(), &rect) != QHDR_OK) {
      std::abort();
    }
  }
  state.SetBytesProcessed(state.iterations() * kHeight * dst->pitch[0] * 3 / 2);
}
BENCHMARK(CropResize)->ArgName("format")->Arg(QVL_PAF_NV12)->Arg(QVL_PAF_P010_LSB)->UseRealTime();

}  // namespace
