// Brightened luma planes for the weights of the fusion.
#pragma once

#include <cstdint>

#include "gpu/ocl_handle.h"
#include "image/image.h"

// Writes each frame's luma times scale / 2^bitShift, rounded and clamped to 255,
// into plane 0 of an SvmImage. The frames share one size and pitch, and so do the
// outputs; bitShift is at least 1. Returns 0 or the driver's code.
[[nodiscard]] int GpuBrightenLowOverY(OCLHandle* handle, Image* over, int32_t overFd,
                                      Image* brightOver, Image* low, int32_t lowFd,
                                      Image* brightLow, int32_t overScale, int32_t lowScale,
                                      int32_t bitShift);
