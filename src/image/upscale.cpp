#include "image/upscale.h"

#include <algorithm>
#include <cstring>

#include "platform/memory.h"

namespace {

// Where one row of the result lies between two source rows.
struct RowPair {
  const uint8_t* upper;
  const uint8_t* lower;
  int lowerWeight;  // of 2^s
};

// 2^s times the value between a and b, at `weight` of 2^s towards b.
inline uint32_t Mix(uint32_t a, uint32_t b, int weight, int s) {
  return a * ((1 << s) - weight) + b * weight;
}

uint8_t Pixel(const RowPair& rows, int x, int s) {
  const int k = x >> s;
  const uint32_t left = Mix(rows.upper[k], rows.lower[k], rows.lowerWeight, s);
  const uint32_t right = Mix(rows.upper[k + 1], rows.lower[k + 1], rows.lowerWeight, s);
  return static_cast<uint8_t>(Mix(left, right, x - (k << s), s) >> (2 * s));
}

// Fills the 2^s columns that belong to each of the source columns `begin` to `end` - 1.
// Up to s = 4 all values fit 16 bits.
template <int s>
void EnlargeColumns(RowPair rows, uint8_t* __restrict dst, int begin, int end) {
  constexpr int kChunk = 256;
  uint16_t mixed[kChunk + 1];
  for (; begin < end; begin += kChunk) {
    const int count = std::min(kChunk, end - begin);
    for (int i = 0; i <= count; ++i) {
      mixed[i] = static_cast<uint16_t>(
          Mix(rows.upper[begin + i], rows.lower[begin + i], rows.lowerWeight, s));
    }
    uint8_t* out = dst + (begin << s);
    for (int i = 0; i < count; ++i) {
      for (int weight = 0; weight < 1 << s; ++weight) {
        const auto sum = static_cast<uint16_t>(Mix(mixed[i], mixed[i + 1], weight, s));
        out[(i << s) + weight] = static_cast<uint8_t>(sum >> (2 * s));
      }
    }
  }
}

using ColumnFunction = void (*)(RowPair rows, uint8_t* dst, int begin, int end);
constexpr ColumnFunction kEnlargeColumns[] = {nullptr, EnlargeColumns<1>, EnlargeColumns<2>,
                                              EnlargeColumns<3>, EnlargeColumns<4>};
constexpr int kFastShifts = 4;

}  // namespace

void ScaleCopyPlane(uint8_t* dst, int dstWidth, int dstHeight, int dstPitch, const uint8_t* src,
                    int srcWidth, int srcHeight, int srcPitch, const Rect* rect, int s) {
  const Rect area = rect ? *rect : Rect{0, 0, dstWidth, dstHeight};
  if (s == 0) {
    const int64_t corner = area.left + int64_t{area.top} * srcPitch;
    CopyPlane(dst + area.left + int64_t{area.top} * dstPitch, dstPitch, src + corner, srcPitch,
              Width(area), Height(area));
    return;
  }
  // Columns from here on repeat the one before.
  const int end = std::min((srcWidth - 1) << s, area.right);
  const int firstWhole = (area.left + (1 << s) - 1) >> s;
  for (int y = area.top; y < area.bottom; ++y) {
    const int k = y >> s;
    const bool between = k > 0 && k < srcHeight - 1;
    const uint8_t* lower = src + int64_t{std::min(k, srcHeight - 1)} * srcPitch;
    const RowPair rows = {between ? lower - srcPitch : lower, lower, y - (k << s)};
    uint8_t* out = dst + int64_t{y} * dstPitch;
    int x = area.left;
    if (s <= kFastShifts && firstWhole < end >> s) {
      for (; x < firstWhole << s; ++x) out[x] = Pixel(rows, x, s);
      x = end >> s << s;
      kEnlargeColumns[s](rows, out, firstWhole, end >> s);
    }
    for (; x < end; ++x) out[x] = Pixel(rows, x, s);
    if (x < area.right) {
      std::memset(out + x, Pixel(rows, ((srcWidth - 1) << s) - 1, s), area.right - x);
    }
  }
}

namespace {

// Single precision, as the positions of some sizes depend on it.
void FillNearest(int* table, int dstSize, int srcSize) {
  const float scale = static_cast<float>(srcSize) / static_cast<float>(dstSize);
  for (int i = 0; i < dstSize; ++i) {
    const float position = scale * (static_cast<float>(i) + 0.5f) + 0.5f;
    table[i] = std::min(static_cast<int>(position), srcSize - 1);
  }
}

}  // namespace

int ResizeNearestU8(const uint8_t* src, int srcWidth, int srcHeight, int srcPitch, uint8_t* dst,
                    int dstWidth, int dstHeight, int dstPitch) {
  const Scratch<int> columns(dstWidth), rows(dstHeight);
  if (!columns || !rows) return QHDR_ERR_NO_MEMORY;
  FillNearest(columns.get(), dstWidth, srcWidth);
  FillNearest(rows.get(), dstHeight, srcHeight);
  for (int y = 0; y < dstHeight; ++y) {
    const uint8_t* from = src + int64_t{rows[y]} * srcPitch;
    uint8_t* to = dst + int64_t{y} * dstPitch;
    for (int x = 0; x < dstWidth; ++x) to[x] = from[columns[x]];
  }
  return QHDR_OK;
}
