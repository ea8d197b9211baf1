// Warps a frame by block offsets on the GPU.
#pragma once

#include <cstdint>

#include "gpu/ocl_handle.h"
#include "image/image.h"
#include "registration/offset_map.h"

// Does to an 8-bit two-plane frame what WarpByMotionField does, with equal
// results, and leaves them in the frame and, unless it is null, in dst (an
// SvmImage of the frame's size and format). May run beside other stages. Returns 0, 3 (block size
// or format), 4 (no memory), -99 (sizes differ) or the driver's code.
[[nodiscard]] int GpuWarpByMotionField(OCLHandle* handle, const FrameBuffer& frame, Image* dst,
                                       const OffsetMap& map);
