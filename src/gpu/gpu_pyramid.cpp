#include "gpu/gpu_pyramid.h"

namespace {

int Halve(const OCLHandle* handle, int kernel, const GpuPlane& src, const GpuPlane& dst) {
  return LaunchKernel(handle, kernel, PixelGrid(dst.width, dst.height), kQueue, src.data, dst.data,
                      src.width, src.height, src.pitch, dst.width, dst.height, dst.pitch);
}

}  // namespace

int GpuPyrDown5_16(const OCLHandle* handle, const GpuPlane& src, const GpuPlane& dst) {
  return Halve(handle, kPyrDown5, src, dst);
}

int GpuPyrDownToLevel(const OCLHandle* handle, int level, const GpuPlane& src,
                      const GpuPlane& dst) {
  return Halve(handle, level <= 2 ? kPyrDown3 : kPyrDown5, src, dst);
}

int GpuCopyPlaneS16(const OCLHandle* handle, const GpuPlane& src, const GpuPlane& dst) {
  return LaunchKernel(handle, kCopyPlane, QuadGrid(src.width, src.height), kQueue, src.data,
                      dst.data, src.width, src.height, src.pitch);
}

int GpuApplyLevelRange(const OCLHandle* handle, LevelRange range, const GpuPlane& plane) {
  return LaunchKernel(handle, kScaleLevel, QuadGrid(plane.width, plane.height), kQueue, plane.data,
                      plane.data, plane.width, plane.height, plane.pitch, range.gain, range.offset);
}
