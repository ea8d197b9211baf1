// Tone steps between the levels of the exposure fusion's collapse. The GPU
// fusion runs them on the host as well. Planes hold 12-bit luma in signed
// 16-bit samples; pitches count samples.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "merge/fusion/fusion.h"
#include "merge/fusion/pyramid.h"

// Levels with fewer samples keep their range.
constexpr int kMinRangeSamples = 101;

constexpr int kLuma12Entries = 4096;

// Brings a level that overshoots back into range: v becomes
// offset + ((v * gain + 128) >> 8). Gain 256 and offset 0 change nothing.
struct LevelRange {
  int gain;
  int offset;
};
// overPower: how strongly samples above the range lower the gain.
LevelRange MeasureLevelRange(const int16_t* level, int width, int height, int pitch,
                             float overPower = 0.8f);
void ApplyLevelRange(LevelRange range, int16_t* level, int width, int height, int pitch);

// Gives `fused` the brightness distribution of a target between it and the
// reference, and writes the result into `matched`. One pitch for all planes.
// Returns 0 or 4.
[[nodiscard]] int MatchFusedToReference(const int16_t* fused, const int16_t* reference,
                                        int16_t* matched, int width, int height, int pitch);

// Moves `plane` towards the reference, all the way where the 8-bit map is 256.
void PullToReference(int16_t* plane, const int16_t* reference, const Image& map, int width,
                     int height, int pitch);

// Weights, 4096 for full, by 12-bit luma.
struct AdjustTables {
  int16_t matched[kLuma12Entries];
  int16_t fused[kLuma12Entries];
  int16_t portrait[kLuma12Entries];  // for the matched plane inside portraits
};
void BuildAdjustTables(AdjustTables* tables);

// The tone curve for the caller's brightness and contrast over 12-bit luma.
void BuildToneTable(const QHDR_PARAMS& params, uint16_t table[kLuma12Entries]);

// The whole adjustment on the CPU: moves the fused level towards the reference
// frame's, in `fused`. Returns 0 or the code of a failed step, with it unchanged.
[[nodiscard]] int AdjustLuminance(const QHDR_FUSION_CTX& ctx, const PlaneView<int16_t>& fused,
                                  const PlaneView<int16_t>& reference);
