// Moves the pixels of a frame by a block offset map (transform.h).
#pragma once

#include <cstdint>

#include "image/image.h"

// Writes the rectangle (null: all) of dst from the places in src that the blocks
// around each pixel point to, blended by the pixel's distance to their centres.
//   src        0x801, 0x802 or 0xF02; other formats do nothing and return 0
//   dst        of src's format and size; null, or sharing src's plane 0, to warp
//              src itself
//   offX, offY  the whole frame's map; offsets may point outside the frame
//   blockSize  a power of two up to 256
//   rect       inside the frame, on even coordinates; dst changes nowhere else
// Returns 0, or with nothing written 3 (block size) or 4 (no memory).
[[nodiscard]] int WarpByMotionField(Image* src, Image* dst, const int32_t* offX,
                                    const int32_t* offY, int blockSize, const Rect* rect);
