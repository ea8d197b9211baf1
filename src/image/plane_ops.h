// Small operations on bare planes: arithmetic, conversions between sample types,
// masks and borders.
//
// Pitches count samples of their plane. Masks hold 0 for background and any
// other value for foreground; 255 is written. A destination may be one of the
// sources when their samples have the same size. Sizes below 1 do nothing.
#pragma once

#include <cstdint>

#include "image/image.h"

// Converts to an integer, toward zero. Values outside its range give the nearest
// end and NaN gives 0, on every processor; a plain cast doesn't promise that.
inline int32_t SaturateToInt(float value) {
  constexpr float kEnd = 2147483648.0f;
  // Selections instead of branches, so that loops over pixels stay vector code.
  const float number = value == value ? value : 0.0f;
  const float inside = number < kEnd ? number : 0.0f;
  const int32_t result = static_cast<int32_t>(inside > -kEnd ? inside : -kEnd);
  return number < kEnd ? result : INT32_MAX;
}

// Rounds half away from zero, with the same ends.
inline int32_t RoundToInt(float value) {
  return SaturateToInt(value + (value >= 0 ? 0.5f : -0.5f));
}

// dst = a + b and dst = a - b, wrapping around in 16 bits.
void AddPlaneS16(const int16_t* a, int pitchA, const int16_t* b, int pitchB, int16_t* dst,
                 int pitchDst, int width, int height);
void SubPlaneS16(const int16_t* a, int pitchA, const int16_t* b, int pitchB, int16_t* dst,
                 int pitchDst, int width, int height);

// Foreground where a and b are, and where a is and b isn't.
void AndMask(const uint8_t* a, int pitchA, const uint8_t* b, int pitchB, uint8_t* dst, int pitchDst,
             int width, int height);
void AndNotMask(const uint8_t* a, int pitchA, const uint8_t* b, int pitchB, uint8_t* dst,
                int pitchDst, int width, int height);

// dst = the larger of a and b.
void MaxPlanes(const uint8_t* a, int pitchA, const uint8_t* b, int pitchB, uint8_t* dst,
               int pitchDst, int width, int height);

// dst = 0 where src is below t, else 255.
void ThresholdPlane(const uint8_t* src, int width, int height, int srcPitch, uint8_t* dst,
                    int dstPitch, int t);

// dst = src << n, kept to 16 bits.
void U8ToU16Shift(const uint8_t* src, int width, int height, int srcPitch, uint16_t* dst,
                  int dstPitch, int n);
void S16ShiftLeft(const int16_t* src, int width, int height, int srcPitch, int16_t* dst,
                  int dstPitch, int n);

// dst = src / 2^n, rounded and clamped to 0..255 or lo..hi; n is at least 1.
void S16ToU8RoundShift(const int16_t* src, int width, int height, int srcPitch, uint8_t* dst,
                       int dstPitch, int n);
void S16RoundShiftClamp(const int16_t* src, int width, int height, int srcPitch, int16_t* dst,
                        int dstPitch, int16_t lo, int16_t hi, int n);

// dst = src * factor, rounded half away from zero. FloatToU8 clamps to 0..255;
// FloatMapToInt saturates, and its dst may be the buffer of src.
void FloatMapToInt(const float* src, int width, int height, int srcPitch, int32_t* dst,
                   int dstPitch, float factor);
void FloatToU8(const float* src, int width, int height, int srcPitch, uint8_t* dst, int dstPitch,
               float factor);

void ScaleFloats(float* data, int count, float factor);
// Adds up in index order.
float SumFloats(const float* data, int count);

// Grows and shrinks the foreground inside the rectangle (null: the whole plane)
// by the city-block distance r, and leaves 0 and 255 there. Nothing outside the
// rectangle counts or changes. Returns how many pixels changed sides. With r
// outside 1..253 nothing changes.
uint32_t DilateMask(uint8_t* data, int pitch, int width, int height, int r, const Rect* rect);
uint32_t ErodeMask(uint8_t* data, int pitch, int width, int height, int r, const Rect* rect);

// Gives every pixel outside the rectangle the value of the nearest one inside.
// A null or empty rectangle does nothing. Samples are uint8_t, uint16_t or int32_t.
template <typename Sample>
void ReplicateOutsideRect(Sample* data, int width, int height, int pitch, const Rect* rect);

// The smallest or largest value of each 3x3 neighbourhood, edges repeated. Return 0, or 4
// with the plane as it was.
[[nodiscard]] int MinFilter3x3InPlace(uint8_t* data, int width, int height, int pitch);
[[nodiscard]] int MaxFilter3x3InPlace(uint8_t* data, int width, int height, int pitch);
