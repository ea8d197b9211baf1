// Plane copies and mask blends on the GPU, for 8-bit frames.
//
// All stages return 0, -99 for a format, size or variant they don't take, or the
// driver's code.
#pragma once

#include <cstdint>

#include "gpu/ocl_handle.h"
#include "image/image.h"
#include "merge/ghosts/match_colors.h"

// Copies a plane into another, enlarged by 2^variant; the result equals
// ScaleCopyPlane's. variant is 1 or 2. The planes lie in shared memory and, on
// devices that need it, are unmapped. Waits only when asked to.
[[nodiscard]] int GpuCopyRectBuf(OCLHandle* handle, uint8_t* dst, int32_t dstWidth,
                                 int32_t dstHeight, int32_t dstPitch, uint8_t* src,
                                 int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                 uint32_t variant, uint32_t wait);

// The same between planes that the host may use, before and after. Writes only
// the rectangle, in destination pixels; null: everything.
[[nodiscard]] int GpuCopyRect(OCLHandle* handle, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                              int32_t dstPitch, uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                              int32_t srcPitch, const Rect* rect, uint32_t variant);

// Brings the reference to the frame's colours, by a table for each channel, and mixes it
// into the frame where `smallMask`, of quarter size, says so: from 0, which keeps the frame,
// to 128. `target` and `mask` are full-size scratch images.
[[nodiscard]] int GpuConstructImg(OCLHandle* handle, const FrameBuffer& reference,
                                  const FrameBuffer& frame, const ChannelLuts& colours,
                                  const Image* smallMask, Image* target, Image* mask);

// Replaces each set pixel of the mask by the brightest luma of the 5 x 5 pixels
// around it. `work` is a full-size scratch image.
[[nodiscard]] int GpuZigzagMask(OCLHandle* handle, Image* mask, const FrameBuffer& frame,
                                Image* work, uint32_t wait);
