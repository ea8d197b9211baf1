// The start of a run: what it accepts, who plays which role, and its memory.
#include <algorithm>
#include <cmath>

#include "engine/checks.h"
#include "engine/frame_copy.h"
#include "engine/run.h"
#include "gpu/ocl_handle.h"
#include "image/convert.h"
#include "image/downscale.h"
#include "image/histogram.h"

namespace {

constexpr ModePlan kPlans[] = {
    // roles, globalRoles, localRoles, compared, lowFollows, fusedFrames
    {},
    {{0, 1, 2, 3}, Roles(1, 2), Roles(1, 2), false, false, 3},
    {},  // runs as mode 1
    {{0, 1, 2, 3}, Roles(1, 2, 3), Roles(2, 3), true, true, 3},
    {{0, 1}, Roles(1), 0, true, false, 2},
    {{0, 2, 0, 0, 1, 0, 3}, Roles(1, 4, 6), Roles(1, 4), true, false, 3},
    {{0, 1, 2, 3}, Roles(1, 3), Roles(3), true, true, 2},
    {{0, 1, 0, 0, 0, 2}, Roles(0, 1, 5), Roles(0, 1, 5), false, false, 3},
};

uint32_t LowBitFormat(uint32_t format) {
  return format == QVL_PAF_P010_MSB ? static_cast<uint32_t>(QVL_PAF_P010_LSB) : format;
}

bool SameLayout(const Image& a, const Image& b) {
  return a.width == b.width && a.height == b.height && a.pitch[0] == b.pitch[0] &&
         a.pitch[1] == b.pitch[1];
}

// Camera buffers are worked on in place when all stages can treat them alike.
bool CanWorkInPlace(const Run& run) {
  const Image& out = *run.callerOut;
  if (run.tenBit() || run.outIonFD == 0 || (out.width | out.height) % 2 != 0) return false;
  for (int i = 0; i < run.inputCount; ++i) {
    if (run.ionFD[i] == 0 || !SameLayout(*run.images[i], out)) return false;
  }
  return true;
}

// Callers get their 0xF01 frames back as 0xF02.
int ConvertHighBitFrames(Run& run) {
  if (run.images[0]->format != QVL_PAF_P010_MSB) return QHDR_OK;
  run.highBitInput = true;
  for (int i = 0; i < run.inputCount; ++i) run.images[i]->format = QVL_PAF_P010_LSB;
  return ForEachItem(run.inputCount, [&](int i) -> int {
    // Frames may share their pixels, which must be shifted once only.
    const bool seen = std::any_of(run.images, run.images + i, [&](const Image* earlier) {
      return earlier->plane[0] == run.images[i]->plane[0];
    });
    if (!seen) P010MsbToLsb(run.images[i], run.images[i]);
    return QHDR_OK;
  });
}

// Brings the caller's faces from frame 0 to its working copy.
void MoveFaces(Run& run, const Rect& window) {
  const QHDR_FACE& given = *run.capture.callerFaces;
  QHDR_FACE& faces = run.callerFaces.list;
  for (int i = 0; i < given.count; ++i) {
    const Rect& face = given.rects[i];
    const Rect moved = {std::max(face.left - window.left, 0), std::max(face.top - window.top, 0),
                        std::min(face.right - window.left, Width(window)),
                        std::min(face.bottom - window.top, Height(window))};
    if (Width(moved) <= 0 || Height(moved) <= 0) continue;
    faces.rects[faces.count] = moved;
    faces.orientation[faces.count++] = given.orientation[i];
  }
}

int CreateSmall(const Run& run, uint32_t format, SvmImageGuard* image) {
  return CreateSvmImage(run.mem, DownscaledSize(run.images[0]->width, kSmallScale),
                        DownscaledSize(run.images[0]->height, kSmallScale), format, image->out());
}

int CreateFull(const Run& run, uint32_t format, SvmImageGuard* image) {
  return CreateSvmImage(run.mem, run.images[0]->width, run.images[0]->height, format, image->out());
}

int CreateOffsets(Scratch<int32_t>* offsets, size_t count) {
  if (!offsets->Allocate(nullptr, count)) return QHDR_ERR_NO_MEMORY;
  std::fill_n(offsets->get(), count, 0);
  return QHDR_OK;
}

int MakeSmallImg(const Image* frame, Image* small, uint32_t hist[256], int32_t* mean) {
  QHDR_TRY(DownscaleImage(frame, small, kSmallScale, nullptr));
  *mean = CalcMeanLuma(small->plane[0], small->width, small->height, small->pitch[0], hist, 1);
  return QHDR_OK;
}

}  // namespace

Run::Run(Engine* engine, Image* out, int32_t outIonFD, int bitDepth)
    : engine(engine),
      capture(engine->capture),
      ocl(engine->ocl),
      bitDepth(bitDepth),
      callerOut(out),
      outIonFD(outIonFD),
      inputCount(capture.inputCount),
      inputMode(capture.inputMode),
      refIndex(capture.refIndex) {
  std::copy_n(capture.images, inputCount, images);
  std::copy_n(capture.ionFD, inputCount, ionFD);
}

bool Run::HasRole(int frame, uint8_t wanted) const {
  for (int role = 0; role < kMaxRoles; ++role) {
    if ((wanted >> role & 1) != 0 && roles[role] == frame) return true;
  }
  return false;
}

