// One exposure of a burst, and what a run finds out about it.
#pragma once

#include <cstdint>

#include "gpu/svm_image.h"
#include "image/image.h"
#include "registration/global_align.h"
#include "registration/offset_map.h"

// Its image is the caller's own when the run works in place, else the working copy.
struct Frame : FrameBuffer {
  // Whether the burst has such a frame.
  explicit operator bool() const { return image != nullptr; }
  LumaStatistics luma() const { return {meanLuma, hist}; }

  SvmImageGuard copy;

  SvmImageGuard small;  // the frame divided by 4, on which most decisions are made
  uint32_t hist[256];   // of the small luma
  int32_t meanLuma;

  // Motion against the anchor, which keeps the identity and zeros: of the small copy as a
  // whole, and of the frame's blocks, until these are found anew against the reference.
  GlobalAlignment whole;
  SvmImageGuard aligned;  // the small copy as the anchor sees it; often its luma only
  OffsetMap blocks;

  SvmImageGuard trust;  // small; 0 to 128: how far the fusion may use the frame
};
