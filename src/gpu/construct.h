// Plane copies and mask blends on the GPU, for 8-bit frames.
//
// All stages return 0, -99 for a format, size or variant they don't take, or the
// driver's code. fd is the frame's camera buffer descriptor, 0 when it has none.
#pragma once

#include <cstdint>

#include "gpu/ocl_handle.h"
#include "image/image.h"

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

// Recolours `frame` through three tables into `target`, enlarges `smallMask` into
// `mask`, and mixes the target into `blend` where the mask says so (0 keeps
// `blend`, 128 takes the target).
[[nodiscard]] int GpuConstructImg(OCLHandle* handle, Image* frame, int32_t fd, Image* target,
                                  Image* blend, int32_t blendFd, Image* smallMask, Image* mask,
                                  const uint8_t tableB[256], const uint8_t tableG[256],
                                  const uint8_t tableR[256], uint32_t variant);

// Brings the reference frame to the frame's colours and mixes it into the frame
// where frameMask, of quarter size, says so. The histograms are those of the
// colour channels. `target` and `work` are full-size scratch images. scale must be
// 4, else the result is 3.
[[nodiscard]] int ConstructImg(OCLHandle* handle, Image* refFrame, int32_t refFd, Image* target,
                               Image* frame, int32_t fd, const uint32_t bRef[256],
                               const uint32_t gRef[256], const uint32_t rRef[256],
                               const uint32_t bFrame[256], const uint32_t gFrame[256],
                               const uint32_t rFrame[256], Image* frameMask, Image* work,
                               int32_t scale);

// Replaces each set pixel of the mask by the brightest luma of the 5 x 5 pixels
// around it. `work` is a full-size scratch image.
[[nodiscard]] int GpuZigzagMask(OCLHandle* handle, Image* mask, Image* frame, int32_t fd,
                                Image* work, uint32_t wait);
