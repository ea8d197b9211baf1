// Finds where the aligned frames show different things, and the rectangles that are
// worth a repair.
#include "engine/run.h"
#include "image/histogram.h"
#include "merge/diff_map.h"
#include "merge/diff_mask.h"
#include "merge/ghost_regions.h"
#include "merge/gray_ops.h"

namespace {

// Against the second normal exposure, which should equal the reference.
int CompareEqualExposures(Run& run, int role) {
  const Image* reference = run.smallImages[run.roles[0]].get();
  QHDR_TRY(DeghostDiffMap(run.mem, reference, run.alignedSmall[run.roles[role]].get(),
                          run.diffMap.get()));
  return ScaleDiffImg(run.mem, run.diffMap.get(), reference, &run.highGhostRects,
                      &run.noHighGhostRects, nullptr);
}

int FindOverGhosts(Run& run) {
  const int ref = run.roles[0], over = run.roles[2];
  QHDR_TRY(AddOverGhost(run.mem, run.smallImages[ref].get(), run.alignedSmall[over].get(),
                        run.diffMap.get(), run.overGhostMap.get(), run.hist[ref], run.hist[over]));
  return GhostRectsFromMask(run.mem, run.overGhostMap.get(), &run.overGhostRects0,
                            &run.overGhostRects1, run.highGhostRects, run.noHighGhostRects);
}

// A large difference may be a person who was not reported: then it is worth looking
// for faces. What differs on faces is treated with more care.
int FindMovedFaces(Run& run) {
  const Image& diffMap = *run.diffMap;
  const QHDR_FACE& faces = run.runFaces.list;
  if (faces.count == 0) {
    int64_t large = 0;
    QHDR_TRY(HasLargeMaskRegion(run.mem, &diffMap, diffMap.width * diffMap.height / 8, &large));
    // The run can do without faces, so a failed search doesn't end it.
    if (large) (void)MaskPeople(run, nullptr, FaceSource::kDetected);
  }
  if (faces.count == 0) return QHDR_OK;
  constexpr int kPortrait = 128;
  ImageGuard portrait;  // 0/255
  QHDR_TRY(CreateImage(portrait.out(), diffMap.width, diffMap.height, QVL_PAF_GRAY, run.mem));
  Threshold(run.portraitMask.get(), portrait.get(), kPortrait);
  return RefineDiffMapByFaces(run.mem, run.smallImages[run.roles[0]].get(), portrait.get(),
                              run.faceMask.get(), run.ghostMap.get(), &diffMap, &faces,
                              kSmallScale);
}

// Against the only other frame, which is darker.
int CompareExposurePair(Run& run) {
  const int low = run.roles[1];
  const Image* reference = run.smallImages[run.roles[0]].get();
  const Image* aligned = run.alignedSmall[low].get();
  const Rect& valid = run.validRect[low];
  const int scene = run.capture.sceneType;
  QHDR_TRY(CalcLumTorrent(run.mem, reference, aligned, &run.lumTorrent, 8, &valid));
  QHDR_TRY(CalcDiffMap(run.mem, reference, aligned, run.diffMap.get(), run.diffAux.get(),
                       kSmallScale, run.lumTorrent, scene, &valid));
  const Image& diffMap = *run.diffMap;
  run.giveUpFlag = run.alignFailed[low] ||
                   (run.tenBit() && CountAbove(diffMap, 0) > diffMap.width * diffMap.height >> 2);
  QHDR_TRY(FindMovedFaces(run));
  QHDR_TRY(SGR_BuildGhostMaps(run.mem, run.diffMap.get(), reference, aligned, run.ghostMap.get(),
                              run.portraitMask.get(), run.lumTorrent, run.ghostMaskSmall[low].get(),
                              &run.highGhostRects, &run.noHighGhostRects, &run.giveUpFlag,
                              kSmallScale, scene));
  if (run.runFaces.list.count > 0) {
    SplitRectsByMaskCount(run.ghostMap.get(), &run.highGhostRects, &run.maskGhostRects);
  }
  return QHDR_OK;
}

int DetectByMode(Run& run) {
  switch (run.inputMode) {
    case 1: {
      const int low = run.roles[1];
      return calcHighGhostRect(run.mem, run.smallImages[run.roles[0]].get(),
                               run.smallImages[low].get(), run.transforms[low],
                               &run.highGhostRects);
    }
    case 3:
      if (run.tenBit()) return QHDR_OK;
      QHDR_TRY(CompareEqualExposures(run, 3));
      return FindOverGhosts(run);
    case 4:
      return CompareExposurePair(run);
    case 5:
      return CompareEqualExposures(run, 6);
    case 6:
      return run.tenBit() ? QHDR_OK : CompareEqualExposures(run, 3);
    default:
      return QHDR_OK;
  }
}

}  // namespace

int GhostDetectStage(Run& run) {
  QHDR_TRY(DetectByMode(run));
  const int width = run.images[0]->width, height = run.images[0]->height;
  for (GhostRectList* rects : {&run.highGhostRects, &run.noHighGhostRects, &run.maskGhostRects,
                               &run.overGhostRects0, &run.overGhostRects1}) {
    const bool widen = run.tenBit() || rects == &run.noHighGhostRects;
    ScaleGhostRects(rects, width, height, kSmallScale, widen);
  }
  QHDR_TRY(run.gpuWarp.Join());
  return run.giveUpFlag ? QHDR_ERR_ALIGN_FAILED : QHDR_OK;
}
