#include "engine/checks.h"

#include <cmath>

#include "image/format.h"

int CheckIntRange(int64_t value, int64_t min, int64_t max) { return value < min || value > max; }

int CheckFloatRange(float value, float min, float max) { return !(value >= min && value <= max); }

int CheckFaceInfo(const QHDR_FACE* faces, int maxCount, int width, int height) {
  if (!faces || faces->count > maxCount) return QHDR_ERR_FACE_INFO;
  if (faces->count < 1) return QHDR_OK;
  if (!faces->orientation || !faces->rects) return QHDR_ERR_FACE_INFO;
  for (int i = 0; i < faces->count; ++i) {
    const Rect& face = faces->rects[i];
    if (CheckIntRange(faces->orientation[i], 1, 4) || face.left < 0 || face.top < 0 ||
        face.right > width || face.bottom > height) {
      return QHDR_ERR_FACE_INFO;
    }
  }
  return QHDR_OK;
}

int CheckInputMode(int mode, int frameCount) {
  // Frames of modes 0 to 7. The library runs mode 6 by itself, for mode 3 bursts.
  constexpr int kFrames[] = {0, 3, 3, 4, 2, 4, 0, 3};
  const bool known = mode >= 0 && mode <= 7 && kFrames[mode] != 0;
  return known && frameCount == kFrames[mode] ? QHDR_OK : QHDR_ERR_INPUT_MODE;
}

int CheckSceneType(int32_t type) {
  return CheckIntRange(type, 0, 2) ? QHDR_ERR_SCENE_TYPE : QHDR_OK;
}

int CheckFrameIndex(int index, int count) {
  return index >= count ? QHDR_ERR_FRAME_INDEX : QHDR_OK;
}

int CheckLowInfo(int64_t flag, float blueGain, float redGain) {
  constexpr double kSmallestGain = 1e-6;
  if (static_cast<uint32_t>(flag) == 0) return QHDR_OK;
  const bool usable = std::isfinite(blueGain) && std::isfinite(redGain) &&
                      (blueGain >= kSmallestGain || redGain >= kSmallestGain);
  return usable ? QHDR_OK : QHDR_ERR_FRAME_INDEX;
}

int CheckParams(const int64_t params[kEngineParams]) {
  return CheckIntRange(params[1], -100, 100) || CheckIntRange(params[2], 0, 100) ||
                 CheckIntRange(params[6], -100, 100)
             ? QHDR_ERR_PARAMS
             : QHDR_OK;
}

int CheckIonFD(int32_t descriptor) {
  return CheckIntRange(descriptor, 0, 1 << 30) ? QHDR_ERR_ION_FD : QHDR_OK;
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
  if (!image) return QHDR_ERR_IMAGE;
  const bool known = image->format == QVL_PAF_NV12 || image->format == QVL_PAF_NV21 ||
                     IsTenBitFrame(image->format);
  const bool fits =
      !CheckIntRange(image->width, 640, 8192) && !CheckIntRange(image->height, 480, 6400);
  return known && fits && HasWholePlanes(*image) ? QHDR_OK : QHDR_ERR_IMAGE;
}
