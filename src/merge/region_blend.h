// Repairs one ghost rectangle of a normal or a low exposure from the other one.
//
// Every task fills `out`, an image of the rectangle's size and the repaired
// frame's format. It first copies the frame's own pixels there, so that pasting
// the image back is harmless after a failure too. Frames and masks are only read;
// tasks for several rectangles may run at once. Each returns 0, 4 or the code of
// a failed step.
//   normal, low  0x801 or 0x802, 0xF02 for the _10Bit forms, with even sides
//   ghostMask    as large as the frames; plane 0 counts
//   rect         edges on even pixels, at least 32 x 32
//   bits         sample depth, 10
#pragma once

#include <cstdint>

#include "image/image.h"
#include "merge/luminance.h"

// Repair the normal frame from the low one.
[[nodiscard]] int High_BlendNormImgRect(const Image* normal, const Image* low,
                                        const Image* ghostMask, Image* out, Rect rect,
                                        LumTorrent lum);
[[nodiscard]] int High_BlendNormImgRect_10Bit(const Image* normal, const Image* low,
                                              const Image* ghostMask, Image* out, Rect rect,
                                              LumTorrent lum, int bits);

// The same, leaving the normal frame alone where `keepMask` (gray, as large as the
// frames) is bright.
[[nodiscard]] int High_BlendNormImgRectMask(const Image* normal, const Image* low,
                                            const Image* ghostMask, const Image* keepMask,
                                            Image* out, Rect rect, LumTorrent lum);
[[nodiscard]] int High_BlendNormImgRectMask_10Bit(const Image* normal, const Image* low,
                                                  const Image* ghostMask, const Image* keepMask,
                                                  Image* out, Rect rect, LumTorrent lum, int bits);

// Repair the low frame from the normal one. `scene` is the scene type, 0 to 2.
[[nodiscard]] int NoHigh_BlendLowImgRect(const Image* normal, const Image* low,
                                         const Image* ghostMask, Image* out, Rect rect,
                                         LumTorrent lum, int scene);
[[nodiscard]] int NoHigh_BlendLowImgRect_10Bit(const Image* normal, const Image* low,
                                               const Image* ghostMask, Image* out, Rect rect,
                                               LumTorrent lum, int scene, int bits);

// Converts a 0x604 image to 0x201 and counts its three channels. Returns 0.
int ConvertAndCalcHist3(const Image* yuv, Image* bgr, uint32_t histB[256], uint32_t histG[256],
                        uint32_t histR[256]);
