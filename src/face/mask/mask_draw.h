// Paints into masks.
//
// Points are pairs of x and y. Nothing is written outside the mask, except by DrawLine.
#pragma once

#include <cstdint>

#include "face/mask/mask.h"

// What a painted pixel becomes, in its low 8 bits. Null stands for: the colour itself.
using MaskColour = uint64_t (*)(uint8_t pixel, uint64_t colour);

// Both ends included; a line of one point draws nothing. All of it lies in the plane.
void DrawLine(uint8_t* data, int64_t line, int64_t x0, int64_t y0, int64_t x1, int64_t y1,
              MaskColour paint, uint64_t colour);

// These look no further than rcMask. The fills start at (x, y), go on to pixels that touch
// at an edge, fit rcMask around what they painted, and return how many pixels that are.

// Paints the matching pixels. Without memory it changes nothing.
[[nodiscard]] int64_t qelfmsk_MaskFillBySeed(FMSK_MASK* mask, int64_t x, int64_t y, MaskMatch match,
                                             uint64_t value, MaskColour paint, uint64_t colour);
// Replaces `value`. Parts of the region stay when `stack`, 6 words or more, is too small.
[[nodiscard]] int64_t qelfmsk_MaskFloodFill(FMSK_MASK* mask, int64_t x, int64_t y, uint8_t value,
                                            uint8_t newValue, int64_t* stack, int64_t stackWords);
// Paints all matching pixels and returns how many there are.
int64_t qelfmsk_MaskReplace(FMSK_MASK* mask, MaskMatch match, uint64_t value, MaskColour paint,
                            uint64_t colour);
void qelfmsk_MaskReplaceValue(FMSK_MASK* mask, uint8_t from, uint8_t to);
// Draws an outline of the matching pixels, through the outermost of each row.
void qelfmsk_MaskDrawHull(FMSK_MASK* mask, MaskMatch match, uint64_t value, MaskColour paint,
                          uint64_t colour);

// These ignore rcMask. Return 0 or -2 (null).
[[nodiscard]] int qelfmsk_MaskFillCircle(FMSK_MASK* mask, const int32_t centre[2], int64_t r,
                                         uint8_t value);
// The points are an end of one axis, an end of the other, and the first one's opposite.
[[nodiscard]] int qelfmsk_MaskFillEllipse(FMSK_MASK* mask, const int32_t points[6], uint8_t value);

// Fills a polygon by the even-odd rule, its topmost row excepted, and sets rcMask to its
// surroundings. Points outside the mask move to its edge. Returns 0, -2 (null, or fewer
// than 3 points) or -201.
[[nodiscard]] int qelfmsk_MaskFillPoly(FMSK_MASK* mask, const int32_t* points, int32_t count,
                                       uint8_t value);
