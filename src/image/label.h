// Connected regions of a mask, and the mask clean-up that builds on them.
//
// Masks are 8-bit planes of 0 and 255.
#pragma once

#include <cstdint>

#include "image/image.h"

// One connected region. The bounds are inclusive and count from the corner of the
// labelled area.
struct LabelRegion {
  uint32_t area;   // in pixels
  uint32_t index;  // its place in `regions`; its label is one more
  uint32_t left;
  uint32_t top;
  uint32_t right;
  uint32_t bottom;
};

struct LabelContext {
  LabelRegion* regions;  // regionCount of them, found top to bottom, right to left
  uint32_t* labels;      // width x height: each pixel's region, from 1 on, or 0
  int32_t x0;            // the labelled area in the mask
  int32_t y0;
  int32_t width;
  int32_t height;
  int32_t pitch;        // of the mask
  int32_t spare;        // the caller's; never read
  int32_t regionCount;  // negative when LabelComponents had no memory
  int32_t maxRegions;
};

// Prepares a context for masks of one size. Returns 0, or 4 with nothing allocated.
[[nodiscard]] int InitLabeler(LabelContext* context, int x0, int y0, int width, int height,
                              int pitch, int spare, int maxRegions);

// Frees what InitLabeler allocated. A second call does nothing.
void FreeLabeler(LabelContext* context);

// Finds the regions of pixels equal to `foreground`. Neighbours touch at an edge
// when connectivity is 4, otherwise at a corner too. A region may need several of
// the maxRegions - 1 labels while it is being found; once they are used up, new
// parts of the mask are left out.
//   writeFinal  false leaves the plane `labels` with working numbers
void LabelComponents(LabelContext* context, const uint8_t* mask, int connectivity,
                     uint8_t foreground, bool writeFinal);

// All of the following return 0, or 4 with the mask untouched. `r` is a city-block
// radius from 1 to 253.

// Removes parts too thin to survive an erosion by r. What survives keeps its shape,
// and so does all within r + 2 pixels of it.
[[nodiscard]] int EraseSmallBlobs(uint8_t* mask, int width, int height, int pitch, int r);

// Fills gaps that close when the mask grows by r.
[[nodiscard]] int FillMaskGaps(uint8_t* mask, int width, int height, int pitch, int r);

// Remove regions of at most maxArea pixels.
[[nodiscard]] int RemoveSmallBlobs(Image* mask, int maxArea);
[[nodiscard]] int RemoveSmallBlobsBuf(uint8_t* mask, int width, int height, int pitch, int maxArea);

// Removes regions that cover at most minOverlap foreground pixels of `ref`, a mask of
// the same size.
[[nodiscard]] int KeepBlobsOverlapping(Image* mask, const Image* ref, int minOverlap);

// Grows the mask by r, fills its holes of at most maxArea pixels, and shrinks it
// again.
[[nodiscard]] int FillSmallHoles(Image* mask, int r, int maxArea);
