#include "gpu/gpu_resize.h"

#include "gpu/launch.h"
#include "image/rect_resize.h"
#include "platform/memory.h"

int GpuCropResize(OCLHandle* handle, const FrameBuffer& from, const FrameBuffer& to, Rect* rect) {
  const Image& src = *from.image;
  Image& dst = *to.image;
  FitCropRect(src, dst, rect);
  const int width = Width(*rect), height = Height(*rect);
  if (width == dst.width && height == dst.height) return CopyImageRect(&dst, nullptr, &src, rect);
  if (width < 1 || height < 1) return QHDR_ERR_INVALID_PARAM;

  Scratch<int32_t> columns(dst.width);
  Scratch<int32_t> rows(dst.height);
  if (!columns || !rows) return QHDR_ERR_NO_MEMORY;
  FillCropPositions(columns.get(), dst.width, rect->left, width);
  FillCropPositions(rows.get(), dst.height, rect->top, height);
  KernelTable columnTable, rowTable;
  QHDR_TRY(columnTable.Open(handle, columns.get(), dst.width));
  QHDR_TRY(rowTable.Open(handle, rows.get(), dst.height));

  SvmHandOver shared(handle);
  KernelFrame source, result;
  QHDR_TRY(source.OpenByDescriptor(&shared, from, KernelFrame::kLumaAndChroma));
  QHDR_TRY(result.OpenByDescriptor(&shared, to, KernelFrame::kLumaAndChroma));
  QHDR_TRY(LaunchKernel(handle, kResizeChroma, BlockGrid(dst.width, dst.height), kQueue, source,
                        ChromaOffset(src), result, ChromaOffset(dst), columnTable, rowTable,
                        src.pitch[1], dst.pitch[1]));
  QHDR_TRY(LaunchKernel(handle, kResizeLuma, PixelGrid(dst.width, dst.height), kWait, source,
                        rect->left + rect->top * src.pitch[0], width, height, src.pitch[0], result,
                        dst.width, dst.height, dst.pitch[0], float(height) / float(dst.height),
                        float(width) / float(dst.width)));
  return shared.Return();
}

int GpuScaleIntoNV(OCLHandle* handle, Image* delta, const FrameBuffer& frame) {
  const Image& image = *frame.image;
  SvmHandOver shared(handle, {delta});
  KernelFrame to;
  QHDR_TRY(to.OpenByDescriptor(&shared, frame, KernelFrame::kLumaAndChroma));
  QHDR_TRY(LaunchKernel(handle, kSubtractEnlarged, BlockGrid(image.width, image.height), kWait,
                        delta->plane[0], to, ChromaOffset(image), delta->pitch[0], delta->width,
                        delta->height, image.pitch[0], image.width, image.height));
  return shared.Return();
}
