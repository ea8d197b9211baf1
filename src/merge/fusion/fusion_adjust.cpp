#include "merge/fusion/fusion_adjust.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "image/downscale.h"
#include "merge/fusion/fusion_blend.h"
#include "merge/fusion/fusion_weights.h"
#include "platform/memory.h"

namespace {

constexpr int kDeciles = 10;
constexpr int kAdjustLevels = 4;

int ToLuma12(int value) { return std::clamp(value, 0, kLuma12Entries - 1); }

// The values that occur in a plane, and how often.
struct Distribution {
  int min = 4096;
  int max = -4096;
  int32_t* counts = nullptr;

  void Cover(int value) {
    min = std::min(min, value);
    max = std::max(max, value);
  }
  int Size() const { return max - min + 1; }

  // knots[k] is the first value, up to `last`, with more than k tenths of the samples
  // at or below it; two knots never share one. What isn't reached is the maximum.
  void FindDeciles(int samples, int last, int knots[kDeciles + 1]) const {
    std::fill_n(knots, kDeciles + 1, max);
    knots[0] = min;
    int seen = 0;
    int k = 1;
    for (int value = min; value <= last && k < kDeciles; ++value) {
      seen += counts[value - min];
      if (seen > k * (samples / kDeciles)) knots[k++] = value;
    }
  }
};

// The brightness that the fused level should have at a pixel: the reference frame's,
// and towards its highlights more and more of the fused one.
int Target(int fused, int reference) {
  if (reference < 3328) return reference;
  if (reference > 3839) return (fused + reference) >> 1;
  return ((reference - 3328) * fused + (4352 - reference) * reference + 512) >> 10;
}

// Maps the deciles `from` onto `to`, in between along lines. The table starts at from[0].
void FillDecileMap(const int from[kDeciles + 1], const int to[kDeciles + 1], int16_t* map) {
  for (int k = 1; k <= kDeciles; ++k) {
    if (from[k] == from[k - 1]) {
      map[from[k] - from[0]] = static_cast<int16_t>(to[k]);
      continue;
    }
    const double length = from[k] - from[k - 1] + 0.000001;
    const auto slope = static_cast<float>((to[k] - to[k - 1]) / length);
    const auto offset = static_cast<float>((from[k] * to[k - 1] - to[k] * from[k - 1]) / length);
    for (int value = from[k - 1]; value <= from[k]; ++value) {
      map[value - from[0]] = static_cast<int16_t>(slope * static_cast<float>(value) + offset);
    }
  }
}

// Weights of the fused level and its matched copy.
void WeighAdjusted(const AdjustTables& tables, const Image& map, const BlendLevel& level) {
  for (int y = 0; y < level.height; ++y) {
    const uint8_t* keep = Row<uint8_t>(map, 0, y);
    for (int x = 0; x < level.width; ++x) {
      const int fused = ToLuma12(level.Luma(0).row(y)[x]);
      const int matched = ToLuma12(level.Luma(1).row(y)[x]);
      const int m = keep[x];
      int a = tables.matched[matched];
      int b = tables.fused[fused];
      if (m != 0) {
        a = (tables.portrait[matched] * m + (256 - m) * a + 128) >> 8;
        b = ((kFullWeight - a) * m + (256 - m) * b + 128) >> 8;
      }
      StorePair(a, b, a + b, &level.Weight(1).row(y)[x], &level.Weight(0).row(y)[x]);
    }
  }
}

// Blends level 0 through coarser ones of its own; all others only give room.
void BlendPyramid(const BlendLevel (&levels)[kAdjustLevels]) {
  for (int l = 1; l < kAdjustLevels; ++l) {
    for (int i = 0; i < 2; ++i) {
      PyrDownRows<5>(levels[l - 1].Luma(i), levels[l].Luma(i), 0, levels[l].height);
      PyrDownRows<5>(levels[l - 1].Weight(i), levels[l].Weight(i), 0, levels[l].height);
    }
  }
  BlendCoarsest(levels[kAdjustLevels - 1]);
  for (int l = kAdjustLevels - 2; l >= 0; --l) BlendOnto(levels[l + 1], levels[l]);
}

}  // namespace

