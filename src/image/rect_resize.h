// Scales a rectangle of a frame up to a whole frame.
#pragma once

#include "image/image.h"

// Fills dst with the rectangle of src. Both have the same frame format.
//   (unnamed)  not read; it gives this the arguments of its GPU twin
//   rect       in src. It is clamped to the size of dst and trimmed to the shape of
//              dst, and comes back as it was used.
// Returns 0, 2 (a rectangle that can't be scaled), 3 (other formats) or 4.
[[nodiscard]] int ImageResizeBasedRect(void*, void* mem, const Image* src, Image* dst, Rect* rect);
