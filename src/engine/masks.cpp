// Prepares what the fusion weighs the frames by.
#include "engine/steps.h"
#include "gpu/construct.h"
#include "image/downscale.h"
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

int MeasureColours(const Run& run, const Frame& frame, Colours* colours) {
  QHDR_TRY(CreateSmall(run, QVL_PAF_BGR24, &colours->bgr));
  QHDR_TRY(CreateSmall(run, QVL_PAF_GRAY, &colours->blend));
  return ConvertAndCalcHist3(frame.small.get(), colours->bgr.get(), colours->blue, colours->green,
                             colours->red);
}

}  // namespace

int MaskPeople(Run& run, FaceSource source) {
  People& people = run.people;
  return BuildFaceAndPortraitMasks(run.reference.image, run.reference.small.get(), kSmallScale,
                                   &people.given.list, &people.found.list, people.faces.get(),
                                   people.portraits.get(), source, run.engine->modelRunner);
}

int EnlargeMask(const Run& run, const Image& mask, Image* full) {
  return GpuCopyRect(run.ocl, full->plane[0], full->width, full->height, full->pitch[0],
                     mask.plane[0], mask.width, mask.height, mask.pitch[0], nullptr, kSmallShift);
}

int FindPeople(Run& run) { return MaskPeople(run, FaceSource::kCaller); }

int ReplaceDifferences(Run& run) {
  const std::span<Frame* const> frames = run.FusedFrames();
  const int count = static_cast<int>(frames.size());
  const Frame& reference = run.reference;
  Colours colours[kMaxRunFrames];  // of the reference first
  QHDR_TRY(ForEachItem(count, [&](int i) -> int {
    // Warps and repairs have changed the frames since they were measured.
    QHDR_TRY(DownscaleImage(frames[i]->image, frames[i]->small.get(), kSmallScale, nullptr));
    return MeasureColours(run, *frames[i], &colours[i]);
  }));
  const Colours& wanted = colours[0];
  QHDR_TRY(ForEachItem(count - 1, [&](int i) -> int {
    const Frame& frame = *frames[i + 1];
    const Colours& own = colours[i + 1];
    return construct_diffMask(reference.small.get(), frame.small.get(), reference.meanLuma,
                              frame.meanLuma, reference.hist, frame.hist, wanted.bgr.get(),
                              own.bgr.get(), frame.trust.get(), own.blend.get(),
                              run.ghosts.map.get(), run.ghosts.overMap.get());
  }));
  QHDR_TRY(CreatePlane(run, &run.workPlane));
  for (int i = 1; i < count; ++i) {
    const Colours& own = colours[i];
    QHDR_TRY(ConstructImg(run.ocl, reference.image, reference.fd, run.workFrame.get(),
                          frames[i]->image, frames[i]->fd, wanted.blue, wanted.green, wanted.red,
                          own.blue, own.green, own.red, own.blend.get(), run.workPlane.get(),
                          kSmallScale));
  }
  return QHDR_OK;
}

int FillLights(Run& run) { return FillHiddenLights(run.reference.image, run.low.image); }

int StartMarkingClippedEdges(Run& run) {
  QHDR_TRY(CreatePlane(run, &run.clippedEdges));
  run.beside.Start([&run] {
    return ZigzagMask(run.reference.image, run.reference.small.get(), kSmallShift,
                      run.clippedEdges.get(), run.workFrame.get());
  });
  return QHDR_OK;
}

int MarkLargeClippedAreas(Run& run) {
  const Frame& reference = run.reference;
  SvmImageGuard rings;
  QHDR_TRY(CreateSmall(run, QVL_PAF_GRAY, &rings));
  QHDR_TRY(OverEdge(reference.small.get(), rings.get()));
  QHDR_TRY(CreatePlane(run, &run.clippedEdges));
  QHDR_TRY(EnlargeMask(run, *rings, run.clippedEdges.get()));
  return GpuZigzagMask(run.ocl, run.clippedEdges.get(), reference.image, reference.fd,
                       run.workFrame.get(), 1);
}
