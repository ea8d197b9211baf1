// The exported functions: a thin layer that keeps the caller's settings between
// captures and hands them to the engine.
#include "qel_hdr.h"

#include <algorithm>

#include "engine/checks.h"
#include "engine/engine.h"
#include "image/format.h"
#include "platform/memory.h"

struct QEL_HDR_CONTEXT {
  Engine* engine;
  void* callback;
  void* userData;

  QEL_HDR_INPUTINFO* inputList;  // the caller's; null between captures
  bool listSeen;                 // since the handle was opened
  int32_t refIndex;

  QHDR_FACE faces;  // points into the two arrays
  Rect faceRects[kMaxFaces];
  int32_t faceOrientation[kMaxFaces];

  int32_t sceneType;
  int32_t frameIndex;
  int32_t frameCount;
  int64_t lowFlag;
  float blueGain;
  float redGain;
  QEL_HDR_PARAM param;
};

namespace {

constexpr int kListFrames = 4;

constexpr QEL_HDR_VERSION kVersion = {5,
                                      0,
                                      12523,
                                      1614,
                                      "Quelvar_HDR_5.0.125235105.1614_#23318-15-B14645-R463713",
                                      "03/24/2025",
                                      "Fuses differently exposed frames into one."};

bool ValidFace(const Rect& rect, int32_t orientation) {
  return rect.left >= 0 && rect.top >= 0 && rect.right > rect.left && rect.bottom > rect.top &&
         orientation >= 0;
}

// One broken face makes the whole list doubtful: the capture then has none.
void CopyFaceList(const QEL_HDR_FACEINFO* from, QHDR_FACE* to) {
  to->count = 0;
  if (!from || !from->rects || !from->orientation) return;
  const int count = std::min(from->count, kMaxFaces);
  for (int i = 0; i < count; ++i) {
    if (!ValidFace(from->rects[i], from->orientation[i])) return;
    to->rects[i] = from->rects[i];
    to->orientation[i] = from->orientation[i];
  }
  to->count = std::max(count, 0);
}

void FillGray(const Image& image) {
  const FormatInfo& format = *FindFormat(image.format);
  for (int k = 0; k < format.planes; ++k) {
    const int bytes = LineBytes(format.plane[k], image.width);
    for (int y = 0; y < image.height / format.plane[k].yShare; ++y) {
      if (format.sampleBytes == 1) {
        std::fill_n(Row<uint8_t>(image, k, y), bytes, uint8_t{128});
      } else {
        const uint16_t gray = image.format == QVL_PAF_P010_MSB ? 512 << 6 : 512;
        std::fill_n(Row<uint16_t>(image, k, y), bytes / 2, gray);
      }
    }
  }
}

// Without a run there is still a picture to deliver: the reference frame, or a
// gray one where sizes differ. 10-bit outputs of the frame's size stay as they are.
void WriteFallbackOutput(const QEL_HDR_CONTEXT& handle, Image* out) {
  if (!handle.inputList || !HasWholePlanes(*out)) return;
  const Image& reference = handle.inputList->frames[handle.refIndex];
  if (reference.width != out->width || reference.height != out->height) {
    FillGray(*out);
  } else if (HasWholePlanes(reference) && !IsTenBitFrame(out->format)) {
    (void)CopyImage(out, &reference);
  }
}

int ApplySettings(const QEL_HDR_CONTEXT& handle, int32_t inputMode, int32_t iso) {
  Engine* engine = handle.engine;
  const QHDR_PARAMS params = {.brightness = handle.param.first,
                              .saturation = handle.param.second,
                              .contrast = handle.param.third};
  QHDR_TRY(QHDR_SetFaceInfo(engine, &handle.faces));
  QHDR_TRY(QHDR_SetISO(engine, iso));
  QHDR_TRY(QHDR_SetInputMode(engine, inputMode));
  QHDR_TRY(QHDR_SetSceneType(engine, handle.sceneType));
  QHDR_TRY(QHDR_SetFrameIndex(engine, handle.frameIndex, handle.frameCount));
  QHDR_TRY(QHDR_SetLowInfo(engine, handle.lowFlag, handle.blueGain, handle.redGain));
  return QHDR_SetParams(engine, params);
}

int ProcessImpl(const QEL_HDR_CONTEXT& handle, Image* out, int32_t outIonFD, int32_t inputMode,
                int32_t iso) {
  const int refused = ApplySettings(handle, inputMode, iso);
  if (refused != QHDR_OK) {
    WriteFallbackOutput(handle, out);
    return refused;
  }
  // 10-bit frames are always copied, so no camera buffer plays a part.
  return IsTenBitFrame(handle.inputList->frames[0].format) ? QHDR_Run_10Bit(handle.engine, out, 0)
                                                           : QHDR_Run(handle.engine, out, outIonFD);
}

}  // namespace

