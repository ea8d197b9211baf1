// Brings the frames onto the reference: first as a whole, then block by block.
#include <algorithm>
#include <utility>

#include "engine/run.h"
#include "gpu/gpu_warp.h"
#include "image/plane_ops.h"
#include "merge/over_region.h"
#include "registration/global_align.h"
#include "registration/motion_warp.h"
#include "registration/patch_flow.h"

namespace {

// Warps the first `count` frames but the reference by their offsets. One after the
// other: each warp uses all threads.
int WarpFrames(Run& run, int count) {
  for (int i = 0; i < count; ++i) {
    if (i == run.refIndex) continue;
    Image* warped = run.inPlace ? nullptr : run.warpWork.get();
    QHDR_TRY(WarpByMotionField(run.mem, run.images[i], warped, run.blockOffX[i].get(),
                               run.blockOffY[i].get(), kBlock, nullptr));
    if (!run.inPlace) {  // the working copies change places, which saves copying back
      std::swap(*run.copies[i].out(), *run.warpWork.out());
      run.images[i] = run.copies[i].get();
    }
  }
  return QHDR_OK;
}

// The luma of a 10-bit frame as an 8-bit image, which is what local alignment takes.
int MakeGray(const Run& run, const Image& frame, ImageGuard* gray) {
  QHDR_TRY(CreateImage(gray->out(), frame.width, frame.height, QVL_PAF_GRAY, run.mem));
  S16ToU8RoundShift(Row<int16_t>(frame, 0, 0), frame.width, frame.height,
                    PitchIn<int16_t>(frame, 0), (*gray)->plane[0], (*gray)->pitch[0],
                    run.bitDepth - 8);
  return QHDR_OK;
}

int AlignLocally(Run& run) {
  ImageGuard grays[kMaxRunFrames];
  const Image* lumas[kMaxRunFrames];
  std::copy_n(run.images, run.inputCount, lumas);
  if (run.tenBit()) {
    QHDR_TRY(ForEachItem(run.inputCount, [&](int i) -> int {
      if (i != run.refIndex && !run.HasRole(i, run.plan->localRoles)) return QHDR_OK;
      QHDR_TRY(MakeGray(run, *run.images[i], &grays[i]));
      lumas[i] = grays[i].get();
      return QHDR_OK;
    }));
  }
  const int ref = run.refIndex;
  return run.ForEachRole(run.plan->localRoles, [&](int i) -> int {
    return LocalAlignTask(run.mem, lumas[ref], lumas[i], run.meanLuma[ref], run.meanLuma[i],
                          run.hist[ref], run.hist[i], run.blockOffX[i].get(),
                          run.blockOffY[i].get(), kBlock);
  });
}

}  // namespace

void NarrowCovered(Run& run, int ignored) {
  const auto lost = [ignored](int offset) { return offset > ignored ? offset : 0; };
  const int width = run.images[0]->width, height = run.images[0]->height;
  const int cols = run.gridCols, rows = run.gridRows;
  Rect& area = run.covered;
  area = {area.left, area.top, std::min(area.right, width), std::min(area.bottom, height)};
  for (int i = 0; i < run.plan->fusedFrames; ++i) {
    const int32_t* x = run.blockOffX[i].get();
    const int32_t* y = run.blockOffY[i].get();
    for (int row = 0; row < rows; ++row) {
      area.left = std::max(area.left, lost(-x[row * cols]));
      area.right = std::min(area.right, width - lost(x[row * cols + cols - 1]));
    }
    for (int col = 0; col < cols; ++col) {
      area.top = std::max(area.top, lost(-y[col]));
      area.bottom = std::min(area.bottom, height - lost(y[(rows - 1) * cols + col]));
    }
  }
}

int GlobalAlignStage(Run& run) {
  const int ref = run.refIndex;
  QHDR_TRY(run.ForEachRole(run.plan->globalRoles, [&](int i) -> int {
    return GlobalAlignTask(run.mem, run.smallImages[ref].get(), run.smallImages[i].get(),
                           run.alignedSmall[i].get(), run.meanLuma[ref], run.meanLuma[i],
                           run.hist[ref], run.hist[i], &run.transforms[i], &run.alignFailed[i],
                           &run.validRect[i]);
  }));
  const int low = run.roles[1];
  if (run.plan->lowFollows && run.alignFailed[low]) {
    run.transforms[low] = run.transforms[run.roles[3]];
  }
  for (int i = 0; i < run.inputCount; ++i) {
    if (i == ref) continue;
    TransformToBlockOffsets(ScaleUpTransform(run.transforms[i], kSmallScale),
                            run.blockOffX[i].get(), run.blockOffY[i].get(), run.gridCols,
                            run.gridRows, kBlock);
  }
  // Local alignment replaces the offsets, but what the frames lack at the borders stays lost.
  // Nobody sees a line or two of that; enlarging the picture for them would soften it.
  constexpr int kUnseen = 2;
  NarrowCovered(run, kUnseen);
  return QHDR_OK;
}

int GlobalWarpStage(Run& run) {
  if (run.inputMode == 4 && !run.tenBit()) {
    const int low = run.roles[1];
    run.gpuWarp.Start([&run, low] {
      return GpuWarpByMotionField(run.ocl, run.mem, run.images[low], run.ionFD[low],
                                  run.warpWork.get(), run.blockOffX[low].get(),
                                  run.blockOffY[low].get(), kBlock);
    });
  } else {
    QHDR_TRY(WarpFrames(run, run.inputCount));
  }
  return MaskPeople(run, nullptr, FaceSource::kCaller);
}

int LocalAlignStage(Run& run) {
  // What the frames still differ by in mode 4 is motion, which is repaired already.
  if (run.inputMode == 4) return QHDR_OK;
  SideTask zigzag;
  if (!run.tenBit()) {
    zigzag.Start([&run] {
      return ZigzagMask(run.mem, run.images[run.refIndex], run.smallImages[run.refIndex].get(),
                        kSmallShift, run.workB.get(), run.warpWork.get());
    });
  }
  const int aligned = AlignLocally(run);
  QHDR_TRY(zigzag.Join());
  QHDR_TRY(aligned);
  if (run.plan->lowFollows) {
    const int low = run.roles[1], guide = run.roles[3];
    std::copy_n(run.blockOffX[guide].get(), run.BlockCount(), run.blockOffX[low].get());
    std::copy_n(run.blockOffY[guide].get(), run.BlockCount(), run.blockOffY[low].get());
  }
  return WarpFrames(run, run.plan->fusedFrames);
}