int RunCheckStage(Run& run) {
  if (run.tenBit() && run.inputMode != 3 && run.inputMode != 4) return QHDR_ERR_INPUT_MODE;
  QHDR_TRY(CheckIonFD(run.outIonFD));
  QHDR_TRY(CheckInputImage(run.callerOut));
  const uint32_t format = run.images[0]->format;
  if (IsTenBitFrame(format) != run.tenBit()) return QHDR_ERR_UNSUPPORTED;
  const uint32_t outFormat = run.callerOut->format;
  if (outFormat != format && outFormat != LowBitFormat(format)) return QHDR_ERR_UNSUPPORTED;
  for (int i = 1; i < run.inputCount; ++i) {
    if (LowBitFormat(run.images[i]->format) != LowBitFormat(format)) return QHDR_ERR_UNSUPPORTED;
  }
  return QHDR_OK;
}

int ModeSetupStage(Run& run) {
  if (run.inputMode == 2) {  // the same frames as mode 1, the low exposure first
    std::swap(run.images[0], run.images[1]);
    std::swap(run.ionFD[0], run.ionFD[1]);
    run.inputMode = 1;
  }
  const float* ev = run.capture.EV;
  // Without a brighter frame, the run does with the two normal ones and the low one.
  if (run.inputMode == 3 && std::fabs(double{ev[0] - ev[2]}) < 1e-6) run.inputMode = 6;
  if (run.inputMode != 7) run.refIndex = 0;
  run.callerReference = run.images[0];
  run.plan = &kPlans[run.inputMode];
  std::copy_n(run.plan->roles, kMaxRoles, run.roles);
  run.roles[kMaxRoles] = kWorkSlotA;
  run.roles[kMaxRoles + 1] = kWorkSlotB;
  return QHDR_OK;
}

int BufferModeStage(Run& run) {
  QHDR_TRY(ConvertHighBitFrames(run));
  run.inPlace = CanWorkInPlace(run);
  SetOclMemoryMode(run.ocl, run.inPlace ? kImportFrames : kCopiedFrames);
  const Image& out = *run.callerOut;
  for (int i = 0; i < run.inputCount; ++i) {
    if (run.images[i]->width < out.width || run.images[i]->height < out.height) {
      return QHDR_ERR_IMAGE;
    }
  }
  const int width = out.width & ~1, height = out.height & ~1;
  if (run.capture.callerFaces) MoveFaces(run, CentreWindow(*run.images[0], width, height));
  if (run.inPlace) {
    run.output = run.callerOut;
    return QHDR_OK;
  }

  const uint32_t format = LowBitFormat(out.format);
  QHDR_TRY(CreateSvmImage(run.mem, width, height, format, run.outputCopy.out()));
  run.output = run.outputCopy.get();
  run.outIonFD = 0;
  return ForEachItem(run.inputCount, [&](int i) -> int {
    QHDR_TRY(CreateSvmImage(run.mem, width, height, format, run.copies[i].out()));
    CopyCentre(*run.images[i], run.copies[i].get());
    run.images[i] = run.copies[i].get();
    run.ionFD[i] = 0;
    return QHDR_OK;
  });
}

int WorkAllocStage(Run& run) {
  const Image& frame = *run.images[0];
  run.gridCols = OffsetMapSize(frame.width, kBlock);
  run.gridRows = OffsetMapSize(frame.height, kBlock);
  for (int i = 0; i < run.inputCount; ++i) {
    QHDR_TRY(CreateOffsets(&run.blockOffX[i], run.BlockCount()));
    QHDR_TRY(CreateOffsets(&run.blockOffY[i], run.BlockCount()));
    QHDR_TRY(CreateSmall(run, QVL_PAF_YUV444P, &run.smallImages[i]));
    if (run.plan->compared) QHDR_TRY(CreateSmall(run, QVL_PAF_YUV444P, &run.alignedSmall[i]));
    SvmImageGuard& ghostMask = run.ghostMaskSmall[i];
    QHDR_TRY(CreateSmall(run, QVL_PAF_GRAY, &ghostMask));
    MMemSet(ghostMask->plane[0], 128, int64_t{ghostMask->pitch[0]} * ghostMask->height);
  }
  for (SvmImageGuard* mask : {&run.diffMap, &run.diffAux, &run.overGhostMap, &run.portraitMask,
                              &run.faceMask, &run.ghostMap}) {
    QHDR_TRY(CreateSmall(run, QVL_PAF_GRAY, mask));
  }
  QHDR_TRY(CreateFull(run, frame.format, &run.warpWork));
  const int mode = run.inputMode;
  if (run.tenBit() && mode != 4) return QHDR_OK;
  QHDR_TRY(CreateFull(run, QVL_PAF_GRAY, &run.workB));
  if (mode != 7) QHDR_TRY(CreateFull(run, QVL_PAF_GRAY, &run.workA));
  run.images[kWorkSlotA] = run.workA.get();
  run.images[kWorkSlotB] = run.workB.get();
  return QHDR_OK;
}

int SmallImgStage(Run& run) {
  constexpr int kMaxBrightnessStep = 10;  // between equal exposures
  QHDR_TRY(ForEachItem(run.inputCount, [&](int i) -> int {
    return MakeSmallImg(run.images[i], run.smallImages[i].get(), run.hist[i], &run.meanLuma[i]);
  }));
  const int32_t* mean = run.meanLuma;
  if (run.inputMode == 4 && mean[0] < mean[1]) return QHDR_ERR_INVALID_PARAM;
  if (run.inputMode == 3 &&
      std::abs(mean[run.roles[3]] - mean[run.roles[0]]) > kMaxBrightnessStep) {
    return QHDR_ERR_FRAMES_DIFFER;
  }
  return QHDR_OK;
}
