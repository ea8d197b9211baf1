// Repairs the frames inside the ghost rectangles, so that the fusion finds the same
// things in all of them.
#include <algorithm>

#include "engine/run.h"
#include "image/crop.h"
#include "image/histogram.h"
#include "merge/gray_ops.h"
#include "merge/hidden_light.h"
#include "merge/match_colors.h"
#include "merge/rect_motion.h"
#include "merge/region_blend.h"
#include "merge/warp_repair.h"

namespace {

// Writes a crop back to its place.
int Paste(const ImageGuard& crop, const Rect& rect, Image* frame) {
  return CopyImageRect(frame, &rect, crop.get(), nullptr);
}

// Ghosts before lights: the low exposure shows what the reference shows. Lights that
// somebody hides there are completed later.
int RepairLowBeforeLight(Run& run, const Rect& rect, int lowRole) {
  uint8_t darken[256];
  MatchHistLut(run.hist[run.roles[0]], run.hist[run.roles[lowRole]], darken);
  return TakeFigures(run.mem, run.Frame(0), run.Frame(lowRole), run.workA.get(), rect, darken);
}

// Other ghosts with two equal normal exposures. The low exposure and the second normal
// one are brought to where the reference shows things, and take its pixels where they
// still differ.
int RepairLowByReference(Run& run, const Rect& rect) {
  Image* work = run.warpWork.get();
  ImageGuard mask, reference, equal, low, recoloured, darkened;
  QHDR_TRY(CropImage(run.mem, *run.workA, rect, &mask));
  QHDR_TRY(CropImage(run.mem, *run.Frame(0), rect, &reference));
  QHDR_TRY(CropImage(run.mem, *run.Frame(0), rect, &recoloured));
  QHDR_TRY(CropImage(run.mem, *run.Frame(0), rect, &darkened));
  QHDR_TRY(CropImage(run.mem, *run.Frame(1), rect, &low));
  QHDR_TRY(CropImage(run.mem, *run.Frame(3), rect, &equal));

  RectMotion motion(run.mem, rect, work->width, work->height);
  QHDR_TRY(motion.Measure(reference.get(), equal.get()));
  QHDR_TRY(motion.Warp(run.Frame(1), work, low.get()));
  QHDR_TRY(motion.Warp(run.Frame(3), work, equal.get()));

  ChannelLuts colours;
  QHDR_TRY(MatchFrameColors(run.mem, run.Frame(0), run.Frame(1), &colours));
  QHDR_TRY(AdjustNVByBGRLuts(reference.get(), recoloured.get(), colours.b, colours.g, colours.r));
  const uint32_t* refHist = run.hist[run.roles[0]];
  const uint32_t* lowHist = run.hist[run.roles[1]];
  uint8_t darken[256], brighten[256];
  MatchHistLut(refHist, lowHist, darken);
  darken[255] = darken[254];  // clipped pixels tell nothing about the low exposure
  ApplyLut(reference.get(), darkened.get(), darken);
  MatchHistLut(lowHist, refHist, brighten);
  QHDR_TRY(HighGhostBlend(run.mem, reference.get(), recoloured.get(), darkened.get(), low.get(),
                          equal.get(), mask.get(), brighten, motion.x(), motion.y(), kBlock));
  QHDR_TRY(Paste(low, rect, run.Frame(1)));
  return Paste(equal, rect, run.Frame(3));
}

// Which frames show what moved in front of a light.
enum class BrightGhost {
  kReference,  // it left before the others were taken
  kLow,        // it came before the low exposure was taken and is still there
  kSecond      // only the second normal exposure shows it
};

// Asks the low exposure, brought to normal brightness, where the reference clips inside
// the mask: the low one is bright there too, or shows what the second normal one shows.
BrightGhost ClassifyGhost(const Image& mask, const Image& low, const Image& reference,
                          const Image& equal, const uint8_t brighten[256]) {
  constexpr int kClipped = 248;
  int64_t toReference = 0, toEqual = 0;
  int inReference = 0, inEqual = 0;  // pixels where just one of them hides the light
  for (int y = 0; y < mask.height; ++y) {
    const uint8_t* masked = Row<uint8_t>(mask, 0, y);
    const uint8_t* levels = Row<uint8_t>(low, 0, y);
    const uint8_t* first = Row<uint8_t>(reference, 0, y);
    const uint8_t* second = Row<uint8_t>(equal, 0, y);
    for (int x = 0; x < mask.width; ++x) {
      if (masked[x] == 0) continue;
      inReference += first[x] < kClipped && second[x] >= kClipped;
      inEqual += second[x] < kClipped && first[x] >= kClipped;
      if (first[x] < kClipped) continue;
      const int level = std::min<int>(brighten[levels[x]], kClipped);
      toReference += kClipped - level;
      toEqual += std::abs(std::min<int>(second[x], kClipped) - level);
    }
  }
  if (toReference > 2 * toEqual) return BrightGhost::kLow;
  return inEqual > 2 * inReference ? BrightGhost::kSecond : BrightGhost::kReference;
}

// A rectangle of the frames that tell what a bright ghost is.
struct HighGhost {
  ImageGuard mask, reference, low, equal;
  BrightGhost shownBy;
};

int CropHighGhost(const Run& run, const Rect& rect, int lowRole, int equalRole, HighGhost* ghost) {
  QHDR_TRY(CropImage(run.mem, *run.workA, rect, &ghost->mask));
  QHDR_TRY(CropImage(run.mem, *run.Frame(0), rect, &ghost->reference));
  QHDR_TRY(CropImage(run.mem, *run.Frame(lowRole), rect, &ghost->low));
  QHDR_TRY(CropImage(run.mem, *run.Frame(equalRole), rect, &ghost->equal));
  uint8_t brighten[256];
  MatchHistLut(run.hist[run.roles[lowRole]], run.hist[run.roles[0]], brighten);
  ghost->shownBy =
      ClassifyGhost(*ghost->mask, *ghost->low, *ghost->reference, *ghost->equal, brighten);
  return QHDR_OK;
}

// Bright ghosts with two equal normal exposures. The reference stays as it is unless the
// low exposure, which alone has the light's texture, shows the ghost: then the reference
// takes over what the second normal one shows.
int RepairHighByEqualFrame(Run& run, const Rect& rect) {
  Image* reference = run.Frame(0);
  HighGhost ghost;
  QHDR_TRY(CropHighGhost(run, rect, 1, 3, &ghost));
  Image* warped = ghost.reference.get();
  if (ghost.shownBy != BrightGhost::kLow) {
    // Clipped lights give no motion to warp the low exposure's texture by.
    if (ghost.shownBy == BrightGhost::kReference) QHDR_TRY(RepairLowBeforeLight(run, rect, 1));
    // The low exposure will follow the second one's motion, which must not be the ghost's.
    return Paste(ghost.reference, rect, run.Frame(3));
  }

  // The blend has no effect as long as it starts from the frame that it mixes in.
  ImageGuard blended;
  QHDR_TRY(CropImage(run.mem, *run.Frame(3), rect, &blended));
  SideTask blend;
  blend.Start(
      [&] { return MaskLutBlend(run.mem, ghost.equal.get(), blended.get(), ghost.low.get()); });
  RectMotion motion(run.mem, rect, reference->width, reference->height);
  QHDR_TRY(motion.Measure(ghost.equal.get(), warped));
  QHDR_TRY(motion.Warp(reference, run.warpWork.get(), warped));
  QHDR_TRY(blend.Join());
  QHDR_TRY(RepairWarpByRef(run.mem, warped, blended.get(), ghost.mask.get(), motion.x(), motion.y(),
                           kBlock, run.hist[run.roles[0]], run.hist[run.roles[3]]));
  return Paste(ghost.reference, rect, reference);
}

// The same with two low exposures (roles 4 and 1), which lack only the lights that both of
// them hide.
int RepairHighWithTwoLow(Run& run, const Rect& rect) {
  Image* reference = run.Frame(0);
  HighGhost ghost;
  QHDR_TRY(CropHighGhost(run, rect, 4, 6, &ghost));
  Image* warped = ghost.reference.get();
  if (ghost.shownBy != BrightGhost::kLow) {
    QHDR_TRY(RepairLowBeforeLight(run, rect, 4));
    return RepairLowBeforeLight(run, rect, 1);
  }
  QHDR_TRY(PostRegionBlendHook(run.mem, ghost.low.get()));
  RectMotion motion(run.mem, rect, reference->width, reference->height);
  QHDR_TRY(motion.Measure(ghost.equal.get(), warped));
  QHDR_TRY(motion.Warp(reference, run.warpWork.get(), warped));
  QHDR_TRY(RepairWarpByRefBGR(run.mem, warped, ghost.equal.get(), ghost.mask.get(), motion.x(),
                              motion.y(), kBlock));
  return Paste(ghost.reference, rect, reference);
}

// Runs repair(rect, out) for all rectangles side by side and then pastes the results
// into the frame, later ones over earlier ones.
template <typename Repair>
int RepairSideBySide(const GhostRectList& ghosts, Image* frame, Repair&& repair) {
  ImageGuard repaired[kMaxGhostRects];
  QHDR_TRY(ForEachItem(ghosts.count, [&](int i) -> int {
    const Rect& rect = ghosts.rects[i];
    QHDR_TRY(CreateImage(repaired[i].out(), Width(rect), Height(rect), frame->format, nullptr));
    return repair(rect, repaired[i].get());
  }));
  for (int i = 0; i < ghosts.count; ++i) {
    QHDR_TRY(Paste(repaired[i], ghosts.rects[i], frame));
  }
  return QHDR_OK;
}

int RepairInTurn(Run& run, const GhostRectList& ghosts, int (*repair)(Run& run, const Rect& rect)) {
  for (int i = 0; i < ghosts.count; ++i) QHDR_TRY(repair(run, ghosts.rects[i]));
  return QHDR_OK;
}

// Two exposures: clipped ghosts of the normal frame take the low one's content.
int RepairNormalByLow(Run& run) {
  Image* normal = run.Frame(0);
  const Image* low = run.Frame(1);
  const Image* mask = run.workA.get();
  QHDR_TRY(RepairSideBySide(run.highGhostRects, normal, [&](const Rect& rect, Image* out) {
    return run.tenBit()
               ? High_BlendNormImgRect_10Bit(run.mem, normal, low, mask, out, rect, run.lumTorrent,
                                             run.bitDepth)
               : High_BlendNormImgRect(run.mem, normal, low, mask, out, rect, run.lumTorrent);
  }));
  if (run.maskGhostRects.count == 0) return QHDR_OK;

  ImageGuard keep;
  QHDR_TRY(CreateImage(keep.out(), normal->width, normal->height, QVL_PAF_GRAY, nullptr));
  Upscale(run.faceMask.get(), keep.get(), kSmallShift);
  return RepairSideBySide(run.maskGhostRects, normal, [&](const Rect& rect, Image* out) {
    return run.tenBit() ? High_BlendNormImgRectMask_10Bit(run.mem, normal, low, mask, keep.get(),
                                                          out, rect, run.lumTorrent, run.bitDepth)
                        : High_BlendNormImgRectMask(run.mem, normal, low, mask, keep.get(), out,
                                                    rect, run.lumTorrent);
  });
}

// The low exposure first gets to show the reference's moment: else the blend, which
// changes the middle of a ghost and fades out towards its rim, would show both.
int RepairTwoExposures(Run& run) {
  const auto takeFigures = [](Run& r, const Rect& rect) {
    return RepairLowBeforeLight(r, rect, 1);
  };
  QHDR_TRY(RepairInTurn(run, run.highGhostRects, takeFigures));
  QHDR_TRY(RepairInTurn(run, run.maskGhostRects, takeFigures));
  QHDR_TRY(FillHiddenLights(run.mem, run.Frame(0), run.Frame(1)));
  return RepairNormalByLow(run);
}

// A normal and two low exposures. What one of the low ones hides, the other may show.
int RepairThreeExposures(Run& run) {
  if (run.highGhostRects.count > 0) {
    QHDR_TRY(EnlargeMask(run, *run.diffMap, run.workA.get()));
    QHDR_TRY(RepairInTurn(run, run.highGhostRects, RepairHighWithTwoLow));
  }
  return FillHiddenLightsOfTwo(run.mem, run.Frame(0), run.Frame(4), run.Frame(1));
}

// All other ghosts with two exposures.
int RepairLowByNormal(Run& run) {
  const Image* normal = run.Frame(0);
  Image* low = run.Frame(1);
  const Image* mask = run.workA.get();
  const int scene = run.capture.sceneType;
  return RepairSideBySide(run.noHighGhostRects, low, [&](const Rect& rect, Image* out) {
    return run.tenBit() ? NoHigh_BlendLowImgRect_10Bit(run.mem, normal, low, mask, out, rect,
                                                       run.lumTorrent, scene, run.bitDepth)
                        : NoHigh_BlendLowImgRect(run.mem, normal, low, mask, out, rect,
                                                 run.lumTorrent, scene);
  });
}

}  // namespace

int HighGhostRepairStage(Run& run) {
  if (run.inputMode == 5) return RepairThreeExposures(run);
  if (run.highGhostRects.count + run.maskGhostRects.count == 0) return QHDR_OK;
  QHDR_TRY(EnlargeMask(run, *run.diffMap, run.workA.get()));
  switch (run.inputMode) {
    case 3:
    case 6:
      return RepairInTurn(run, run.highGhostRects, RepairHighByEqualFrame);
    case 4:
      return RepairTwoExposures(run);
    default:
      return QHDR_OK;
  }
}

int NoHighGhostRepairStage(Run& run) {
  if (run.noHighGhostRects.count == 0) return QHDR_OK;
  QHDR_TRY(EnlargeMask(run, *run.diffMap, run.workA.get()));
  switch (run.inputMode) {
    case 3:
    case 6:
      return RepairInTurn(run, run.noHighGhostRects, RepairLowByReference);
    case 4:
      return RepairLowByNormal(run);
    case 5:
      return QHDR_ERR_UNSUPPORTED;
    default:
      return QHDR_OK;
  }
}
