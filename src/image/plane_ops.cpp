#include "image/plane_ops.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "image/extremum_filter.h"
#include "image/for_pixels.h"
#include "image/vector_loop.h"

namespace {

// The product rounded half away from zero.
struct ScaleAndRound {
  explicit ScaleAndRound(float scale) : factor(std::abs(scale - 1) < 1e-6 ? 1 : scale) {}
  int32_t operator()(float value) const {
    return SaturateToInt(value * factor + (value >= 0 ? 0.5f : -0.5f));
  }
  float factor;
};

// The shorter of two distances, the other one measured `step` pixels further on.
uint8_t Nearer(uint8_t own, uint8_t other, uint8_t step) {
  const uint8_t limit = 255 - step;
  const uint8_t further = std::min(other, limit) + step;
  return std::min(own, further);
}

// Replaces each pixel of the area by its city-block distance to the nearest pixel that counts
// as foreground (or as background), if that is at most r; farther ones become more than r.
void MeasureDistances(uint8_t* area, int pitch, int width, int height, int r, bool toForeground) {
  for (int y = 0; y < height; ++y) {
    uint8_t* row = area + int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) row[x] = (row[x] != 0) == toForeground ? 0 : 255;
    if (y == 0) continue;
    for (int x = 0; x < width; ++x) row[x] = Nearer(row[x], row[x - pitch], 1);
  }
  for (int y = height - 1; y >= 0; --y) {
    uint8_t* row = area + int64_t{y} * pitch;
    if (y < height - 1) {
      for (int x = 0; x < width; ++x) row[x] = Nearer(row[x], row[x + pitch], 1);
    }
    // Each step doubles the reach. One pixel after the other would be no vector code.
    for (int step = 1; step <= r; step *= 2) {
      QHDR_VECTOR_LOOP
      for (int x = 0; x < width - step; ++x) row[x] = Nearer(row[x], row[x + step], step);
    }
    for (int step = 1; step <= r; step *= 2) {
      QHDR_VECTOR_LOOP
      for (int x = width - 1; x >= step; --x) row[x] = Nearer(row[x], row[x - step], step);
    }
  }
}

// Turns everything within r of the foreground into foreground, or everything
// within r of the background into background.
uint32_t Spread(uint8_t* data, int pitch, int width, int height, int r, const Rect* rect,
                bool foreground) {
  if (r < 1 || r > 253) return 0;
  const Rect area = rect ? *rect : Rect{0, 0, width, height};
  uint8_t* corner = data + int64_t{area.top} * pitch + area.left;
  MeasureDistances(corner, pitch, Width(area), Height(area), r, foreground);
  const uint8_t near = foreground ? 255 : 0;
  uint32_t changed = 0;
  for (int y = 0; y < Height(area); ++y) {
    uint8_t* row = corner + int64_t{y} * pitch;
    for (int x = 0; x < Width(area); ++x) {
      changed += row[x] >= 1 && row[x] <= r;
      row[x] = row[x] <= r ? near : static_cast<uint8_t>(~near);
    }
  }
  return changed;
}

}  // namespace

void AddPlaneS16(const int16_t* a, int pitchA, const int16_t* b, int pitchB, int16_t* dst,
                 int pitchDst, int width, int height) {
  ForPixels(
      width, height, [](int16_t p, int16_t q) { return p + q; }, PlaneView{dst, pitchDst},
      PlaneView{a, pitchA}, PlaneView{b, pitchB});
}

void SubPlaneS16(const int16_t* a, int pitchA, const int16_t* b, int pitchB, int16_t* dst,
                 int pitchDst, int width, int height) {
  ForPixels(
      width, height, [](int16_t p, int16_t q) { return p - q; }, PlaneView{dst, pitchDst},
      PlaneView{a, pitchA}, PlaneView{b, pitchB});
}

void AndMask(const uint8_t* a, int pitchA, const uint8_t* b, int pitchB, uint8_t* dst, int pitchDst,
             int width, int height) {
  ForPixels(
      width, height, [](uint8_t p, uint8_t q) { return p != 0 && q != 0 ? 255 : 0; },
      PlaneView{dst, pitchDst}, PlaneView{a, pitchA}, PlaneView{b, pitchB});
}

void AndNotMask(const uint8_t* a, int pitchA, const uint8_t* b, int pitchB, uint8_t* dst,
                int pitchDst, int width, int height) {
  ForPixels(
      width, height, [](uint8_t p, uint8_t q) { return p != 0 && q == 0 ? 255 : 0; },
      PlaneView{dst, pitchDst}, PlaneView{a, pitchA}, PlaneView{b, pitchB});
}

void MaxPlanes(const uint8_t* a, int pitchA, const uint8_t* b, int pitchB, uint8_t* dst,
               int pitchDst, int width, int height) {
  ForPixels(
      width, height, [](uint8_t p, uint8_t q) { return p > q ? p : q; }, PlaneView{dst, pitchDst},
      PlaneView{a, pitchA}, PlaneView{b, pitchB});
}

