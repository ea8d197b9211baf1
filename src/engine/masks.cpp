// Prepares what the fusion weighs the frames by.
#include <cmath>

#include "engine/run.h"
#include "gpu/construct.h"
#include "gpu/gpu_brighten.h"
#include "image/downscale.h"
#include "image/histogram.h"
#include "image/plane_ops.h"
#include "merge/diff_mask.h"
#include "merge/hidden_light.h"
#include "merge/over_region.h"
#include "merge/region_blend.h"

namespace {

// What a frame's small copy looks like in colour.
struct Colours {
  SvmImageGuard bgr;
  SvmImageGuard blend;  // where the frame is rebuilt from the reference
  uint32_t blue[256], green[256], red[256];
};

// The more of the reference is clipped, and the less the low exposure has bright
// areas of its own, the more the low one is brightened. In 1/256.
int BrightenGain(const Image& reference, const Image& low) {
  const auto pixels = static_cast<float>(low.width * low.height);
  const float bright = static_cast<float>(CountAbove(low, 220)) / pixels;
  const float clipped = static_cast<float>(CountAbove(reference, 249)) / pixels;
  const float gain = 1 + std::sqrt(clipped) * std::exp(-10 * std::pow(bright, 0.7f));
  return SaturateToInt(gain * 256 + 0.5f);
}

}  // namespace

int MaskPeople(Run& run, const Image* small, FaceSource source) {
  return BuildFaceAndPortraitMasks(run.mem, run.Frame(0), small, kSmallScale, &run.callerFaces.list,
                                   &run.runFaces.list, run.faceMask.get(), run.portraitMask.get(),
                                   source, run.engine->modelRunner);
}

int EnlargeMask(const Run& run, const Image& mask, Image* full) {
  return GpuCopyRect(run.ocl, full->plane[0], full->width, full->height, full->pitch[0],
                     mask.plane[0], mask.width, mask.height, mask.pitch[0], nullptr, kSmallShift);
}

int OverRegionStage(Run& run) {
  if (run.overGhostRects0.count + run.overGhostRects1.count == 0) return QHDR_OK;
  QHDR_TRY(EnlargeMask(run, *run.overGhostMap, run.workA.get()));
  const auto blend = [&](const GhostRectList& ghosts, OverRegionPass pass) -> int {
    for (int i = 0; i < ghosts.count; ++i) {
      QHDR_TRY(OverRegionAlignBlend(run.mem, run.Frame(0), run.Frame(2), run.workA.get(),
                                    ghosts.rects[i], run.hist[run.roles[0]], run.hist[run.roles[2]],
                                    pass, run.warpWork.get()));
    }
    return QHDR_OK;
  };
  QHDR_TRY(blend(run.overGhostRects0, OverRegionPass::kAlign));
  return blend(run.overGhostRects1, OverRegionPass::kReplace);
}

int MaskConstructStage(Run& run) {
  if (run.inputMode == 4 || run.inputMode == 7) return QHDR_OK;
  const int ref = run.refIndex, count = run.plan->fusedFrames;
  Colours colours[kMaxRunFrames];
  QHDR_TRY(ForEachItem(count, [&](int i) -> int {
    // Warps and repairs have changed the frames since the small images were made.
    Image* small = run.smallImages[i].get();
    QHDR_TRY(DownscaleImage(run.images[i], small, kSmallScale, nullptr));
    Colours& own = colours[i];
    QHDR_TRY(CreateSvmImage(run.mem, small->width, small->height, QVL_PAF_BGR24, own.bgr.out()));
    QHDR_TRY(CreateSvmImage(run.mem, small->width, small->height, QVL_PAF_GRAY, own.blend.out()));
    return ConvertAndCalcHist3(small, own.bgr.get(), own.blue, own.green, own.red);
  }));
  QHDR_TRY(ForEachItem(count, [&](int i) -> int {
    if (i == ref) return QHDR_OK;
    return construct_diffMask(run.mem, run.smallImages[ref].get(), run.smallImages[i].get(),
                              run.meanLuma[ref], run.meanLuma[i], run.hist[ref], run.hist[i],
                              colours[ref].bgr.get(), colours[i].bgr.get(),
                              run.ghostMaskSmall[i].get(), colours[i].blend.get(),
                              run.diffMap.get(), run.overGhostMap.get());
  }));
  for (int i = 0; i < count; ++i) {
    if (i == ref) continue;
    const Colours &of = colours[ref], &to = colours[i];
    QHDR_TRY(ConstructImg(run.ocl, run.images[ref], run.ionFD[ref], run.warpWork.get(),
                          run.images[i], run.ionFD[i], of.blue, of.green, of.red, to.blue, to.green,
                          to.red, to.blend.get(), run.workA.get(), kSmallScale));
  }
  return QHDR_OK;
}

int HiddenLightStage(Run& run) {
  // Modes 4 and 5 did it while they repaired ghosts; mode 7 looks for none.
  if (run.inputMode == 4 || run.inputMode == 5 || run.inputMode == 7) return QHDR_OK;
  return FillHiddenLights(run.mem, run.Frame(0), run.Frame(1));
}

int ZigzagOrBrightStage(Run& run) {
  const int reference = run.roles[0], low = run.roles[1], over = run.roles[2];
  switch (run.inputMode) {
    case 4:
      // diffAux has served the search for ghosts and is free.
      QHDR_TRY(OverEdge(run.mem, run.smallImages[reference].get(), run.diffAux.get()));
      QHDR_TRY(EnlargeMask(run, *run.diffAux, run.workB.get()));
      return GpuZigzagMask(run.ocl, run.workB.get(), run.Frame(0), run.ionFD[reference],
                           run.warpWork.get(), 1);
    case 1:
    case 3:
    case 6:
      // workB holds the zigzag mask, so the brightened over exposure, which the fusion
      // doesn't read, goes elsewhere.
      return GpuBrightenLowOverY(run.ocl, run.Frame(2), run.ionFD[over], run.warpWork.get(),
                                 run.Frame(1), run.ionFD[low], run.workA.get(),
                                 BrightenGain(*run.smallImages[reference], *run.smallImages[low]),
                                 128, 8);
    default:
      return QHDR_OK;
  }
}
