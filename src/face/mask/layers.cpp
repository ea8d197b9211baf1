#include "face/mask/layers.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "image/result.h"
#include "platform/memory.h"

namespace {

// Waking other threads costs more than a small product.
int Multiply(TaskExecutor* executor, const float* A, const float* B, float* D, int M, int K,
             int N) {
  constexpr int64_t kWorthSharing = 4 << 20;
  const bool shared = executor && int64_t{M} * K * N >= kWorthSharing;
  return shared ? Exec_Sgemm(executor, A, B, D, M, K, N) : SgemmBand(D, A, B, M, K, N);
}

void AddBias(float* blob, const float* bias, int channels, int64_t plane) {
  for (int c = 0; c < channels; ++c) {
    for (int64_t i = 0; i < plane; ++i) blob[c * plane + i] += bias[c];
  }
}

// A kernel moving over a picture of width x height in steps; each step is a cell of the
// grid.
struct Sweep {
  int width, height;
  int gridWidth, gridHeight;
  int kW, kH, padW, padH, strideW, strideH;

  // Calls visit(cell, pixel) for the pixel under the kernel's point (kx, ky) at each
  // step, in order. Points outside the picture are left out.
  template <typename Visit>
  void ForCells(int kx, int ky, Visit visit) const {
    for (int oy = 0; oy < gridHeight; ++oy) {
      const int y = oy * strideH - padH + ky;
      if (y < 0 || y >= height) continue;
      for (int ox = 0; ox < gridWidth; ++ox) {
        const int x = ox * strideW - padW + kx;
        if (x >= 0 && x < width) visit(oy * gridWidth + ox, y * width + x);
      }
    }
  }
};

// Each result is reduce(forValues), where forValues(f) calls f for what its window covers.
template <typename Reduce>
void Pool(const float* in, int inW, int inH, int channels, float* out, int kW, int kH, int strideW,
          int strideH, int padW, int padH, Reduce reduce) {
  const int outW = PooledSize(inW, kW, strideW, padW), outH = PooledSize(inH, kH, strideH, padH);
  for (int c = 0; c < channels; ++c, in += int64_t{inW} * inH) {
    for (int oy = 0; oy < outH; ++oy) {
      const int y = oy * strideH - padH;
      for (int ox = 0; ox < outW; ++ox) {
        const int x = ox * strideW - padW;
        *out++ = reduce([&](auto take) {
          for (int i = std::max(y, 0); i < std::min(y + kH, inH); ++i) {
            for (int j = std::max(x, 0); j < std::min(x + kW, inW); ++j) take(in[i * inW + j]);
          }
        });
      }
    }
  }
}

}  // namespace

void Seg_InputFromBGR(const uint8_t* src, int width, int height, int rowBytes, float* dst,
                      float mean) {
  for (int c = 0; c < 3; ++c) {
    for (int y = 0; y < height; ++y) {
      const uint8_t* row = src + int64_t{y} * rowBytes + c;
      for (int x = 0; x < width; ++x) *dst++ = static_cast<float>(row[3 * x]) - mean;
    }
  }
}

void Seg_InputFromBGRMeanImage(const uint8_t* src, int width, int height, int rowBytes,
                               const float* mean, float* dst) {
  Seg_InputFromBGR(src, width, height, rowBytes, dst, 0);
  for (int64_t i = 0; i < int64_t{3} * width * height; ++i) dst[i] -= mean[i];
}

int Seg_Convolution(TaskExecutor* executor, const float* in, int inW, int inH, int inC, int group,
                    const float* weights, const float* bias, int kW, int kH, int padW, int padH,
                    int strideW, int strideH, float* out, int outC) {
  const int outW = (inW + 2 * padW - kW) / strideW + 1;
  const int outH = (inH + 2 * padH - kH) / strideH + 1;
  const int rows = inC * kH * kW, columns = outW * outH;
  const Scratch<float> matrix(int64_t{rows} * columns);
  if (!matrix) return QHDR_ERR_NO_MEMORY;
  std::fill_n(matrix.get(), int64_t{rows} * columns, 0.0f);
  const Sweep sweep = {inW, inH, outW, outH, kW, kH, padW, padH, strideW, strideH};
  for (int r = 0; r < rows; ++r) {
    const float* plane = in + int64_t{r / (kH * kW)} * inW * inH;
    float* row = matrix.get() + int64_t{r} * columns;
    sweep.ForCells(r % kW, r / kW % kH, [&](int cell, int pixel) { row[cell] = plane[pixel]; });
  }
  const int M = outC / group, K = rows / group;
  for (int g = 0; g < group; ++g) {
    QHDR_TRY(Multiply(executor, weights + int64_t{g} * M * K,
                      matrix.get() + int64_t{g} * K * columns, out + int64_t{g} * M * columns, M, K,
                      columns));
  }
  if (bias) AddBias(out, bias, outC, columns);
  return QHDR_OK;
}