int32_t QEL_HDR_Init(QEL_HDR_CONTEXT** out, uint32_t) {
  if (!out) return QHDR_ERR_INVALID_PARAM;
  *out = nullptr;
  auto* handle = static_cast<QEL_HDR_CONTEXT*>(MMemAlloc(nullptr, sizeof(QEL_HDR_CONTEXT)));
  if (!handle) return QHDR_ERR_NO_MEMORY;
  *handle = {};
  handle->faces = {0, handle->faceOrientation, handle->faceRects};
  handle->frameIndex = -1;
  handle->frameCount = 6;
  const int code = QHDR_CreateEngine(&handle->engine, 1);
  if (code != QHDR_OK) {
    MMemFree(nullptr, handle);
    return code;
  }
  *out = handle;
  return QHDR_OK;
}

int32_t QEL_HDR_Uninit(QEL_HDR_CONTEXT** handle) {
  if (!handle || !*handle) return QHDR_ERR_INVALID_PARAM;
  Engine* engine = (*handle)->engine;
  const int code = engine ? QHDR_DestroyEngine(engine) : QHDR_ERR_GENERAL;
  MMemFree(nullptr, *handle);
  *handle = nullptr;
  return code;
}

const QEL_HDR_VERSION* QEL_HDR_GetVersion() { return &kVersion; }

int32_t QEL_HDR_SetSceneType(QEL_HDR_CONTEXT* handle, int32_t sceneType) {
  if (!handle) return QHDR_ERR_INVALID_PARAM;
  handle->sceneType = sceneType;
  return QHDR_OK;
}

int32_t QEL_HDR_SetMFNRIndex(QEL_HDR_CONTEXT* handle, int32_t frameIndex, int32_t frameCount) {
  if (!handle) return QHDR_ERR_INVALID_PARAM;
  handle->frameIndex = frameIndex;
  handle->frameCount = frameCount;
  return QHDR_OK;
}

int32_t QEL_HDR_SetLowInfo(QEL_HDR_CONTEXT* handle, int64_t lowFlag, float blueGain,
                           float redGain) {
  if (!handle) return QHDR_ERR_INVALID_PARAM;
  handle->lowFlag = lowFlag;
  handle->blueGain = blueGain;
  handle->redGain = redGain;
  return QHDR_OK;
}

int32_t QEL_HDR_SetParam(QEL_HDR_CONTEXT* handle, const QEL_HDR_PARAM* param) {
  if (!handle || !param) return QHDR_ERR_INVALID_PARAM;
  handle->param = *param;
  return QHDR_OK;
}

int32_t QEL_HDR_GetDefaultParam(QEL_HDR_CONTEXT* handle, QEL_HDR_PARAM* out) {
  if (!handle || !out) return QHDR_ERR_INVALID_PARAM;
  *out = {};
  return QHDR_OK;
}

int32_t QEL_HDR_PreProcess(QEL_HDR_CONTEXT* handle, QEL_HDR_INPUTINFO* list, int32_t index,
                           int32_t refIndex) {
  if (!handle || !list) return QHDR_ERR_INVALID_PARAM;
  const int count = std::min(list->count, kListFrames);
  if (index < 0 || index >= count || refIndex < 0 || refIndex >= count) {
    return QHDR_ERR_INVALID_PARAM;
  }
  if (index == 0) {
    QHDR_ResetEngine(handle->engine);  // an earlier capture may have been given up
    handle->inputList = list;
    handle->listSeen = true;
    handle->refIndex = refIndex;
  }
  if (!handle->inputList) return QHDR_ERR_INVALID_PARAM;
  Image* frames = handle->inputList->frames;
  const uint32_t ionFD = IsTenBitFrame(frames[0].format) ? 0 : list->ionFD[index];
  return QHDR_InputFrame(handle->engine, &frames[index], refIndex == index,
                         static_cast<int32_t>(ionFD), list->EV[index]);
}

int32_t QEL_HDR_Process(QEL_HDR_CONTEXT* handle, QEL_HDR_FACEINFO* faces, QVL_OFFSCREEN* out,
                        int32_t outIonFD, int32_t inputMode, int32_t iso, uint32_t) {
  if (!handle || !out || !handle->listSeen) return QHDR_ERR_INVALID_PARAM;
  CopyFaceList(faces, &handle->faces);
  const int code = ProcessImpl(*handle, out, outIonFD, inputMode, iso);
  handle->inputList = nullptr;
  return code;
}

void QEL_HDR_SetCallback(QEL_HDR_CONTEXT* handle, void* callback, void* userData) {
  if (!handle) return;
  handle->callback = callback;
  handle->userData = userData;
}
