// One fusion run: what its stages share, and the stages themselves. The list of
// stages of each run stands in run.cpp.
#pragma once

#include <climits>
#include <cstdint>
#include <span>

#include "engine/engine.h"
#include "face/people_masks.h"
#include "gpu/svm_image.h"
#include "image/format.h"
#include "image/image.h"
#include "merge/ghost_rects.h"
#include "merge/luminance.h"
#include "platform/memory.h"
#include "platform/workers.h"
#include "registration/transform.h"

constexpr int kMaxRunFrames = 4;
constexpr int kMaxRoles = 7;

// Small images are the frames divided by 4, on which most decisions are made.
constexpr int kSmallScale = 4;
constexpr int kSmallShift = 2;

// Motion is known for blocks of 16 x 16 pixels.
constexpr int kBlock = 16;

// Places of the two full-size work planes in the list of images.
constexpr int kWorkSlotA = 5;
constexpr int kWorkSlotB = 6;

// A set of frame roles.
template <typename... Role>
constexpr uint8_t Roles(Role... role) {
  return static_cast<uint8_t>(((1 << role) | ... | 0));
}

// What an input mode does with its frames. Role 0 is the frame that all others are
// compared with, role 1 the (darkest) low exposure.
struct ModePlan {
  int8_t roles[kMaxRoles];  // the frame that plays each role; 0 where there is none
  uint8_t globalRoles;      // aligned as a whole, on the small images
  uint8_t localRoles;       // aligned block by block
  bool compared;            // aligned small images serve the search for ghosts
  // The low exposure shows too little for single blocks to be found in it. They move as
  // those of role 3 do, which is exposed like the reference; and so does the whole frame
  // when even that can't be aligned.
  bool lowFollows;
  int8_t fusedFrames;  // the first ones; the others only tell motion
};

// Everything that a run allocates or borrows. Its destructor waits for the side
// task and releases all.
struct Run {
  Run(Engine* engine, Image* out, int32_t outIonFD, int bitDepth);

  bool tenBit() const { return bitDepth > 8; }
  size_t BlockCount() const { return size_t(gridCols) * gridRows; }
  Image* Frame(int role) const { return images[roles[role]]; }

  // Calls work(i) for every frame that plays one of the roles, side by side, but not
  // for the reference frame.
  template <typename Function>
  [[nodiscard]] int ForEachRole(uint8_t wanted, Function&& work) const {
    int frames[kMaxRunFrames];
    int count = 0;
    for (int i = 0; i < inputCount; ++i) {
      if (i != refIndex && HasRole(i, wanted)) frames[count++] = i;
    }
    return ForEachItem(count, [&](int k) { return work(frames[k]); });
  }
  bool HasRole(int frame, uint8_t wanted) const;

  // Given.
  Engine* engine;
  const Capture& capture;
  static constexpr void* mem = nullptr;  // everything comes from the process heap
  OCLHandle* ocl;
  int bitDepth;
  Image* callerOut;
  const Image* callerReference = nullptr;  // the caller's frame of role 0
  int32_t outIonFD;

  // Frames in input order, and the work planes behind them. They are the caller's
  // own when `inPlace`, else working copies.
  bool inPlace = false;
  bool highBitInput = false;  // the caller's frames came as 0xF01
  int inputCount;
  Image* images[kWorkSlotB + 1] = {};
  uint32_t ionFD[kWorkSlotB + 1] = {};
  Image* output = nullptr;
  SvmImageGuard copies[kMaxRunFrames];
  SvmImageGuard outputCopy;

  int inputMode;
  const ModePlan* plan = nullptr;
  int refIndex;
  int32_t roles[11] = {};  // as the fusions take it: roles, work slots, two zeros

  // Of each frame's small image.
  SvmImageGuard smallImages[kMaxRunFrames];
  uint32_t hist[kMaxRunFrames][256];
  int32_t meanLuma[kMaxRunFrames];

