// The end of a run: the crop, the last corrections, and what the caller gets.
#include <utility>

#include "engine/frame_copy.h"
#include "engine/run.h"
#include "gpu/gpu_color_enhance.h"
#include "gpu/gpu_resize.h"
#include "image/clahe.h"
#include "image/convert.h"
#include "image/rect_resize.h"
#include "merge/color_enhance.h"

namespace {

// Whether enough is left of the area once it is cut to the output's shape.
bool IsUsable(Rect area, const Image& out) {
  constexpr int kSmallestSide = 8;
  const auto largeEnough = [&] {
    return Width(area) >= kSmallestSide && Height(area) >= kSmallestSide;
  };
  if (!largeEnough()) return false;
  FitCropRect(out, out, &area);
  return largeEnough();
}

// Scales the common area up to the whole output. What the colour correction compares the
// output with is then the fused picture as it was, which takes the low exposure's place.
int CropResizeResult(Run& run) {
  const int low = run.roles[1];
  NarrowCovered(run, 0);
  const Rect& covered = run.covered;
  Rect area = {(covered.left + 1) & ~1, (covered.top + 1) & ~1, covered.right & ~1,
               covered.bottom & ~1};
  Image& out = *run.output;
  if (!IsUsable(area, out)) return QHDR_OK;
  if (Width(area) == out.width && Height(area) == out.height) {
    // The 8-bit correction does so without a crop too.
    if (!run.tenBit()) run.images[low] = &out;
    return QHDR_OK;
  }
  if (run.tenBit() && (Width(area) == out.width || Height(area) == out.height)) return QHDR_OK;

  if (run.inPlace) {
    QHDR_TRY(CopyImage(run.images[low], &out));
  } else {
    std::swap(*run.copies[low].out(), *run.outputCopy.out());
    run.images[low] = run.copies[low].get();
    run.output = run.outputCopy.get();
  }
  return run.tenBit() ? ImageResizeBasedRect(run.ocl, run.mem, run.images[low], run.output, &area)
                      : GpuCropResize(run.ocl, run.mem, run.images[low], run.ionFD[low], run.output,
                                      run.outIonFD, &area.left);
}

// Brings the result into the caller's output, which may be one pixel larger.
int HandOver(const Run& run) {
  if (run.inPlace) return QHDR_OK;
  Image out = *run.callerOut;
  out.width = run.output->width;
  out.height = run.output->height;
  if (out.format == QVL_PAF_P010_MSB) {
    P010LsbToMsb(run.output, &out);
  } else {
    QHDR_TRY(CopyImage(&out, run.output));
  }
  RepeatOddEdges(run.callerOut);
  return QHDR_OK;
}

}  // namespace

int FinishStage(Run& run) {
  constexpr int kContrastTiles = 4;
  const int low = run.roles[1];
  if (run.tenBit()) {
    QHDR_TRY(CLAHE(run.mem, run.output, run.output, run.portraitMask.get(), kSmallShift,
                   run.bitDepth, kContrastTiles));
  }
  QHDR_TRY(CropResizeResult(run));
  if (run.tenBit()) {
    QHDR_TRY(EnhanceBlueSky(run.mem, run.ocl, run.output, run.images[low], run.bitDepth));
  } else {
    QHDR_TRY(EnhanceBlueSkyGpu(run.mem, run.ocl, run.output, run.outIonFD, run.images[low],
                               run.capture.sceneType));
  }
  return HandOver(run);
}
