// Fuses the luma of a normal, a low and an over exposure on the GPU.
#pragma once

#include <cstdint>

#include "gpu/ocl_handle.h"
#include "image/image.h"

struct NormLowOver {
  FrameBuffer norm, low, over;
};

// What the luma is weighed by. Full size, but for the portraits.
struct NormLowOverMasks {
  Image* brightLow;           // the low exposure's luma, brightened
  const Image* clippedEdges;  // of the normal exposure
  const Image* trust;         // how far the low exposure may be used, 0 to 128
  const Image* portraits;     // quarter size, 0 to 255; null where nobody is
};

// Writes the fused luma of 8-bit frames into `out`. Their chroma follows with
// GpuLowUVAdjust, which uses the work planes that this leaves in the handle.
// Returns 0, 4, or the driver's code.
[[nodiscard]] int GpuFusionNormLowOver(OCLHandle* handle, const NormLowOver& frames,
                                       const NormLowOverMasks& masks, const FrameBuffer& out);

// Resizes a plane of 16-bit samples in shared memory; pitches count samples. The next reader is a
// kernel.
[[nodiscard]] int GpuResizePlaneS16(OCLHandle* handle, int16_t* src, int32_t srcWidth,
                                    int32_t srcHeight, int32_t srcPitch, int16_t* dst,
                                    int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
