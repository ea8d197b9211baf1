// One fusion run: what its steps share. modes.cpp lists the steps.
#pragma once

#include <cstdint>
#include <span>

#include "engine/engine.h"
#include "engine/frame.h"
#include "engine/modes.h"
#include "face/people_masks.h"
#include "gpu/ocl_handle.h"
#include "merge/ghosts/ghost_rects.h"
#include "platform/workers.h"

constexpr int kMaxRunFrames = 4;

// Small copies are divided by 4.
constexpr int kSmallScale = 4;
constexpr int kSmallShift = 2;

// Where the frames show different things: on small gray masks, and as rectangles of the
// frames.
struct Ghosts {
  SvmImageGuard map;
  SvmImageGuard overMap;  // the same with the over exposure
  GhostRectList bright = {};
  GhostRectList others = {};
  GhostRectList overAlone = {};
  GhostRectList overToo = {};  // those of the over exposure that overlap a bright one
};

// Who is in the reference frame. Masks are small and gray.
struct People {
  FaceArrays given;  // by the caller
  FaceArrays found;
  SvmImageGuard portraits;
  SvmImageGuard faces;
  SvmImageGuard movedFaces;  // 0/255: faces among the differences
};

// Everything that a run allocates or borrows. Its destructor waits for the task beside it
// and releases all.
struct Run {
  Run(Engine* engine, const Recipe& recipe, int bitDepth, Image* out, int32_t outFd);
  Run(const Run&) = delete;
  Run& operator=(const Run&) = delete;

  // The frames that the mode has, the reference first.
  std::span<Frame* const> Frames() const { return {frames, size_t(frameCount)}; }
  // Without the equal one, which only tells motion.
  std::span<Frame* const> FusedFrames() const {
    return {frames, size_t(equal ? frameCount - 1 : frameCount)};
  }

  Engine* engine;
  const Capture& capture;
  OCLHandle* ocl;
  const int bitDepth;

  // By what they show.
  Frame reference;  // the normal exposure, whose moment the result shows
  Frame low;        // the darkest one
  Frame middle;     // between these two
  Frame over;       // brighter than the reference
  Frame equal;      // exposed like the reference
  Frame* anchor;    // the one that the others are aligned to

  Image* callerOut;
  const Image* callerReference;
  // Whether frames and output are the caller's own, else working copies.
  bool inPlace = false;
  FrameBuffer output;
  SvmImageGuard outputCopy;

  Rect covered = {};  // the part of the picture that no warp left empty, on even pixels
  Ghosts ghosts;
  People people;

  // Full-size scratch images, which steps use one after the other.
  SvmImageGuard workFrame;
  SvmImageGuard workPlane;     // gray
  SvmImageGuard clippedEdges;  // gray: the edges of the reference's clipped areas

  // Goes on beside the next steps and uses workFrame, so the first one that needs it joins.
  SideTask beside;

 private:
  Frame* frames[kMaxRunFrames];
  int frameCount = 0;
};

// Calls work(frame) for all frames of the list side by side.
template <typename Function>
[[nodiscard]] int ForEachFrame(std::span<Frame* const> frames, Function&& work) {
  return ForEachItem(static_cast<int>(frames.size()), [&](int i) { return work(*frames[i]); });
}

// Make a small image, and a full-size gray one unless it is there already.
[[nodiscard]] int CreateSmall(const Run& run, uint32_t format, SvmImageGuard* image);
[[nodiscard]] int CreatePlane(const Run& run, SvmImageGuard* plane);

// Takes the steps in order, up to the first one that fails. Returns its code.
[[nodiscard]] int RunSteps(Run& run, std::span<const Step> steps, const StepObserver& observer);

// Writes the caller's reference frame into the output after a failed step.
// Returns `code`, or the code of its own failure.
[[nodiscard]] int OutputReferenceOnFailure(const Run& run, int code);

// Writes run.people from the reference.
[[nodiscard]] int MaskPeople(Run& run, FaceSource source);

// Enlarges a small mask to plane 0 of a full-size image.
[[nodiscard]] int EnlargeMask(const Run& run, const Image& mask, Image* full);
