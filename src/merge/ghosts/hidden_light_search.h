// Finds the lights that somebody hides in a low exposure.
#pragma once

#include "image/downscale.h"
#include "image/image.h"

// Lights are looked for and completed on copies a quarter as large a side.
inline constexpr int kLightScaleShift = 2;
inline constexpr int kLightScale = 1 << kLightScaleShift;
inline constexpr int kFull = 256;  // what gains and weights of lights are shares of

struct ReferenceFrame {
  explicit ReferenceFrame(const Image* frame) : frame(frame) {}

  const Image* frame;
  ImageGuard luma;     // small, gray
  ImageGuard colours;  // small, YUV444P; made where somebody hides a light
};

struct LowExposure {
  explicit LowExposure(Image* frame) : frame(frame) {}

  Image* frame;
  ImageGuard small;   // YUV444P
  ImageGuard hidden;  // gray: 255 where something hides a light
};

[[nodiscard]] inline int CreateSmall(const Image* frame, uint32_t format, ImageGuard* out) {
  return CreateImage(out->out(), DownscaledSize(frame->width, kLightScale),
                     DownscaledSize(frame->height, kLightScale), format);
}

// How bright the low exposure is where the reference doesn't clip, as a share of that one's levels,
// 0 to kFull; 0 if nothing tells. Both are small copies, of which plane 0 counts.
int FindGain(const Image& ref, const Image& low);

// Creates low->hidden: what hides a light, with some margin. Its rims may be as bright as the
// light, which they must not pass for. Returns 0 or 4.
[[nodiscard]] int FindHidden(const ReferenceFrame& ref, LowExposure* low);

// Moves from low->hidden to `gone` what isn't a part of the lights around: somebody in the sun, who
// was elsewhere when the low exposure was taken. Returns 0 or 4.
//   gone  gray, as small
[[nodiscard]] int FindGone(const ReferenceFrame& ref, const LowExposure& low, Image* gone);
