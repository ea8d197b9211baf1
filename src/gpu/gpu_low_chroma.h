// Chroma of the fusion of a normal, a low and an over exposure.
#pragma once

#include <cstdint>

#include "gpu/gpu_norm_low_over.h"
#include "image/image.h"

// Blends the chroma of three 8-bit frames into `out`, whose luma
// GpuFusionNormLowOver has fused: it also leaves the work planes used here.
//   ghost        full-size map, 128 where the low frame agrees with the normal
//                one, 0 where it must not be used; null: it agrees everywhere
//   face         full-size map of faces, or null
// Returns 0, 4 (work planes missing) or the driver's code.
[[nodiscard]] int GpuLowUVAdjust(OCLHandle* handle, const NormLowOver& frames,
                                 const FrameBuffer& out, Image* ghost, Image* face);

// Resizes an 8-bit plane. Both lie in shared memory that the device holds; the next
// reader is a kernel.
[[nodiscard]] int GpuResizePlaneU8(OCLHandle* handle, uint8_t* src, int32_t srcWidth,
                                   int32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                                   int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