LevelRange MeasureLevelRange(const int16_t* level, int width, int height, int pitch,
                             float overPower) {
  int negative = 0;
  int over = 0;
  int64_t excess = 0;
  for (int y = 0; y < height; ++y) {
    const int16_t* row = level + int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) {
      negative += row[x] < 0;
      over += row[x] >= 4096;
      excess += row[x] >= 4096 ? row[x] - 4095 : 0;
    }
  }
  const float below = static_cast<float>(negative) / static_cast<float>(width * height);
  const float above =
      over == 0 ? 0 : static_cast<float>(excess) / (static_cast<float>(over) * 4095.0f);
  const float a = std::pow(below, 0.8f);
  const float b = std::pow(std::min(above, 0.1f), overPower);
  return {static_cast<int>(256.0f * (1.0f - a - b) + 0.5f),
          static_cast<int>(4095.0f * std::pow(below, 0.7f) + 0.5f)};
}

void ApplyLevelRange(LevelRange range, int16_t* level, int width, int height, int pitch) {
  if (range.gain == 256 && range.offset == 0) return;
  for (int y = 0; y < height; ++y) {
    int16_t* row = level + int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) {
      row[x] = static_cast<int16_t>(range.offset + ((row[x] * range.gain + 128) >> 8));
    }
  }
}

int MatchFusedToReference(const int16_t* fused, const int16_t* reference, int16_t* matched,
                          int width, int height, int pitch) {
  Distribution source;
  Distribution target;
  for (int y = 0; y < height; ++y) {
    const int64_t row = int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) {
      matched[row + x] = static_cast<int16_t>(Target(fused[row + x], reference[row + x]));
      source.Cover(fused[row + x]);
      target.Cover(matched[row + x]);
    }
  }

  const int size = source.Size() + target.Size();
  Scratch<int32_t> counts(size);
  Scratch<int16_t> map(source.Size());
  if (!counts || !map) return QHDR_ERR_NO_MEMORY;
  std::fill_n(counts.get(), size, 0);
  source.counts = counts.get();
  target.counts = source.counts + source.Size();
  for (int y = 0; y < height; ++y) {
    const int64_t row = int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) {
      ++source.counts[fused[row + x] - source.min];
      ++target.counts[matched[row + x] - target.min];
    }
  }

  int from[kDeciles + 1];
  int to[kDeciles + 1];
  source.FindDeciles(width * height, source.max - 1, from);
  target.FindDeciles(width * height, target.max, to);
  FillDecileMap(from, to, map.get());
  for (int y = 0; y < height; ++y) {
    const int64_t row = int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) matched[row + x] = map[fused[row + x] - source.min];
  }
  return QHDR_OK;
}

void PullToReference(int16_t* plane, const int16_t* reference, const Image& map, int width,
                     int height, int pitch) {
  for (int y = 0; y < height; ++y) {
    const int64_t row = int64_t{y} * pitch;
    const uint8_t* keep = Row<uint8_t>(map, 0, y);
    for (int x = 0; x < width; ++x) {
      plane[row + x] = static_cast<int16_t>(
          (keep[x] * reference[row + x] + (256 - keep[x]) * plane[row + x] + 128) >> 8);
    }
  }
}

void BuildAdjustTables(AdjustTables* tables) {
  for (int i = 0; i < kLuma12Entries; ++i) {
    const float x = static_cast<float>(i) / kLuma12Entries;
    tables->matched[i] = x <= 0.75f ? kFullWeight : GaussWeight(x, 0.75f, 0.09765625f);
    tables->fused[i] = x >= 0.75f ? kFullWeight : GaussWeight(x, 0.75f, 0.19882813f);
    tables->portrait[i] = x <= 0.875f ? kFullWeight : GaussWeight(x, 0.875f, 0.19882813f);
  }
  for (int i = kLuma12Entries - 128; i < kLuma12Entries; ++i) {
    for (int16_t* table : {tables->matched, tables->portrait}) {
      table[i] = static_cast<int16_t>(((kLuma12Entries - i) * table[i] + 64) / 128);
    }
  }
}