int Seg_Deconvolution(TaskExecutor* executor, const float* in, int inW, int inH, int inC, int group,
                      const float* weights, const float* bias, int kW, int kH, int padW, int padH,
                      int strideW, int strideH, float* out, int outC) {
  const int outW = (inW - 1) * strideW + kW - 2 * padW;
  const int outH = (inH - 1) * strideH + kH - 2 * padH;
  const int rows = outC * kH * kW, columns = inW * inH;
  const Scratch<float> matrix(int64_t{rows} * columns);
  if (!matrix) return QHDR_ERR_NO_MEMORY;
  const int M = rows / group, K = inC / group;
  for (int g = 0; g < group; ++g) {
    QHDR_TRY(Multiply(executor, weights + int64_t{g} * M * K, in + int64_t{g} * K * columns,
                      matrix.get() + int64_t{g} * M * columns, M, K, columns));
  }
  const int64_t plane = int64_t{outW} * outH;
  std::fill_n(out, outC * plane, 0.0f);
  const Sweep sweep = {outW, outH, inW, inH, kW, kH, padW, padH, strideW, strideH};
  for (int r = 0; r < rows; ++r) {
    float* to = out + r / (kH * kW) * plane;
    const float* row = matrix.get() + int64_t{r} * columns;
    sweep.ForCells(r % kW, r / kW % kH, [&](int cell, int pixel) { to[pixel] += row[cell]; });
  }
  AddBias(out, bias, outC, plane);
  return QHDR_OK;
}

int Seg_InnerProduct(TaskExecutor* executor, const float* in, int K, float* out, int N,
                     const float* weights, const float* bias) {
  QHDR_TRY(Multiply(executor, in, weights, out, 1, K, N));
  for (int j = 0; j < N; ++j) out[j] += bias[j];
  return QHDR_OK;
}

void Seg_BatchNorm(const float* in, int width, int height, int channels, const float* mean,
                   const float* variance, const float* factor, float* out) {
  const int64_t plane = int64_t{width} * height;
  const float share = *factor == 0 ? 0 : 1 / *factor;
  for (int c = 0; c < channels; ++c) {
    const float deviation = std::sqrt(std::fma(share, variance[c], 0.001f));
    const float centre = share * mean[c];
    for (int64_t i = c * plane; i < (c + 1) * plane; ++i) out[i] = (in[i] - centre) / deviation;
  }
}

void Seg_Scale(const float* in, int width, int height, int channels, const float* gamma,
               const float* beta, float* out) {
  const int64_t plane = int64_t{width} * height;
  for (int c = 0; c < channels; ++c) {
    const float factor = gamma[c], offset = beta[c];
    for (int64_t i = c * plane; i < (c + 1) * plane; ++i) out[i] = std::fma(in[i], factor, offset);
  }
}

void Seg_ReLU(const float* in, float* out, int width, int height, int channels) {
  const int64_t count = int64_t{width} * height * channels;
  for (int64_t i = 0; i < count; ++i) out[i] = in[i] > 0 ? in[i] : 0;
}

void Seg_MaxPool(const float* in, int inW, int inH, int channels, float* out, int kW, int kH,
                 int strideW, int strideH, int padW, int padH) {
  Pool(in, inW, inH, channels, out, kW, kH, strideW, strideH, padW, padH, [](auto forValues) {
    float largest = std::numeric_limits<float>::lowest();
    forValues([&](float value) { largest = value > largest ? value : largest; });
    return largest;
  });
}

void Seg_AvePool(const float* in, int inW, int inH, int channels, float* out, int kW, int kH,
                 int strideW, int strideH, int padW, int padH) {
  Pool(in, inW, inH, channels, out, kW, kH, strideW, strideH, padW, padH, [](auto forValues) {
    float sum = 0;
    int count = 0;
    forValues([&](float value) {
      sum += value;
      ++count;
    });
    return count == 0 ? 0 : sum / static_cast<float>(count);
  });
}

void Seg_LRN(const float* in, int width, int height, int channels, float* out, int size,
             float alpha, float beta, float k) {
  const int64_t plane = int64_t{width} * height;
  const float share = alpha / static_cast<float>(size);
  for (int64_t i = 0; i < plane; ++i) {
    const auto square = [&](int c) {
      return c < 0 || c >= channels ? 0 : in[c * plane + i] * in[c * plane + i];
    };
    const int first = -((size - 1) / 2);
    float scale = k;
    for (int j = 0; j < size; ++j) scale = std::fma(share, square(first + j), scale);
    for (int c = 0; c < channels; ++c) {
      if (c > 0) {
        scale = std::fma(share, square(first + c + size - 1), scale);
        scale = std::fma(-share, square(first + c - 1), scale);
      }
      out[c * plane + i] = static_cast<float>(std::pow(scale, -double{beta})) * in[c * plane + i];
    }
  }
}

void Seg_Concat(const float* src, int height, int width, int channels, float* dst, int* offset) {
  const int count = height * width * channels;
  std::copy_n(src, count, dst + *offset);
  *offset += count;
}
