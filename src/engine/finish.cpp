// The end of a run: the crop, the last corrections, and what the caller gets.
#include <utility>

#include "engine/frame_copy.h"
#include "engine/steps.h"
#include "gpu/gpu_color_enhance.h"
#include "gpu/gpu_resize.h"
#include "image/clahe.h"
#include "image/convert.h"
#include "image/rect_resize.h"
#include "merge/fusion/color_enhance.h"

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

// Makes room for the cropped picture. The fused one takes the place of the low exposure,
// with which the colour correction then compares the output.
int KeepUncropped(Run& run) {
  Frame& low = run.low;
  if (run.inPlace) return CopyImage(low.image, run.output.image);
  std::swap(*low.copy.out(), *run.outputCopy.out());
  low.image = low.copy.get();
  run.output.image = run.outputCopy.get();
  return QHDR_OK;
}

// Scale the common area up to the whole output.
int Crop8Bit(Run& run) {
  Rect area = run.covered;
  Image& out = *run.output.image;
  if (!IsUsable(area, out)) return QHDR_OK;
  if (HasSize(area, out)) {
    run.low.image = &out;  // the correction compares likewise without a crop
    return QHDR_OK;
  }
  QHDR_TRY(KeepUncropped(run));
  return GpuCropResize(run.ocl, run.low, run.output, &area);
}

int Crop10Bit(Run& run) {
  Rect area = run.covered;
  const Image& out = *run.output.image;
  if (!IsUsable(area, out) || HasSize(area, out)) return QHDR_OK;
  QHDR_TRY(KeepUncropped(run));
  return ImageResizeBasedRect(run.low.image, run.output.image, &area);
}

// Brings the result into the caller's output, which may be one pixel larger.
int HandOver(const Run& run) {
  if (run.inPlace) return QHDR_OK;
  Image out = *run.callerOut;
  out.width = run.output.image->width;
  out.height = run.output.image->height;
  if (out.format == QVL_PAF_P010_MSB) {
    P010LsbToMsb(run.output.image, &out);
  } else {
    QHDR_TRY(CopyImage(&out, run.output.image));
  }
  RepeatOddEdges(run.callerOut);
  return QHDR_OK;
}

}  // namespace

int Finish8Bit(Run& run) {
  QHDR_TRY(Crop8Bit(run));
  QHDR_TRY(EnhanceBlueSkyGpu(run.ocl, run.output, run.low.image, run.capture.sceneType));
  return HandOver(run);
}

int Finish10Bit(Run& run) {
  constexpr int kContrastTiles = 4;
  QHDR_TRY(CLAHE(run.output.image, run.output.image, run.people.portraits.get(), kSmallShift,
                 run.bitDepth, kContrastTiles));
  QHDR_TRY(Crop10Bit(run));
  QHDR_TRY(EnhanceBlueSky(run.output.image, run.low.image, run.bitDepth));
  return HandOver(run);
}
