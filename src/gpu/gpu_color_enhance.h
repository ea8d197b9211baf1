// Keeps the hue of strongly lit colours in 8-bit results.
#pragma once

#include <cstdint>

#include "gpu/ocl_handle.h"
#include "image/image.h"

// Darkens the output where a colour channel would clip. Changes nothing when few
// pixels do. `low` is the darker frame; with sceneType 1 red areas are
// treated, else all others. Returns 0, 4 or a step's code.
[[nodiscard]] int EnhanceBlueSkyGpu(OCLHandle* handle, const FrameBuffer& out, const Image* low,
                                    int32_t sceneType);
