// Brightened luma planes for the weights of the fusion.
#pragma once

#include <cstdint>

#include "gpu/ocl_handle.h"
#include "image/image.h"

struct Brightening {
  FrameBuffer frame;
  Image* out;  // SvmImage
  int32_t scale;
};

// Writes each frame's luma times scale / 2^bitShift, rounded and clamped to 255,
// into plane 0 of its output. The frames share one size and pitch, and so do the
// outputs; bitShift is at least 1. Returns 0 or the driver's code.
[[nodiscard]] int GpuBrightenLowOverY(OCLHandle* handle, const Brightening& over,
                                      const Brightening& low, int32_t bitShift);
