// Conversions between pixel formats: YUV to BGR, chroma layouts, 10-bit layouts.
//
// Images are of one size and already of the formats named; the format field isn't
// changed. Widths are even. A last row without chroma of its own uses the chroma
// row above.
#pragma once

#include "image/image.h"

// Full-range BT.601, clamped. From 0x604, and from 0x801 or 0x802, to 0x201.
void YUV444ToBGR24(const Image* src, Image* dst);
void NV12ToBGR24(const Image* src, Image* dst);
// The same from 0xF02 to 0x1102, with `bits` bits a sample.
void YUV16ToBGR48(const Image* src, Image* dst, int bits);

// 0x604 to 0x802; each chroma pair is the rounded mean of 2 x 2 pixels.
void YUV444ToNV21(const Image* src, Image* dst);

// 0x801 to 0x802, or back.
void SwapUVOrder(const Image* src, Image* dst);

// 0xF01 to 0xF02 and back; dst may be src.
void P010MsbToLsb(const Image* src, Image* dst);
void P010LsbToMsb(const Image* src, Image* dst);
