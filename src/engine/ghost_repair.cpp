// Repairs the frames inside the ghost rectangles, so that the fusion finds the same
// things in all of them.
#include <algorithm>

#include "engine/run.h"
#include "gpu/construct.h"
#include "image/downscale.h"
#include "image/histogram.h"
#include "image/lookup_table.h"
#include "image/upscale.h"
#include "merge/region_blend.h"
#include "merge/warp_repair.h"
#include "registration/motion_field.h"
#include "registration/motion_warp.h"

namespace {

// A copy of one rectangle of an image.
class Crop {
 public:
  explicit Crop(const Rect& rect) : rect_(rect) {}

  [[nodiscard]] int Create(uint32_t format) {
    return CreateImage(image_.out(), Width(rect_), Height(rect_), format, nullptr);
  }
  [[nodiscard]] int CreateFrom(const Image& image) {
    QHDR_TRY(Create(image.format));
    return CopyFrom(image);
  }
  [[nodiscard]] int CopyFrom(const Image& image) {
    return CopyImageRect(get(), nullptr, &image, &rect_);
  }
  [[nodiscard]] int PasteInto(Image* image) const {
    return CopyImageRect(image, &rect_, get(), nullptr);
  }
  Image* get() const { return image_.get(); }
  Image* operator->() const { return get(); }

 private:
  Rect rect_;
  ImageGuard image_;
};

// How the blocks of a rectangle move, as a map of the rectangle and as one of the
// whole frame.
class RectMotion {
 public:
  explicit RectMotion(const Rect& rect)
      : rect_(rect),
        cols_(OffsetMapSize(Width(rect), kBlock)),
        rows_(OffsetMapSize(Height(rect), kBlock)) {}

  [[nodiscard]] int Allocate(const Run& run);
  // Finds the blocks of one crop in another of equal brightness.
  [[nodiscard]] int Measure(const Run& run, const Image* wanted, const Image* moved);
  // Moves the frame's pixels as measured; the crop receives the rectangle.
  [[nodiscard]] int Warp(const Run& run, Image* frame, Crop* out) const;

  const int32_t* x() const { return x_.get(); }
  const int32_t* y() const { return y_.get(); }

