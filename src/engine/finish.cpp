// The end of a run: the crop, the last corrections, and what the caller gets.
#include <algorithm>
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

// The part of the picture that all frames cover, on even edges.
Rect CommonArea(const Run& run) {
  const int width = run.images[0]->width, height = run.images[0]->height;
  const int cols = run.gridCols, rows = run.gridRows;
  Rect area = {0, 0, width, height};
  for (int i = 0; i < run.inputCount; ++i) {
    const int32_t* x = run.blockOffX[i].get();
    const int32_t* y = run.blockOffY[i].get();
    for (int row = 0; row < rows; ++row) {
      area.left = std::max(area.left, -x[row * cols]);
      area.right = std::min(area.right, width - x[row * cols + cols - 1]);
    }
    for (int col = 0; col < cols; ++col) {
      area.top = std::max(area.top, -y[col]);
      area.bottom = std::min(area.bottom, height - y[(rows - 1) * cols + col]);
    }
  }
  return {(area.left + 1) & ~1, (area.top + 1) & ~1, area.right & ~1, area.bottom & ~1};
}

// Whether something is left once the resizers have cut the area to the output's shape.
bool IsUsable(const Rect& area, const Image& out) {
  constexpr int kSmallestSide = 8;
  int64_t width = Width(area), height = Height(area);
  if (width < kSmallestSide || height < kSmallestSide) return false;
  if (width * out.height > height * out.width) {
    width = height * out.width / out.height & ~7;
  } else {
    height = width * out.height / out.width & ~1;
  }
  return width >= kSmallestSide && height >= kSmallestSide;
}

// Scales the common area up to the whole output. The uncropped result then takes the
// place of the low exposure, which is no longer needed as a frame.
int CropResizeResult(Run& run) {
  Rect area = CommonArea(run);
  Image* output = run.output;
  if (!IsUsable(area, *output)) return QHDR_OK;
  const bool narrower = Width(area) < output->width, lower = Height(area) < output->height;
  // Only the 8-bit run goes on when nothing is cut off: its colour correction expects
  // the fused picture beside the output.
  if (run.tenBit() && !(narrower && lower)) return QHDR_OK;
  const int low = run.roles[1];
  QHDR_TRY(CopyImage(run.images[low], output));
  if (run.tenBit()) {
    return ImageResizeBasedRect(run.ocl, run.mem, run.images[low], output, &area);
  }
  return GpuCropResize(run.ocl, run.mem, run.images[low], run.ionFD[low], output, run.outIonFD,
                       &area.left);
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