void BuildToneTable(const QHDR_PARAMS& params, uint16_t table[kLuma12Entries]) {
  const double brighten = 0.014 * std::clamp(params.brightness, -100, 100);
  const double contrast = 0.005 * std::clamp(params.contrast, -100, 100);
  const double gamma = brighten >= 0 ? 1 + brighten : 1 / (1 - brighten);
  const double toe = std::pow(0.018, gamma) / 0.018;  // a line up to 0.018, then a power
  for (int i = 0; i < kLuma12Entries; ++i) {
    const double x = (4095 - i) / 4096.0;
    const double y = x <= 0.018 ? toe * x : std::pow(x, gamma);
    const int value = 4095 - std::min(static_cast<int>(4095 * y + 0.5), 4095);
    const bool bright = value > 2047;
    const int move = static_cast<int>(contrast * (1024 - std::abs(value - (bright ? 3072 : 1024))));
    table[i] = static_cast<uint16_t>(bright ? value + move : value - move);
  }
}

int AdjustLuminance(const QHDR_FUSION_CTX& ctx, const PlaneView<int16_t>& fused,
                    const PlaneView<int16_t>& reference) {
  const int width = fused.width;
  const int height = fused.height;
  const int pitch = fused.pitch;
  ImageGuard map;
  QHDR_TRY(CreateImage(map.out(), width, height, QVL_PAF_GRAY));
  QHDR_TRY(DownscaleImage(ctx.refMapImage, map.get(), 1 << (kAdjLevel - ctx.mapShift), nullptr));

  // Each level holds luma and weights of the fused plane and its matched copy; the fused
  // plane itself is the finest one's first luma.
  BlendLevel levels[kAdjustLevels] = {{width, height, pitch, 2, {}, {}}};
  size_t samples = size_t{4} * pitch * height;
  for (int l = 1; l < kAdjustLevels; ++l) {
    const int levelWidth = NextLevelSize(levels[l - 1].width);
    levels[l] = {levelWidth, NextLevelSize(levels[l - 1].height), levelWidth, 2, {}, {}};
    samples += size_t{4} * levelWidth * levels[l].height;
  }
  Scratch<int16_t> planes(samples);
  Scratch<AdjustTables> tables(1);
  if (!planes || !tables) return QHDR_ERR_NO_MEMORY;
  int16_t* next = planes.get();
  for (BlendLevel& level : levels) {
    for (int16_t** plane : {&level.luma[0], &level.luma[1], &level.weight[0], &level.weight[1]}) {
      *plane = next;
      next += size_t(level.pitch) * level.height;
    }
  }
  levels[0].luma[0] = fused.data;

  int16_t* matched = levels[0].luma[1];
  QHDR_TRY(MatchFusedToReference(fused.data, reference.data, matched, width, height, pitch));
  PullToReference(matched, reference.data, *map, width, height, pitch);
  BuildAdjustTables(tables.get());
  WeighAdjusted(*tables.get(), *map, levels[0]);
  BlendPyramid(levels);

  uint16_t tone[kLuma12Entries];
  BuildToneTable(ctx.params, tone);
  for (int y = 0; y < height; ++y) {
    const uint8_t* keep = Row<uint8_t>(*map, 0, y);
    for (int x = 0; x < width; ++x) {
      const int value = ToLuma12(levels[0].Blended().row(y)[x]);
      fused.row(y)[x] =
          static_cast<int16_t>((keep[x] * value + (256 - keep[x]) * tone[value] + 128) >> 8);
    }
  }
  return QHDR_OK;
}