 private:
  Rect rect_;
  int cols_, rows_;
  Scratch<int32_t> x_, y_, frameX_, frameY_;
};

int RectMotion::Allocate(const Run& run) {
  const size_t blocks = size_t(cols_) * rows_, frameBlocks = run.BlockCount();
  const bool done = x_.Allocate(nullptr, blocks) && y_.Allocate(nullptr, blocks) &&
                    frameX_.Allocate(nullptr, frameBlocks) &&
                    frameY_.Allocate(nullptr, frameBlocks);
  return done ? QHDR_OK : QHDR_ERR_NO_MEMORY;
}

int RectMotion::Measure(const Run& run, const Image* wanted, const Image* moved) {
  QHDR_TRY(
      CalcMotionField(run.mem, wanted, moved, x_.get(), y_.get(), kBlock, 1, nullptr, 0, 1, 16));
  std::fill_n(frameX_.get(), run.BlockCount(), 0);
  std::fill_n(frameY_.get(), run.BlockCount(), 0);
  // The rectangle starts on a block of the frame, but its map may reach one further.
  const int left = rect_.left / kBlock, top = rect_.top / kBlock;
  const int cols = std::min(cols_, run.gridCols - left);
  const int rows = std::min(rows_, run.gridRows - top);
  for (int row = 0; row < rows; ++row) {
    const size_t from = size_t(row) * cols_, to = size_t(top + row) * run.gridCols + left;
    std::copy_n(x_.get() + from, cols, frameX_.get() + to);
    std::copy_n(y_.get() + from, cols, frameY_.get() + to);
  }
  return QHDR_OK;
}

int RectMotion::Warp(const Run& run, Image* frame, Crop* out) const {
  Image* work = run.warpWork.get();
  QHDR_TRY(WarpByMotionField(run.mem, frame, work, frameX_.get(), frameY_.get(), kBlock, &rect_));
  return out->CopyFrom(*work);
}

// The luma of an image through a table, into plane 0 of an image of the same size.
void ApplyLut(const Image& from, Image* to, const uint8_t lut[256]) {
  AdjustImgByTable(from.plane[0], from.width, from.height, from.pitch[0], to->plane[0],
                   to->pitch[0], lut);
}

// Whether the low exposure, brought to normal brightness, shows in the masked area what
// the reference shows, rather than what the second normal exposure does.
bool LowFollowsReference(const Crop& mask, const Crop& low, const Crop& reference,
                         const Crop& equal, const uint8_t brighten[256]) {
  static constexpr int kClipped = 248;  // from there on, brighter is as good as equal
  const auto distance = [](int level, int normal) {
    return std::abs(std::min(level, kClipped) - std::min(normal, kClipped));
  };
  int64_t toReference = 0, toEqual = 0;
  for (int y = 0; y < mask->height; ++y) {
    const uint8_t* masked = Row<uint8_t>(*mask.get(), 0, y);
    const uint8_t* levels = Row<uint8_t>(*low.get(), 0, y);
    const uint8_t* first = Row<uint8_t>(*reference.get(), 0, y);
    const uint8_t* second = Row<uint8_t>(*equal.get(), 0, y);
    for (int x = 0; x < mask->width; ++x) {
      if (masked[x] == 0) continue;
      toReference += distance(brighten[levels[x]], first[x]);
      toEqual += distance(brighten[levels[x]], second[x]);
    }
  }
  return toReference <= toEqual;
}

// Bright ghosts with two equal normal exposures: the reference takes over what the
// second one shows if the low exposure shows that too. If not, that would only put
// things into the picture, and it's the second one that must give way: the low
// exposure follows its motion.
int RepairHighByEqualFrame(Run& run, const Rect& rect) {
  Image* reference = run.Frame(0);
  const int ref = run.roles[0], equal = run.roles[3];
  RectMotion motion(rect);
  Crop mask(rect), warped(rect), low(rect), other(rect), blended(rect);
  QHDR_TRY(motion.Allocate(run));
  QHDR_TRY(mask.CreateFrom(*run.workA));
  QHDR_TRY(warped.CreateFrom(*reference));
  QHDR_TRY(low.CreateFrom(*run.Frame(1)));
  QHDR_TRY(other.CreateFrom(*run.Frame(3)));
  QHDR_TRY(blended.CreateFrom(*run.Frame(3)));
  uint8_t brighten[256];
  MatchHistLut(run.hist[run.roles[1]], run.hist[ref], brighten);
  if (LowFollowsReference(mask, low, warped, other, brighten))
    return warped.PasteInto(run.Frame(3));

  SideTask blend;
  blend.Start([&] { return MaskLutBlend(run.mem, other.get(), blended.get(), low.get()); });
  QHDR_TRY(motion.Measure(run, other.get(), warped.get()));
  QHDR_TRY(motion.Warp(run, reference, &warped));
  QHDR_TRY(blend.Join());
  QHDR_TRY(RepairWarpByRef(run.mem, warped.get(), blended.get(), mask.get(), motion.x(), motion.y(),
                           kBlock, run.hist[ref], run.hist[equal]));
  return warped.PasteInto(reference);
}

// The same with a darker frame (role 4) in the second one's place.
int RepairHighByDarkerFrame(Run& run, const Rect& rect) {
  Image* reference = run.Frame(0);
  RectMotion motion(rect);
  Crop mask(rect), warped(rect), darker(rect), matched(rect);
  QHDR_TRY(motion.Allocate(run));
  QHDR_TRY(mask.CreateFrom(*run.workA));
  QHDR_TRY(warped.CreateFrom(*reference));
  QHDR_TRY(darker.CreateFrom(*run.Frame(4)));
  QHDR_TRY(matched.Create(QVL_PAF_GRAY));
  QHDR_TRY(PostRegionBlendHook(run.mem, darker.get()));

  uint8_t lut[256];
  MatchHistLut(run.hist[run.roles[4]], run.hist[run.roles[0]], lut);
  ApplyLut(*darker.get(), matched.get(), lut);
  QHDR_TRY(motion.Measure(run, matched.get(), warped.get()));
  QHDR_TRY(motion.Warp(run, reference, &warped));
  QHDR_TRY(RepairWarpByRefBGR(run.mem, warped.get(), darker.get(), mask.get(), motion.x(),
                              motion.y(), kBlock));
  return warped.PasteInto(reference);
}

// Brings a frame's colours to those of another.
struct ColourTables {
  uint8_t blue[256], green[256], red[256];

