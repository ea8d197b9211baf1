#include "face/area_resize.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "image/image.h"
#include "platform/memory.h"

namespace {

template <typename Byte>
struct Pixels {
  Byte* data;
  int64_t pitch;
  int width, height;
  Byte* row(int y) const { return data + y * pitch; }
};
using Picture = Pixels<const uint8_t>;
using Target = Pixels<uint8_t>;

// How many source pixels one output pixel covers.
struct Scales {
  double x, y;
  double inverseX, inverseY;
};

uint8_t Truncate(float value) { return static_cast<uint8_t>(std::clamp(value, 0.0f, 255.0f)); }

// Whole blocks of pixels become one.
void ShrinkByWhole(const Picture& src, const Target& dst, int fx, int fy, int channels) {
  const float share = 1.0f / static_cast<float>(fx * fy);
  const bool rounds = fx == 2 && fy == 2 && channels != 2;
  for (int y = 0; y < dst.height; ++y) {
    uint8_t* to = dst.row(y);
    const int rows = std::min(fy, src.height - y * fy);
    if (rows <= 0) {
      std::fill_n(to, dst.width * channels, uint8_t{0});
      continue;
    }
    for (int x = 0; x < dst.width; ++x) {
      const int columns = std::min(fx, src.width - x * fx);
      for (int c = 0; c < channels; ++c) {
        int sum = 0;
        for (int i = 0; i < rows; ++i) {
          const uint8_t* from = src.row(y * fy + i) + x * fx * channels + c;
          for (int j = 0; j < columns; ++j) sum += from[j * channels];
        }
        const bool whole = rows == fy && columns == fx;
        const auto total = static_cast<float>(sum);
        to[x * channels + c] =
            whole && rounds
                ? static_cast<uint8_t>((sum + 2) >> 2)
                : Truncate(whole ? total * share
                                 : total / static_cast<float>(std::max(rows * columns, 1)));
      }
    }
  }
}

// Part of an output sample that comes from one source sample.
struct Share {
  int from, to;
  float weight;
};

// The shares of a row or column of samples, at most two for each source sample.
int FindShares(int srcSize, int dstSize, double scale, Share* shares) {
  constexpr double kSmallest = 1e-3;
  int count = 0;
  for (int d = 0; d < dstSize; ++d) {
    const double begin = d * scale, end = begin + scale;
    const double cell = std::min(scale, srcSize - begin);
    const int last = std::min(static_cast<int>(std::floor(end)), srcSize - 1);
    const int first = std::min(static_cast<int>(std::ceil(begin)), last);
    if (first - begin > kSmallest) {
      shares[count++] = {first - 1, d, static_cast<float>((first - begin) / cell)};
    }
    for (int s = first; s < last; ++s) shares[count++] = {s, d, static_cast<float>(1.0 / cell)};
    if (end - last > kSmallest) {
      shares[count++] = {last, d,
                         static_cast<float>(std::min(std::min(end - last, 1.0), cell) / cell)};
    }
  }
  return count;
}

int Shrink(const Picture& src, const Target& dst, const Scales& scales, int channels) {
  const int samples = dst.width * channels;
  const Scratch<Share> columns(2 * src.width + dst.width);
  const Scratch<Share> rows(2 * src.height + dst.height);
  const Scratch<float> line(samples), sum(samples);
  if (!columns || !rows || !line || !sum) return QHDR_ERR_NO_MEMORY;
  const int columnCount = FindShares(src.width, dst.width, scales.x, columns.get());
  const int rowCount = FindShares(src.height, dst.height, scales.y, rows.get());
  const auto store = [&](int y) {
    for (int i = 0; i < samples; ++i) dst.row(y)[i] = Truncate(sum[i]);
  };
  std::fill_n(sum.get(), samples, 0.0f);
  for (int r = 0; r < rowCount; ++r) {
    const Share& row = rows[r];
    if (r > 0 && row.to != rows[r - 1].to) {
      store(rows[r - 1].to);
      std::fill_n(sum.get(), samples, 0.0f);
    }
    std::fill_n(line.get(), samples, 0.0f);
    const uint8_t* from = src.row(row.from);
    for (int i = 0; i < columnCount; ++i) {
      const Share& column = columns[i];
      for (int c = 0; c < channels; ++c) {
        line[column.to * channels + c] +=
            column.weight * static_cast<float>(from[column.from * channels + c]);
      }
    }
    for (int i = 0; i < samples; ++i) sum[i] += row.weight * line[i];
  }
  if (rowCount > 0) store(rows[rowCount - 1].to);
  return QHDR_OK;
}

// Two neighbours and their weights, which add up to 2048.
struct Blend {
  int first;
  int16_t a, b;
};

Blend FindBlend(int d, double scale, double inverse) {
  const int first = static_cast<int>(std::floor(d * scale));
  auto f = static_cast<float>((d + 1) - (first + 1) * inverse);
  f = f <= 0 ? 0 : f - std::floor(f);
  return {first, static_cast<int16_t>((1 - f) * 2048), static_cast<int16_t>(f * 2048)};
}

int Enlarge(const Picture& src, const Target& dst, const Scales& scales, int channels) {
  const int samples = dst.width * channels;
  const Scratch<Blend> columns(dst.width);
  const Scratch<int32_t> lines(2 * int64_t{samples});
  if (!columns || !lines) return QHDR_ERR_NO_MEMORY;
  for (int x = 0; x < dst.width; ++x) {
    columns[x] = FindBlend(x, scales.x, scales.inverseX);
    if (columns[x].first >= src.width - 1) columns[x] = {src.width - 1, 2048, 0};
  }
  // The two source rows in use, each interpolated along its length once.
  int held[2] = {-1, -1};
  const auto line = [&](int y) -> const int32_t* {
    const int row = std::clamp(y, 0, src.height - 1), slot = row & 1;
    int32_t* to = lines.get() + slot * int64_t{samples};
    if (held[slot] == row) return to;
    held[slot] = row;
    const uint8_t* from = src.row(row);
    for (int x = 0; x < dst.width; ++x) {
      const Blend& at = columns[x];
      const int next = at.first + 1 < src.width ? channels : 0;
      for (int c = 0; c < channels; ++c) {
        const uint8_t* sample = from + at.first * channels + c;
        to[x * channels + c] = sample[0] * at.a + sample[next] * at.b;
      }
    }
    return to;
  };
  for (int y = 0; y < dst.height; ++y) {
    const Blend at = FindBlend(y, scales.y, scales.inverseY);
    const int32_t* upper = line(at.first);
    const int32_t* lower = line(at.first + 1);
    uint8_t* to = dst.row(y);
    for (int i = 0; i < samples; ++i) {
      to[i] = static_cast<uint8_t>(
          ((at.a * (upper[i] >> 4) >> 16) + (at.b * (lower[i] >> 4) >> 16) + 2) >> 2);
    }
  }
  return QHDR_OK;
}

}  // namespace

int ResizeAreaU8(const uint8_t* src, int64_t srcPitch, int srcWidth, int srcHeight, uint8_t* dst,
                 int64_t dstPitch, int dstWidth, int dstHeight, int channels) {
  const Picture from = {src, srcPitch, srcWidth, srcHeight};
  const Target to = {dst, dstPitch, dstWidth, dstHeight};
  const double inverseX = static_cast<double>(dstWidth) / srcWidth;
  const double inverseY = static_cast<double>(dstHeight) / srcHeight;
  const Scales scales = {1.0 / inverseX, 1.0 / inverseY, inverseX, inverseY};
  if (scales.x < 1 || scales.y < 1) return Enlarge(from, to, scales, channels);
  const long fx = std::lround(scales.x), fy = std::lround(scales.y);
  constexpr double kEpsilon = std::numeric_limits<double>::epsilon();
  if (std::abs(scales.x - static_cast<double>(fx)) < kEpsilon &&
      std::abs(scales.y - static_cast<double>(fy)) < kEpsilon) {
    ShrinkByWhole(from, to, static_cast<int>(fx), static_cast<int>(fy), channels);
    return QHDR_OK;
  }
  return Shrink(from, to, scales, channels);
}
