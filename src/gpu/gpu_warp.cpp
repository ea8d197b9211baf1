#include "gpu/gpu_warp.h"

#include <bit>

#include "gpu/launch.h"
#include "gpu/svm_image.h"
#include "image/format.h"

int GpuWarpByMotionField(OCLHandle* handle, const FrameBuffer& buffer, Image* dst,
                         const OffsetMap& map) {
  Image* frame = buffer.image;
  const int blockSize = map.blockSize();
  if (blockSize < 1 || blockSize > 256 || !std::has_single_bit(uint32_t(blockSize))) {
    return QHDR_ERR_UNSUPPORTED;
  }
  if (!IsByteFrame(frame->format)) return QHDR_ERR_UNSUPPORTED;

  SvmImageGuard temporary;
  if (!dst || dst == frame) {
    if (CreateSvmImage(frame->width, frame->height, frame->format, temporary.out())) {
      return QHDR_ERR_NO_MEMORY;
    }
    dst = temporary.get();
  }
  if (dst->width != frame->width || dst->height != frame->height) return kGpuUnsupported;

  const int columns = map.columns(), rows = map.rows();
  KernelTable offsetX, offsetY;
  QHDR_TRY(offsetX.Open(handle, map.x(), columns, rows));
  QHDR_TRY(offsetY.Open(handle, map.y(), columns, rows));

  SvmHandOver shared(handle, {dst});
  KernelFrame source;
  QHDR_TRY(source.Open(&shared, buffer, KernelFrame::kLumaAndChroma));
  const WorkGrid grid = QuadGrid(frame->width, frame->height);
  QHDR_TRY(LaunchKernel(handle, kWarpFrame, grid, kQueue, source, ChromaOffset(*frame),
                        dst->plane[0], ChromaOffset(*dst), offsetX, offsetY, columns, rows,
                        std::countr_zero(uint32_t(blockSize)), frame->width, frame->height,
                        frame->pitch[0], dst->pitch[0]));
  QHDR_TRY(LaunchKernel(handle, kCopyFrame, grid, kWait, dst->plane[0], ChromaOffset(*dst), source,
                        ChromaOffset(*frame), dst->pitch[0], frame->pitch[0]));
  return shared.Return();
}
