// Fuses the luma of a normal, a low and an over exposure on the GPU.
#pragma once

#include <cstdint>

#include "face/face_list.h"
#include "gpu/ocl_handle.h"
#include "image/image.h"

// Writes the fused luma of 8-bit frames into `out`. Their chroma follows with
// GpuLowUVAdjust, which uses the work planes that this leaves in the handle.
//   fds       the frames' buffer descriptors, 0 for none
//   roles     entries 0, 1 and 2: the places of the normal, low and over exposure in
//             `frames`; 7 and 8: those of the brightened low luma and the zigzag mask
//   ghost     full size: how far the low exposure may be used, 0 to 128
//   portrait  quarter size, 0 to 255; used when there are faces
// Returns 0, 4, or the driver's code.
[[nodiscard]] int GpuFusionNormLowOver(OCLHandle* handle, Image* const* frames, const uint32_t* fds,
                                       Image* out, int32_t outFd, const int32_t* roles,
                                       Image* ghost, const QHDR_FACE* faces, Image* portrait);

// Resizes a plane of 16-bit samples in shared memory; pitches count samples. The next reader is a
// kernel.
[[nodiscard]] int GpuResizePlaneS16(OCLHandle* handle, int16_t* src, int32_t srcWidth,
                                    int32_t srcHeight, int32_t srcPitch, int16_t* dst,
                                    int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
