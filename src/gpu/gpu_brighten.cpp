#include "gpu/gpu_brighten.h"

#include "gpu/launch.h"

int GpuBrightenLowOverY(OCLHandle* handle, Image* over, int32_t overFd, Image* brightOver,
                        Image* low, int32_t lowFd, Image* brightLow, int32_t overScale,
                        int32_t lowScale, int32_t bitShift) {
  SvmHandOver shared(handle, {brightOver, brightLow});
  KernelFrame overFrame, lowFrame;
  QHDR_TRY(overFrame.Open(&shared, *over, overFd, KernelFrame::kLumaAndChroma));
  QHDR_TRY(lowFrame.Open(&shared, *low, lowFd, KernelFrame::kLumaAndChroma));
  QHDR_TRY(LaunchKernel(handle, kBrightenTwoFrames, QuadGrid(brightOver->width, brightOver->height),
                        kWait, overFrame, lowFrame, brightOver->plane[0], brightLow->plane[0],
                        over->pitch[0], brightOver->pitch[0], overScale, lowScale, bitShift,
                        1 << (bitShift - 1)));
  return shared.Return();
}
