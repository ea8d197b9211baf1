// Where two exposures of one scene can be compared: the ranges in which the
// darker one is black or the brighter one clips.
#pragma once

#include <cstdint>

#include "image/image.h"

// How the levels of the normal exposure (A) and of the low one (B) relate. A
// pixel is too dark to judge when B < darkMean and A < darkLevel, and clipped
// when B >= highMatch and A >= highLevel.
struct _tag_QHDR_LUMTORRENT {
  int32_t darkLevel;
  int32_t darkMean;   // at most 16
  int32_t highLevel;  // 248, on the scale of the sample depth
  int32_t highMatch;  // B's level for A's highLevel; -1 when there is none
};
using LumTorrent = _tag_QHDR_LUMTORRENT;

// A normal and a low exposure of one scene.
struct ExposurePair {
  const Image* normal;
  const Image* low;
  LumTorrent levels;
  int scene;  // scene type, 0 to 2
};

// Measures the record over a rectangle inside both images (null: all of `a`);
// plane 0 is read, one byte a sample. Where B is black everywhere, darkLevel and
// darkMean keep their values. `bits` is the depth of the statistics, 8 or more.
// Allocates nothing and returns 0.
[[nodiscard]] int CalcLumTorrent(const Image* a, const Image* b, LumTorrent* out, int bits,
                                 const Rect* rect);

enum class BinnedDiff {
  kDifference,  // 0 to 255
  kMask         // 255 where the difference is too large for the pixel's brightness
};

// How far `a` is from a brighter exposure `b`, leaving out what clips in b.
// `matched` is b brought to a's brightness. All are equally large; plane 0
// counts, and `out` may be `matched`. Allocates nothing and returns 0.
[[nodiscard]] int CalcBinnedDiffMap(const Image* a, const Image* b, const Image* matched,
                                    Image* out, BinnedDiff mode);
