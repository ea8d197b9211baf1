#include "merge/ghosts/luminance.h"

#include <cstdlib>

#include "image/gray_ops.h"

namespace {

constexpr int kBinLevels = 8;
constexpr int kBins = 256 / kBinLevels;

// What two exposures of the same pixels have to do with each other.
struct PairStatistics {
  uint32_t histA[256] = {};
  uint32_t histB[256] = {};
  int meanB[kBins] = {};  // of the pixels in each bin of A's levels; 0 without pixels
};

void Gather(const Image& a, const Image& b, const Rect& rect, PairStatistics* out) {
  int64_t sumB[256] = {};
  for (int y = rect.top; y < rect.bottom; ++y) {
    const uint8_t* rowA = Row<uint8_t>(a, 0, y);
    const uint8_t* rowB = Row<uint8_t>(b, 0, y);
    for (int x = rect.left; x < rect.right; ++x) {
      sumB[rowA[x]] += rowB[x];
      ++out->histA[rowA[x]];
      ++out->histB[rowB[x]];
    }
  }
  for (int bin = 0; bin < kBins; ++bin) {
    int64_t sum = 0, count = 0;
    for (int level = bin * kBinLevels; level < (bin + 1) * kBinLevels; ++level) {
      sum += sumB[level];
      count += out->histA[level];
    }
    if (count > 0) out->meanB[bin] = static_cast<int>((sum + count / 2) / count);
  }
}

uint32_t CountFrom(const uint32_t hist[256], int level) {
  uint32_t count = 0;
  for (; level < 256; ++level) count += hist[level];
  return count;
}

// The highest level at or above which more than `count` samples lie, or -1.
int LevelExceeding(const uint32_t hist[256], uint32_t count) {
  uint32_t total = 0;
  for (int level = 255; level >= 0; --level) {
    total += hist[level];
    if (total > count) return level;
  }
  return -1;
}

}  // namespace

int CalcLumTorrent(const Image* a, const Image* b, LumTorrent* out, int bits, const Rect* rect) {
  out->highLevel = 248 << (bits - 8);
  const Rect area = rect ? *rect : Rect{0, 0, a->width, a->height};
  PairStatistics pair;
  Gather(*a, *b, area, &pair);

  for (int bin = 0; bin < kBins; ++bin) {
    if (pair.meanB[bin] < 9) continue;
    out->darkLevel = kBinLevels * bin + kBinLevels / 2;
    out->darkMean = std::min(pair.meanB[bin], 16);
    break;
  }
  out->highMatch = LevelExceeding(pair.histB, CountFrom(pair.histA, out->highLevel));
  return QHDR_OK;
}

int CalcBinnedDiffMap(const Image* a, const Image* b, const Image* matched, Image* out,
                      BinnedDiff mode) {
  PairStatistics pair;
  Gather(*a, *b, {0, 0, a->width, a->height}, &pair);

  // From brightA on, b may clip; it is believed only below levelB.
  int brightA = 0, levelB = 0;
  for (int bin = kBins - 1; bin >= 0; --bin) {
    if (pair.meanB[bin] >= 250) continue;
    brightA = kBinLevels * bin;
    levelB = pair.meanB[std::max(bin - 1, 0)];
    break;
  }
  const int clippedA = LevelExceeding(pair.histA, CountFrom(pair.histB, 250));

  const auto difference = [=](int levelA, int level, int levelMatched) {
    const bool clips =
        (levelA >= brightA && level >= levelB) || (levelA >= clippedA && level > 250);
    return clips ? 0 : std::abs(levelA - levelMatched);
  };
  if (mode == BinnedDiff::kDifference) {
    MapPixels(out, difference, a, b, matched);
  } else {
    MapPixels(
        out,
        [=](int levelA, int level, int levelMatched) {
          return difference(levelA, level, levelMatched) > (levelA >> 3) + 8 ? 255 : 0;
        },
        a, b, matched);
  }
  return QHDR_OK;
}
