// The engine's face list.
#pragma once

#include <cstdint>

#include "image/image.h"

constexpr int kMaxFaces = 10;

struct QHDR_FACE {
  int32_t count;         // at most kMaxFaces
  int32_t* orientation;  // 1 to 4 for each face
  Rect* rects;           // in pixels of frame 0
};

// A list with arrays of its own.
struct FaceArrays {
  FaceArrays() = default;
  FaceArrays(const FaceArrays&) = delete;
  FaceArrays& operator=(const FaceArrays&) = delete;

  int32_t orientation[kMaxFaces];
  Rect rects[kMaxFaces];
  QHDR_FACE list = {0, orientation, rects};
};
