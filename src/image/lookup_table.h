// Replaces every sample by the table entry that it selects.
#pragma once

#include <cstdint>

#include "image/image.h"

// dst(x, y) = lut[src(x, y)]; dst may be src. The table has 256 entries and the
// pitches are in bytes.
void AdjustImgByTable(const uint8_t* src, int width, int height, int srcPitch, uint8_t* dst,
                      int dstPitch, const uint8_t* lut);

// The same for samples of 0 to 2^bits - 1, read as unsigned; higher ones select
// the last of the 2^bits entries. Without `bits` every sample must have an
// entry. Pitches are in samples.
void AdjustImgByTable(const int16_t* src, int width, int height, int srcPitch, int16_t* dst,
                      int dstPitch, const uint16_t* lut, int bits = 16);

// Sends the luma of a two-plane 4:2:0 image through the table and scales each
// chroma pair's distance from grey by the gain of its block's upper left luma
// sample: k = 0 keeps the chroma, k = 1 applies the full gain. Both images have
// one size and may be the same. An odd last column or row of dst stays as it was.
void AdjustImgByTable_I420(const Image* src, Image* dst, const uint8_t* lut, float k);

// The same for 16-bit samples that hold `bits` bits; higher samples count as
// 2^bits - 1.
void AdjustImgByTable_P010(const Image* src, Image* dst, const uint16_t* lut, float k, int bits);
