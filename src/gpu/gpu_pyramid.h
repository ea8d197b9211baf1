// The steps that the GPU fusions share, one kernel each. Planes lie in shared memory
// that the device holds. Nothing here waits; all return 0 or the driver's code.
#pragma once

#include <cstdint>

#include "gpu/launch.h"
#include "gpu/ocl_loader.h"
#include "merge/fusion/fusion_adjust.h"
#include "merge/fusion/pyramid.h"

using GpuPlane = PlaneView<int16_t>;

// Halves a plane with five taps.
[[nodiscard]] int GpuPyrDown5_16(const OCLHandle* handle, const GpuPlane& src, const GpuPlane& dst);
// Makes the level of that number out of the finer one, as PyrDownToLevel.
[[nodiscard]] int GpuPyrDownToLevel(const OCLHandle* handle, int level, const GpuPlane& src,
                                    const GpuPlane& dst);

[[nodiscard]] int GpuCopyPlaneS16(const OCLHandle* handle, const GpuPlane& src,
                                  const GpuPlane& dst);

// Does to a plane what ApplyLevelRange does.
[[nodiscard]] int GpuApplyLevelRange(const OCLHandle* handle, LevelRange range,
                                     const GpuPlane& plane);

// dst = src << shift, for a plane of bytes: a KernelFrame or a pointer. Where the height
// is odd, it writes a line more.
template <typename Source>
[[nodiscard]] int GpuU8ToS16Shift(const OCLHandle* handle, const Source& src, int srcPitch,
                                  const GpuPlane& dst, int shift) {
  const WorkGrid grid = {size_t(dst.width + 15) / 16, size_t(dst.height + 1) / 2};
  return LaunchKernel(handle, kWidenPlane, grid, kQueue, src, dst.data, srcPitch, dst.pitch, shift);
}

// Lets the host use memory that the device holds, after the kernels launched so far.
// Returns the code of work().
template <typename Work>
[[nodiscard]] int UseOnHost(const OCLHandle* handle, void* start, size_t bytes, Work&& work) {
  const cl_command_queue queue = handle->manager->queue;
  if (!handle->manager->coarseGrainOnly()) {
    QHDR_TRY(openCL.clFinish(queue));
    return work();
  }
  QHDR_TRY(openCL.clEnqueueSVMMap(queue, true, CL_MAP_READ | CL_MAP_WRITE, start, bytes, 0, nullptr,
                                  nullptr));
  const int code = work();
  const int unmapped = openCL.clEnqueueSVMUnmap(queue, start, 0, nullptr, nullptr);
  return code ? code : unmapped;
}
