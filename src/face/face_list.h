// The engine's face list.
#pragma once

#include <cstdint>

#include "image/image.h"

constexpr int kMaxFaces = 10;

struct QHDR_FACE {
  int32_t count;         // at most kMaxFaces
  int32_t* orientation;  // 1 upright, 2 top to the left, 3 to the right, 4 upside down
  Rect* rects;           // in pixels of frame 0
};

// By how many degrees a face must be turned clockwise to stand upright.
constexpr int UprightTurn(int orientation) {
  constexpr int kTurns[] = {0, 90, 270, 180};
  return orientation >= 1 && orientation <= 4 ? kTurns[orientation - 1] : 0;
}

// A list with arrays of its own.
struct FaceArrays {
  FaceArrays() = default;
  FaceArrays(const FaceArrays&) = delete;
  FaceArrays& operator=(const FaceArrays&) = delete;

  int32_t orientation[kMaxFaces];
  Rect rects[kMaxFaces];
  QHDR_FACE list = {0, orientation, rects};
};
