// What the engine accepts from outside. Each check returns 0 or the code that the caller
// gets, then with the refused value in the log.
#pragma once

#include <cstdint>

#include "face/face_list.h"
#include "image/image.h"
#include "merge/fusion/tuning.h"

// 0 inside the range (ends included), 1 outside; NaN is outside.
[[nodiscard]] int CheckIntRange(int64_t value, int64_t min, int64_t max);
[[nodiscard]] int CheckFloatRange(float value, float min, float max);

// Faces must lie inside width x height. An empty list passes.
[[nodiscard]] int CheckFaceInfo(const QHDR_FACE* faces, int maxCount, int width, int height);
[[nodiscard]] int CheckInputMode(int mode, int frameCount);
[[nodiscard]] int CheckISO(int32_t iso);
[[nodiscard]] int CheckEV(float ev);
[[nodiscard]] int CheckSceneType(int32_t type);
[[nodiscard]] int CheckFrameIndex(int index, int count);
[[nodiscard]] int CheckLowInfo(int64_t flag, float blueGain, float redGain);
[[nodiscard]] int CheckParams(const QHDR_PARAMS& params);
[[nodiscard]] int CheckIonFD(int32_t descriptor);

// Whether every plane of the format is there and its lines fit the pitch.
bool HasWholePlanes(const Image& image);

// For frames and outputs: format, size, planes and pitches.
[[nodiscard]] int CheckInputImage(const Image* image);
