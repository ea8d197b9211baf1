// The rectangles around ghosts, in which alone the expensive repairs run.
#pragma once

#include <cstdint>

#include "image/image.h"

constexpr int kMaxGhostRects = 15;

struct GhostRectList {
  Rect rects[kMaxGhostRects];
  int32_t count;
};

// Fills an emptied list. From the sixteenth rectangle on, the list is one
// rectangle that covers the whole image, and stays so.
class GhostRectCollector {
 public:
  GhostRectCollector(GhostRectList* list, int width, int height);
  void Add(const Rect& rect);

 private:
  GhostRectList* list_;
  Rect whole_;
  bool full_ = false;
};

// Adds a rectangle. A full list starts over with one rectangle that covers the whole
// image, behind which further ones go.
void AppendGhostRect(GhostRectList* list, const Rect& rect, int width, int height);

// Sorts the ghosts of a 0/255 difference mask by whether the reference is bright
// there.
//   diffMap    gray
//   norm       the reference's copy of the same size; plane 0 is read
//   bright     receives ghosts on bright ground, in the mask's coordinates
//   others     receives the rest
//   largeFlag  set to 1 when `bright` gets a rectangle; may be null
// Returns 0, 4 or the code of a failed step.
[[nodiscard]] int ScaleDiffImg(const Image* diffMap, const Image* norm, GhostRectList* bright,
                               GhostRectList* others, int64_t* largeFlag);

// Moves the rectangles that hold more than 128 non-zero pixels of `mask` from
// `rects` to `out`, which is emptied first. Both keep their order.
void SplitRectsByMaskCount(const Image* mask, GhostRectList* rects, GhostRectList* out);

// Appends the rectangles of the mask's 255 regions: to `overlapping` those that
// overlap a rectangle of `reference`, to `separate` the rest. Returns 0 or 4.
[[nodiscard]] int GhostRectsFromMask(const Image* mask, GhostRectList* separate,
                                     GhostRectList* overlapping, const GhostRectList& reference);

// Brings rectangles of an image 1/scale as large to a frame of width x height and
// grows them to multiples of 32. `widen` adds a margin of about 16 frame pixels
// first.
void ScaleGhostRects(GhostRectList* rects, int width, int height, int scale, bool widen);
