#include "gpu/gpu_color_enhance.h"

#include "gpu/gpu_resize.h"
#include "gpu/svm_image.h"
#include "image/downscale.h"
#include "merge/fusion/color_enhance.h"
#include "platform/workers.h"

int EnhanceBlueSkyGpu(OCLHandle* handle, const FrameBuffer& out, const Image* low,
                      int32_t sceneType) {
  const int width = DownscaledSize(out.image->width, 4);
  const int height = DownscaledSize(out.image->height, 4);
  ImageGuard quarter, lowLuma;
  QHDR_TRY(CreateImage(quarter.out(), width, height, QVL_PAF_YUV444P));
  QHDR_TRY(CreateImage(lowLuma.out(), width, height, QVL_PAF_GRAY));
  SvmImageGuard delta;
  if (CreateSvmImage(width, height, QVL_PAF_GRAY, delta.out())) return QHDR_ERR_NO_MEMORY;

  SideTask downscaleLow;
  downscaleLow.Start([&] { return DownscaleImage(low, lowLuma.get(), 4, nullptr); });
  QHDR_TRY(DownscaleImage(out.image, quarter.get(), 4, nullptr));
  QHDR_TRY(downscaleLow.Join());
  bool needed = false;
  QHDR_TRY(CalcHighlightDelta(quarter.get(), lowLuma.get(), sceneType, delta.get(), &needed));
  return needed ? GpuScaleIntoNV(handle, delta.get(), out) : QHDR_OK;
}
