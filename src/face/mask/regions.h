// Connected regions of a mask: pixels that touch at an edge or a corner.
//
// The mask's first row and column always count as background.
#pragma once

#include <cstdint>

#include "face/mask/mask.h"

// The region that each pixel belongs to, from 1 on, or 0.
struct FMSK_LABIMG {
  int32_t width;
  int32_t height;
  int32_t imgLine;  // labels from row to row
  int32_t* pi32Label;
};

// A region of a whole mask. Area and centre leave out the mask's outermost pixels; a region
// of only those has an area of 0.
struct FMSK_COMPONENT {
  int32_t i32Label;
  Rect rcBox;  // right and bottom belong to it
  int32_t i32Area;
  int32_t i32CenterX;
  int32_t i32CenterY;
};

// A region of a mask's content.
struct FMSK_REGION {
  int32_t left;
  int32_t top;
  int32_t right;  // belongs to it, as does the bottom row
  int32_t bottom;
  int64_t area;
};

// Allocates the labels, undefined at first, of an empty record. Returns 0, -2 (null, a
// size below 1, or a record in use) or -201.
[[nodiscard]] int qelfmsk_Create_Labimg(FMSK_LABIMG* img, int32_t width, int32_t height);
void qelfmsk_Release_Labimg(FMSK_LABIMG* img);

// Finds the regions of the pixels that aren't 0, in the order of their first pixels. The
// outermost pixels get the label 0 in the end.
//   labels  as large as the mask
//   out     null at first; receives *count regions, for MMemFree, or null when there are
//           none or too many to tell apart; *count stays as it was in the last case
// Returns 0, -2 or -201.
[[nodiscard]] int qelfmsk_GetConnective_label(const FMSK_MASK* mask, FMSK_LABIMG* labels,
                                              FMSK_COMPONENT** out, int32_t* count);

// Finds the regions of the pixels in rcMask that differ from the background.
//   labels  as many as rcMask has pixels, without padding, all 0
//   out     receives the regions, for MMemFree, unless there are none
// Returns how many there are, -1 (too many to tell apart), -2 or -201.
[[nodiscard]] int64_t ConnectLable(const FMSK_MASK* mask, uint8_t background, int32_t* labels,
                                   FMSK_REGION** out);
