#include "gpu/gpu_resize.h"

#include "gpu/launch.h"
#include "image/rect_resize.h"
#include "platform/memory.h"

int GpuCropResize(OCLHandle* handle, Image* src, int32_t srcFd, Image* dst, int32_t dstFd,
                  int32_t rect[4]) {
  Rect crop = {rect[0], rect[1], rect[2], rect[3]};
  FitCropRect(*src, *dst, &crop);
  rect[0] = crop.left;
  rect[1] = crop.top;
  rect[2] = crop.right;
  rect[3] = crop.bottom;
  if (Width(crop) == dst->width && Height(crop) == dst->height) {
    return CopyImageRect(dst, nullptr, src, &crop);
  }
  if (Width(crop) < 1 || Height(crop) < 1) return QHDR_ERR_INVALID_PARAM;

  Scratch<int32_t> columns(dst->width);
  Scratch<int32_t> rows(dst->height);
  if (!columns || !rows) return QHDR_ERR_NO_MEMORY;
  FillCropPositions(columns.get(), dst->width, crop.left, Width(crop));
  FillCropPositions(rows.get(), dst->height, crop.top, Height(crop));
  KernelTable columnTable, rowTable;
  QHDR_TRY(columnTable.Open(handle, columns.get(), dst->width));
  QHDR_TRY(rowTable.Open(handle, rows.get(), dst->height));

  SvmHandOver shared(handle);
  KernelFrame from, to;
  QHDR_TRY(from.OpenByDescriptor(&shared, *src, srcFd, KernelFrame::kLumaAndChroma));
  QHDR_TRY(to.OpenByDescriptor(&shared, *dst, dstFd, KernelFrame::kLumaAndChroma));
  QHDR_TRY(LaunchKernel(handle, kResizeChroma, BlockGrid(dst->width, dst->height), kQueue, from,
                        ChromaOffset(*src), to, ChromaOffset(*dst), columnTable, rowTable,
                        src->pitch[1], dst->pitch[1]));
  QHDR_TRY(LaunchKernel(handle, kResizeLuma, PixelGrid(dst->width, dst->height), kWait, from,
                        crop.left + crop.top * src->pitch[0], Width(crop), Height(crop),
                        src->pitch[0], to, dst->width, dst->height, dst->pitch[0],
                        float(Height(crop)) / float(dst->height),
                        float(Width(crop)) / float(dst->width)));
  return shared.Return();
}

int GpuScaleIntoNV(OCLHandle* handle, Image* delta, Image* frame, int32_t fd) {
  SvmHandOver shared(handle, {delta});
  KernelFrame to;
  QHDR_TRY(to.OpenByDescriptor(&shared, *frame, fd, KernelFrame::kLumaAndChroma));
  QHDR_TRY(LaunchKernel(handle, kSubtractEnlarged, BlockGrid(frame->width, frame->height), kWait,
                        delta->plane[0], to, ChromaOffset(*frame), delta->pitch[0], delta->width,
                        delta->height, frame->pitch[0], frame->width, frame->height));
  return shared.Return();
}
