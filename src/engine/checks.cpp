#include "engine/checks.h"

#include <cmath>

#include "image/format.h"

namespace {

int CheckFace(const Rect& face, int orientation, int width, int height) {
  if (CheckIntRange(orientation, 1, 4)) {
    return Refuse(QHDR_ERR_FACE_INFO, "orientation %d of a face", orientation);
  }
  if (face.left < 0 || face.top < 0 || face.right > width || face.bottom > height) {
    return Refuse(QHDR_ERR_FACE_INFO, "face %d, %d to %d, %d in a frame of %d x %d", face.left,
                  face.top, face.right, face.bottom, width, height);
  }
  return QHDR_OK;
}

}  // namespace

int CheckIntRange(int64_t value, int64_t min, int64_t max) { return value < min || value > max; }

int CheckFloatRange(float value, float min, float max) { return !(value >= min && value <= max); }

int CheckFaceInfo(const QHDR_FACE* faces, int maxCount, int width, int height) {
  if (!faces) return Refuse(QHDR_ERR_FACE_INFO, "a missing face list");
  if (faces->count > maxCount) return Refuse(QHDR_ERR_FACE_INFO, "%d faces", faces->count);
  if (faces->count < 1) return QHDR_OK;
  if (!faces->orientation || !faces->rects) {
    return Refuse(QHDR_ERR_FACE_INFO, "a face list without arrays");
  }
  for (int i = 0; i < faces->count; ++i) {
    QHDR_TRY(CheckFace(faces->rects[i], faces->orientation[i], width, height));
  }
  return QHDR_OK;
}

int CheckInputMode(int mode, int frameCount) {
  // Frames of modes 0 to 7. The library runs mode 6 by itself, for mode 3 bursts.
  constexpr int kFrames[] = {0, 3, 3, 4, 2, 4, 0, 3};
  const bool known = mode >= 0 && mode <= 7 && kFrames[mode] != 0;
  if (known && frameCount == kFrames[mode]) return QHDR_OK;
  return Refuse(QHDR_ERR_INPUT_MODE, "input mode %d with %d frames", mode, frameCount);
}

int CheckISO(int32_t iso) {
  return CheckIntRange(iso, 0, 50000) ? Refuse(QHDR_ERR_ISO, "ISO %d", iso) : QHDR_OK;
}

int CheckEV(float ev) {
  return CheckFloatRange(ev, -5.01f, 3.01f) ? Refuse(QHDR_ERR_EV, "EV %g", double{ev}) : QHDR_OK;
}

int CheckSceneType(int32_t type) {
  return CheckIntRange(type, 0, 2) ? Refuse(QHDR_ERR_SCENE_TYPE, "scene type %d", type) : QHDR_OK;
}

int CheckFrameIndex(int index, int count) {
  return index >= count ? Refuse(QHDR_ERR_FRAME_INDEX, "frame index %d of %d", index, count)
                        : QHDR_OK;
}

int CheckLowInfo(int64_t flag, float blueGain, float redGain) {
  constexpr double kSmallestGain = 1e-6;
  if (flag == 0) return QHDR_OK;
  const bool usable = std::isfinite(blueGain) && std::isfinite(redGain) &&
                      (blueGain >= kSmallestGain || redGain >= kSmallestGain);
  return usable
             ? QHDR_OK
             : Refuse(QHDR_ERR_FRAME_INDEX, "gains %g and %g", double{blueGain}, double{redGain});
}

int CheckParams(const QHDR_PARAMS& params) {
  if (!CheckIntRange(params.brightness, -100, 100) && !CheckIntRange(params.saturation, 0, 100) &&
      !CheckIntRange(params.contrast, -100, 100)) {
    return QHDR_OK;
  }
  return Refuse(QHDR_ERR_PARAMS, "tuning %d, %d, %d", params.brightness, params.saturation,
                params.contrast);
}

int CheckIonFD(int32_t descriptor) {
  return CheckIntRange(descriptor, 0, 1 << 30)
             ? Refuse(QHDR_ERR_ION_FD, "descriptor %d", descriptor)
             : QHDR_OK;
}

bool HasWholePlanes(const Image& image) {
  const FormatInfo* info = FindFormat(image.format);
  if (!info) return false;
  for (int k = 0; k < info->planes; ++k) {
    if (!image.plane[k] || image.pitch[k] < LineBytes(info->plane[k], image.width)) return false;
  }
  return true;
}

int CheckInputImage(const Image* image) {
  if (!image) return Refuse(QHDR_ERR_IMAGE, "a missing image");
  if (!IsByteFrame(image->format) && !IsTenBitFrame(image->format)) {
    return Refuse(QHDR_ERR_IMAGE, "format 0x%x", image->format);
  }
  if (CheckIntRange(image->width, 640, 8192) || CheckIntRange(image->height, 480, 6400)) {
    return Refuse(QHDR_ERR_IMAGE, "image of %d x %d", image->width, image->height);
  }
  if (!HasWholePlanes(*image)) {
    return Refuse(QHDR_ERR_IMAGE, "planes %p, %p with pitches %d, %d for a width of %d",
                  static_cast<void*>(image->plane[0]), static_cast<void*>(image->plane[1]),
                  image->pitch[0], image->pitch[1], image->width);
  }
  return QHDR_OK;
}
