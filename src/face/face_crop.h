// Cuts boxes out of pictures and turns them into the float planes that the face
// detector's networks read.
#pragma once

#include <cstdint>

#include "image/image.h"

struct FaceBox {
  float left;
  float top;
  float right;
  float bottom;
};

inline float Width(const FaceBox& box) { return box.right - box.left; }
inline float Height(const FaceBox& box) { return box.bottom - box.top; }

enum CropPlanes : uint32_t {
  kPlanesBgr = 0,
  kPlanesRgb = 1,
  kPlaneGray = 2,  // stretched to 0..255
};

// Whether the picture has a format that can be cropped, and the planes that belong to it.
bool CanCrop(const Image& image);

// Samples width x height places of a box, the nearest pixel each, and writes them as
// values of 0 to 255. Places outside the picture are 0.
//   planes       the planes one behind the other
//   orientation  0 to 3: turned clockwise by so many quarters; 4 to 7: mirrored left to
//                right, about the rising diagonal, top to bottom, about the falling one
//   kind         one of CropPlanes. 16-bit gray (0xC02) is stretched in every kind
//   box          in shares of the picture's width and height; not empty
// Returns 0, 2 (kind) with the planes untouched, or 3 (format) with the planes cleared.
[[nodiscard]] int FaceCropToPlanes(const Image& image, float* planes, int width, int height,
                                   uint32_t orientation, uint32_t kind, const FaceBox& box);