  // Motion of each frame against the reference: of the small images as a whole, and of
  // the frame's blocks by the last alignment. The reference keeps zeros.
  GlobalTransform transforms[kMaxRunFrames];
  Rect validRect[kMaxRunFrames];
  int32_t alignFailed[kMaxRunFrames] = {};
  SvmImageGuard alignedSmall[kMaxRunFrames];
  int gridCols = 0;
  int gridRows = 0;
  Scratch<int32_t> blockOffX[kMaxRunFrames];
  Scratch<int32_t> blockOffY[kMaxRunFrames];
  Rect covered = {0, 0, INT_MAX, INT_MAX};  // the part of the picture that no warp left empty

  // Small gray masks.
  SvmImageGuard ghostMaskSmall[kMaxRunFrames];  // 0 to 128: how far a frame may be used
  SvmImageGuard diffMap;                        // where frames show different things
  SvmImageGuard diffAux;
  SvmImageGuard overGhostMap;  // the same with the over exposure
  SvmImageGuard portraitMask;
  SvmImageGuard faceMask;
  SvmImageGuard ghostMap;  // 0/255: faces among the differences

  // Full-size scratch images, which stages use one after the other: gray planes, and a
  // frame.
  SvmImageGuard workA;
  SvmImageGuard workB;
  SvmImageGuard warpWork;

  FaceArrays callerFaces;
  FaceArrays runFaces;

  LumTorrent lumTorrent = {};
  int64_t giveUpFlag = 0;
  GhostRectList highGhostRects = {};
  GhostRectList noHighGhostRects = {};
  GhostRectList maskGhostRects = {};
  GhostRectList overGhostRects0 = {};
  GhostRectList overGhostRects1 = {};

  SideTask gpuWarp;  // goes on beside the stages up to the search for ghosts
};

// Refuses an output or frames that the run can't serve; writes nothing.
[[nodiscard]] int RunCheckStage(Run& run);

struct Stage {
  const char* name;
  int (*run)(Run& run);
};

// What a run does after the check, in order. A failed stage ends it.
std::span<const Stage> StagesOf(int bitDepth);

// Each stage returns 0 or the code that ends the run, and does nothing in modes that
// don't need it.

// Fixes which frame plays which role.
[[nodiscard]] int ModeSetupStage(Run& run);
// Takes the frames over: in place, or as copies of the output's size.
[[nodiscard]] int BufferModeStage(Run& run);
[[nodiscard]] int WorkAllocStage(Run& run);
[[nodiscard]] int SmallImgStage(Run& run);
[[nodiscard]] int GlobalAlignStage(Run& run);
[[nodiscard]] int GlobalWarpStage(Run& run);
[[nodiscard]] int GhostDetectStage(Run& run);
// Applies the caller's colour gains to the low exposure.
[[nodiscard]] int LowImgModifyStage(Run& run);
// Repair ghosts on bright ground, and all others.
[[nodiscard]] int HighGhostRepairStage(Run& run);
[[nodiscard]] int NoHighGhostRepairStage(Run& run);
[[nodiscard]] int OverRegionStage(Run& run);
[[nodiscard]] int LocalAlignStage(Run& run);
[[nodiscard]] int MaskConstructStage(Run& run);
// Completes the lights that somebody hides in the low exposure.
[[nodiscard]] int HiddenLightStage(Run& run);
// Prepares the planes by which the fusion weighs highlights.
[[nodiscard]] int ZigzagOrBrightStage(Run& run);
[[nodiscard]] int FusionStage(Run& run);
// Cuts the borders that alignment left empty, enhances the colours and hands the
// result over.
[[nodiscard]] int FinishStage(Run& run);

// Writes runFaces and portraitMask from the frame of role 0.
//   small  its small copy, or null to have one made
[[nodiscard]] int MaskPeople(Run& run, const Image* small, FaceSource source);

// Cuts off `covered` what a warp by the offsets leaves empty in the fused frames. Borders of
// up to `ignored` pixels stay.
void NarrowCovered(Run& run, int ignored);

// Enlarges a small mask to plane 0 of a full-size image.
[[nodiscard]] int EnlargeMask(const Run& run, const Image& mask, Image* full);

// Writes the caller's reference frame into the output after a failed stage.
// Returns `code`, or the code of its own failure.
[[nodiscard]] int OutputReferenceOnFailure(const Run& run, int code);