void ThresholdPlane(const uint8_t* src, int width, int height, int srcPitch, uint8_t* dst,
                    int dstPitch, int t) {
  ForPixels(
      width, height, [t](uint8_t v) { return v < t ? 0 : 255; }, PlaneView{dst, dstPitch},
      PlaneView{src, srcPitch});
}

void U8ToU16Shift(const uint8_t* src, int width, int height, int srcPitch, uint16_t* dst,
                  int dstPitch, int n) {
  ForPixels(
      width, height, [n](uint8_t v) { return v << n; }, PlaneView{dst, dstPitch},
      PlaneView{src, srcPitch});
}

void S16ShiftLeft(const int16_t* src, int width, int height, int srcPitch, int16_t* dst,
                  int dstPitch, int n) {
  ForPixels(
      width, height, [n](int16_t v) { return v << n; }, PlaneView{dst, dstPitch},
      PlaneView{src, srcPitch});
}

void S16ToU8RoundShift(const int16_t* src, int width, int height, int srcPitch, uint8_t* dst,
                       int dstPitch, int n) {
  const int half = 1 << (n - 1);
  ForPixels(
      width, height, [=](int16_t v) { return std::clamp((v + half) >> n, 0, 255); },
      PlaneView{dst, dstPitch}, PlaneView{src, srcPitch});
}

void S16RoundShiftClamp(const int16_t* src, int width, int height, int srcPitch, int16_t* dst,
                        int dstPitch, int16_t lo, int16_t hi, int n) {
  const int half = 1 << (n - 1);
  const auto round = [=](int16_t v) {
    const auto t = static_cast<int16_t>((v + half) >> n);
    return t > hi ? hi : t < lo ? lo : t;
  };
  ForPixels(width, height, round, PlaneView{dst, dstPitch}, PlaneView{src, srcPitch});
}

void FloatMapToInt(const float* src, int width, int height, int srcPitch, int32_t* dst,
                   int dstPitch, float factor) {
  const ScaleAndRound round(factor);
  for (int y = 0; y < height; ++y) {
    const float* in = src + int64_t{y} * srcPitch;
    int32_t* out = dst + int64_t{y} * dstPitch;
    QHDR_VECTOR_LOOP
    for (int x = 0; x < width; ++x) {
      float value;  // copied, since dst may hold integers in the very same place
      std::memcpy(&value, in + x, sizeof value);
      out[x] = round(value);
    }
  }
}

void FloatToU8(const float* src, int width, int height, int srcPitch, uint8_t* dst, int dstPitch,
               float factor) {
  const ScaleAndRound round(factor);
  ForPixels(
      width, height, [=](float v) { return std::clamp(round(v), 0, 255); },
      PlaneView{dst, dstPitch}, PlaneView{src, srcPitch});
}

void ScaleFloats(float* data, int count, float factor) {
  for (int i = 0; i < count; ++i) data[i] *= factor;
}

float SumFloats(const float* data, int count) {
  float sum = 0;
  for (int i = 0; i < count; ++i) sum += data[i];
  return sum;
}

uint32_t DilateMask(uint8_t* data, int pitch, int width, int height, int r, const Rect* rect) {
  return Spread(data, pitch, width, height, r, rect, true);
}

uint32_t ErodeMask(uint8_t* data, int pitch, int width, int height, int r, const Rect* rect) {
  return Spread(data, pitch, width, height, r, rect, false);
}

template <typename Sample>
void ReplicateOutsideRect(Sample* data, int width, int height, int pitch, const Rect* rect) {
  if (!rect || IsEmpty(*rect)) return;
  const auto row = [&](int y) { return data + int64_t{y} * pitch; };
  for (int y = rect->top; y < rect->bottom; ++y) {
    std::fill_n(row(y), rect->left, row(y)[rect->left]);
    std::fill_n(row(y) + rect->right, width - rect->right, row(y)[rect->right - 1]);
  }
  for (int y = 0; y < rect->top; ++y) std::copy_n(row(rect->top), width, row(y));
  for (int y = rect->bottom; y < height; ++y) std::copy_n(row(rect->bottom - 1), width, row(y));
}
template void ReplicateOutsideRect(uint8_t*, int, int, int, const Rect*);
template void ReplicateOutsideRect(uint16_t*, int, int, int, const Rect*);
template void ReplicateOutsideRect(int32_t*, int, int, int, const Rect*);

int MinFilter3x3InPlace(uint8_t* data, int width, int height, int pitch) {
  return FilterExtremum(Extremum::kMin, data, data, width, height, pitch, 1, 0);
}

int MaxFilter3x3InPlace(uint8_t* data, int width, int height, int pitch) {
  return FilterExtremum(Extremum::kMax, data, data, width, height, pitch, 1, 0);
}
