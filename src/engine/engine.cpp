#include "engine/engine.h"

#include <climits>

#include "engine/checks.h"
#include "face/model_runner.h"
#include "gpu/ocl_handle.h"
#include "platform/memory.h"

namespace {

// A refused frame or setting leaves nothing of the capture.
int ForgetOnFailure(Engine* engine, int code) {
  if (code != QHDR_OK) QHDR_ResetEngine(engine);
  return code;
}

int CheckFrame(const Capture& capture, const Image* image, int32_t ionFD, float ev) {
  if (capture.inputCount >= kMaxHeldFrames) {
    return Refuse(QHDR_ERR_FRAME_OVERFLOW, "frame %d", capture.inputCount + 1);
  }
  QHDR_TRY(CheckEV(ev));
  QHDR_TRY(CheckIonFD(ionFD));
  return CheckInputImage(image);
}

}  // namespace

int QHDR_CreateEngine(Engine** out, uint32_t flag) {
  auto* engine = static_cast<Engine*>(MMemAlloc(nullptr, sizeof(Engine)));
  if (!engine) return QHDR_ERR_NO_MEMORY;
  *engine = {};
  engine->ocl = CreateHdrOcl(flag);
  const int code =
      engine->ocl ? ModelRunner_Create(kPortraitModel, &engine->modelRunner) : QHDR_ERR_OCL_INIT;
  if (code != QHDR_OK) {
    QHDR_DestroyEngine(engine);
    return code;
  }
  *out = engine;
  return QHDR_OK;
}

int QHDR_DestroyEngine(Engine* engine) {
  if (engine->ocl) DestroyHdrOcl(engine->ocl);
  ModelRunner_Destroy(&engine->modelRunner);
  MMemFree(nullptr, engine);
  return QHDR_OK;
}

void QHDR_ResetEngine(Engine* engine) { engine->capture = {}; }

int QHDR_InputFrame(Engine* engine, Image* image, bool isReference, int32_t ionFD, float ev) {
  Capture& capture = engine->capture;
  QHDR_TRY(ForgetOnFailure(engine, CheckFrame(capture, image, ionFD, ev)));
  const int index = capture.inputCount++;
  capture.images[index] = image;
  capture.ionFD[index] = static_cast<uint32_t>(ionFD);
  capture.EV[index] = ev;
  if (isReference) capture.refIndex = index;
  return QHDR_OK;
}

int QHDR_SetISO(Engine* engine, int32_t iso) { return ForgetOnFailure(engine, CheckISO(iso)); }

int QHDR_SetFaceInfo(Engine* engine, const QHDR_FACE* faces) {
  // Without a frame nothing bounds the faces; the input mode is then refused.
  const Image* frame = engine->capture.images[0];
  const int width = frame ? frame->width : INT_MAX, height = frame ? frame->height : INT_MAX;
  QHDR_TRY(ForgetOnFailure(engine, CheckFaceInfo(faces, kMaxFaces, width, height)));
  engine->capture.callerFaces = faces;
  return QHDR_OK;
}

int QHDR_SetInputMode(Engine* engine, int32_t mode) {
  QHDR_TRY(ForgetOnFailure(engine, CheckInputMode(mode, engine->capture.inputCount)));
  engine->capture.inputMode = mode;
  return QHDR_OK;
}

int QHDR_SetSceneType(Engine* engine, int32_t type) {
  QHDR_TRY(ForgetOnFailure(engine, CheckSceneType(type)));
  engine->capture.sceneType = type;
  return QHDR_OK;
}

int QHDR_SetFrameIndex(Engine* engine, int32_t index, int32_t count) {
  return ForgetOnFailure(engine, CheckFrameIndex(index, count));
}

int QHDR_SetLowInfo(Engine* engine, int64_t flag, float blueGain, float redGain) {
  QHDR_TRY(ForgetOnFailure(engine, CheckLowInfo(flag, blueGain, redGain)));
  engine->capture.lowFlag = flag;
  engine->capture.blueGain = blueGain;
  engine->capture.redGain = redGain;
  return QHDR_OK;
}

int QHDR_SetParams(Engine* engine, const QHDR_PARAMS& params) {
  QHDR_TRY(ForgetOnFailure(engine, CheckParams(params)));
  engine->capture.params = params;
  return QHDR_OK;
}
