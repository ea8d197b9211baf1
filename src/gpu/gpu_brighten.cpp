#include "gpu/gpu_brighten.h"

#include "gpu/launch.h"

int GpuBrightenLowOverY(OCLHandle* handle, const Brightening& over, const Brightening& low,
                        int32_t bitShift) {
  SvmHandOver shared(handle, {over.out, low.out});
  KernelFrame overFrame, lowFrame;
  QHDR_TRY(overFrame.Open(&shared, over.frame, KernelFrame::kLumaAndChroma));
  QHDR_TRY(lowFrame.Open(&shared, low.frame, KernelFrame::kLumaAndChroma));
  QHDR_TRY(LaunchKernel(handle, kBrightenTwoFrames, QuadGrid(over.out->width, over.out->height),
                        kWait, overFrame, lowFrame, over.out->plane[0], low.out->plane[0],
                        over.frame.image->pitch[0], over.out->pitch[0], over.scale, low.scale,
                        bitShift, 1 << (bitShift - 1)));
  return shared.Return();
}