  int Match(const Image& from, const Image& to);
};

int CountColours(const Image& frame, uint32_t hist[3][256]) {
  constexpr int kScale = 8;
  const int width = DownscaledSize(frame.width, kScale);
  const int height = DownscaledSize(frame.height, kScale);
  ImageGuard yuv, bgr;
  QHDR_TRY(CreateImage(yuv.out(), width, height, QVL_PAF_YUV444P, nullptr));
  QHDR_TRY(CreateImage(bgr.out(), width, height, QVL_PAF_BGR24, nullptr));
  QHDR_TRY(DownscaleImage(&frame, yuv.get(), kScale, nullptr));
  return ConvertAndCalcHist3(yuv.get(), bgr.get(), hist[0], hist[1], hist[2]);
}

int ColourTables::Match(const Image& from, const Image& to) {
  uint32_t fromHist[3][256], toHist[3][256];
  QHDR_TRY(CountColours(from, fromHist));
  QHDR_TRY(CountColours(to, toHist));
  MatchHistLut(fromHist[0], toHist[0], blue);
  MatchHistLut(fromHist[1], toHist[1], green);
  MatchHistLut(fromHist[2], toHist[2], red);
  return QHDR_OK;
}

// Other ghosts with two equal normal exposures: the low exposure and the second
// normal one are brought to where the reference shows things, or take its pixels.
int RepairLowByReference(Run& run, const Rect& rect) {
  const uint32_t* refHist = run.hist[run.roles[0]];
  const uint32_t* lowHist = run.hist[run.roles[1]];
  RectMotion motion(rect);
  Crop mask(rect), reference(rect), equal(rect), low(rect), recoloured(rect), darkened(rect);
  QHDR_TRY(motion.Allocate(run));
  QHDR_TRY(mask.CreateFrom(*run.workA));
  QHDR_TRY(reference.CreateFrom(*run.Frame(0)));
  QHDR_TRY(equal.CreateFrom(*run.Frame(3)));
  QHDR_TRY(low.Create(run.Frame(1)->format));
  QHDR_TRY(recoloured.Create(reference->format));
  QHDR_TRY(darkened.CreateFrom(*run.Frame(0)));

  QHDR_TRY(motion.Measure(run, reference.get(), equal.get()));
  QHDR_TRY(motion.Warp(run, run.Frame(1), &low));
  QHDR_TRY(motion.Warp(run, run.Frame(3), &equal));

  ColourTables colours;
  QHDR_TRY(colours.Match(*run.Frame(0), *run.Frame(1)));
  QHDR_TRY(AdjustNVByBGRLuts(reference.get(), recoloured.get(), colours.blue, colours.green,
                             colours.red));
  uint8_t darken[256], brighten[256];
  MatchHistLut(refHist, lowHist, darken);
  darken[255] = darken[254];  // clipped pixels tell nothing about the low exposure
  ApplyLut(*reference.get(), darkened.get(), darken);
  MatchHistLut(lowHist, refHist, brighten);
  QHDR_TRY(HighGhostBlend(run.mem, reference.get(), recoloured.get(), darkened.get(), low.get(),
                          equal.get(), mask.get(), brighten, motion.x(), motion.y(), kBlock));
  QHDR_TRY(low.PasteInto(run.Frame(1)));
  return equal.PasteInto(run.Frame(3));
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
    QHDR_TRY(CopyImageRect(frame, &ghosts.rects[i], repaired[i].get(), nullptr));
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

  const Image& faces = *run.faceMask;
  ImageGuard keep;
  QHDR_TRY(CreateImage(keep.out(), normal->width, normal->height, QVL_PAF_GRAY, nullptr));
  ScaleCopyPlane(keep->plane[0], keep->width, keep->height, keep->pitch[0], faces.plane[0],
                 faces.width, faces.height, faces.pitch[0], nullptr, kSmallShift);
  return RepairSideBySide(run.maskGhostRects, normal, [&](const Rect& rect, Image* out) {
    return run.tenBit() ? High_BlendNormImgRectMask_10Bit(run.mem, normal, low, mask, keep.get(),
                                                          out, rect, run.lumTorrent, run.bitDepth)
                        : High_BlendNormImgRectMask(run.mem, normal, low, mask, keep.get(), out,
                                                    rect, run.lumTorrent);
  });
}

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
  if (run.highGhostRects.count + run.maskGhostRects.count == 0) return QHDR_OK;
  QHDR_TRY(EnlargeMask(run, *run.diffMap, run.workA.get()));
  switch (run.inputMode) {
    case 3:
    case 6:
      return RepairInTurn(run, run.highGhostRects, RepairHighByEqualFrame);
    case 4:
      return RepairNormalByLow(run);
    case 5:
      return RepairInTurn(run, run.highGhostRects, RepairHighByDarkerFrame);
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
