#include "gpu/construct.h"

#include "gpu/launch.h"
#include "image/format.h"

namespace {

// Enlarges src into the part of dst that `to` names.
int Enlarge(const OCLHandle* handle, const uint8_t* dst, int dstWidth, int dstHeight, int dstPitch,
            const uint8_t* src, int srcWidth, int srcHeight, int srcPitch, const Rect& to,
            uint32_t variant, LaunchMode mode) {
  if (variant != 1 && variant != 2) return kGpuUnsupported;
  const int kernel = variant == 1 ? kEnlargeBy2 : kEnlargeBy4;
  const WorkGrid grid = {size_t(Width(to) + (1 << variant) - 1) >> variant, size_t(Height(to))};
  return LaunchKernel(handle, kernel, grid, mode, src, dst, srcWidth, srcHeight, srcPitch, dstWidth,
                      dstHeight, dstPitch, to.top, to.bottom, to.left, to.right);
}

bool SameSize(const Image& a, const Image& b) { return a.width == b.width && a.height == b.height; }

}  // namespace

int GpuCopyRectBuf(OCLHandle* handle, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                   int32_t dstPitch, uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                   int32_t srcPitch, uint32_t variant, uint32_t wait) {
  return Enlarge(handle, dst, dstWidth, dstHeight, dstPitch, src, srcWidth, srcHeight, srcPitch,
                 {0, 0, dstWidth, dstHeight}, variant, wait ? kWait : kQueue);
}

int GpuCopyRect(OCLHandle* handle, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                int32_t dstPitch, uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                int32_t srcPitch, const Rect* rect, uint32_t variant) {
  SvmHandOver shared(handle);
  shared.Give(dst, size_t(dstHeight) * dstPitch);
  shared.Give(src, size_t(srcHeight) * srcPitch);
  const Rect to = rect ? *rect : Rect{0, 0, dstWidth, dstHeight};
  QHDR_TRY(Enlarge(handle, dst, dstWidth, dstHeight, dstPitch, src, srcWidth, srcHeight, srcPitch,
                   to, variant, kWait));
  return shared.Return();
}

int GpuConstructImg(OCLHandle* handle, const FrameBuffer& reference, const FrameBuffer& frame,
                    const ChannelLuts& colours, const Image* smallMask, Image* target,
                    Image* mask) {
  const Image& source = *reference.image;
  const Image& blend = *frame.image;
  if (!IsByteFrame(source.format)) return kGpuUnsupported;
  if (!SameSize(blend, *target) || !SameSize(blend, *mask)) return kGpuUnsupported;

  SvmHandOver shared(handle, {target, smallMask, mask});
  KernelFrame from, into;
  QHDR_TRY(from.Open(&shared, reference, KernelFrame::kLumaAndChroma));
  QHDR_TRY(into.Open(&shared, frame, KernelFrame::kLumaAndChroma));
  KernelTable b, g, r;
  QHDR_TRY(b.Open(handle, colours.b, 256));
  QHDR_TRY(g.Open(handle, colours.g, 256));
  QHDR_TRY(r.Open(handle, colours.r, 256));

  const int recolour = PlaceOfU(source.format) == 0 ? kRecolourNV12 : kRecolourNV21;
  QHDR_TRY(LaunchKernel(handle, recolour, BlockGrid(source.width, source.height), kQueue, from,
                        ChromaOffset(source), target->plane[0], ChromaOffset(*target), b, g, r,
                        source.pitch[0], target->pitch[0]));
  constexpr uint32_t kBy4 = 2;
  QHDR_TRY(GpuCopyRectBuf(handle, mask->plane[0], mask->width, mask->height, mask->pitch[0],
                          smallMask->plane[0], smallMask->width, smallMask->height,
                          smallMask->pitch[0], kBy4, false));
  QHDR_TRY(LaunchKernel(handle, kMixByMask, BlockGrid(blend.width, blend.height), kWait, into,
                        ChromaOffset(blend), target->plane[0], ChromaOffset(*target),
                        mask->plane[0], blend.pitch[0], target->pitch[0], mask->pitch[0]));
  return shared.Return();
}

int GpuZigzagMask(OCLHandle* handle, Image* mask, const FrameBuffer& buffer, Image* work,
                  uint32_t wait) {
  const Image* frame = buffer.image;
  if (!SameSize(*mask, *frame)) return kGpuUnsupported;
  SvmHandOver shared(handle, {mask, work});
  KernelFrame norm;
  QHDR_TRY(norm.Open(&shared, buffer, KernelFrame::kLuma));
  QHDR_TRY(LaunchKernel(handle, kBrightestAround, PixelGrid(mask->width, mask->height),
                        wait ? kWait : kQueue, norm, work->plane[0], mask->plane[0], frame->width,
                        frame->height, frame->pitch[0], mask->width, mask->height, mask->pitch[0],
                        work->pitch[0]));
  return shared.Return();
}
