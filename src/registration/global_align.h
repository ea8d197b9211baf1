// Finds the one transform that brings a frame onto the reference, from corners that
// both frames show.
//
// Images are small copies of the frames, equally large, with 8-bit luma in plane 0.
// Calls for different frames may run side by side.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "registration/transform.h"

// Aligns two frames whose exposures may differ, and warps the frame onto the
// reference.
//   output       receives the frame as the reference sees it; may be the frame, or
//                null for no warp
//   mean..., hist...  statistics of the images' luma
//   alignFailed  set to 1, and otherwise left alone, when no transform was found
//                (it is the identity then) or when the warped frame covers less than
//                95% of the reference's width or height (the transform stands)
//   valid        unless null, receives the part of the output that the frame covers
// Returns 0, or 4 with transform and output undefined.
[[nodiscard]] int GlobalAlignTask(const Image* reference, Image* frame, Image* output,
                                  int meanReference, int meanFrame,
                                  const uint32_t histReference[256], const uint32_t histFrame[256],
                                  GlobalTransform* transform, int32_t* alignFailed, Rect* valid);

// The same for images of equal brightness, whatever the frame covers. alignFailed
// may be null.
[[nodiscard]] int FeatureGlobalAlign(const Image* reference, Image* frame, Image* output,
                                     GlobalTransform* transform, int32_t* alignFailed);
