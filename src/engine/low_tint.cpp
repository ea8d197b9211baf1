// Applies the caller's colour gains to the low exposure.
#include <algorithm>
#include <cmath>

#include "engine/steps.h"
#include "image/format.h"
#include "image/plane_ops.h"
#include "image/row_bands.h"
#include "image/yuv_rgb.h"

namespace {

constexpr int kRowsPerBand = 256;

// Gains in 1/256. Beyond 256 times everything has long been clamped, and up to there
// all products fit 32 bits.
int FixedPointGain(float gain) {
  constexpr int kLimit = 256 * 256;
  return std::clamp(SaturateToInt(gain * 256), -kLimit, kLimit);
}

int Clamp8(int value) { return std::clamp(value, 0, 255); }

// One 2 x 2 block with its chroma pair. The gains fade out towards gray, which keeps
// its colour.
void TintBlock(uint8_t* above, uint8_t* below, uint8_t* u, uint8_t* v, int blueGain, int redGain) {
  const int cb = *u - 128, cr = *v - 128;
  const int strength = std::min(std::abs(cb) + std::abs(cr), 8);
  const auto apply = [strength](int gain, int channel) {
    return (1024 + (channel << 8) * (8 - strength) + gain * strength * channel) >> 11;
  };
  int sumU = 0, sumV = 0;
  for (uint8_t* luma : {above, above + 1, below, below + 1}) {
    const Bgr colour = YuvToBgr(*luma, cb, cr);
    const int blue = apply(blueGain, Clamp8(colour.b));
    const int green = Clamp8(colour.g);
    const int red = apply(redGain, Clamp8(colour.r));
    const int level = Clamp8((9798 * red + 19235 * green + 3736 * blue + 16384) >> 15);
    sumU += ((blue - level) * 18481 + 16384) >> 15;
    sumV += ((red - level) * 23364 + 16384) >> 15;
    *luma = static_cast<uint8_t>(level);
  }
  *u = static_cast<uint8_t>(Clamp8((sumU + 514) >> 2));
  *v = static_cast<uint8_t>(Clamp8((sumV + 514) >> 2));
}

bool ChangesColour(float gain) { return std::fabs(double{gain} - 1) >= 1e-6; }

}  // namespace

int TintLow(Run& run) {
  const Capture& capture = run.capture;
  if (capture.lowFlag == 0) return QHDR_OK;
  if (!ChangesColour(capture.blueGain) && !ChangesColour(capture.redGain)) return QHDR_OK;
  const int blueGain = FixedPointGain(capture.blueGain);
  const int redGain = FixedPointGain(capture.redGain);
  const Image& low = *run.low.image;
  const int u = PlaceOfU(low.format), v = 1 - u;
  ForRowBands(low.height, kRowsPerBand, [&](int top, int bottom) {
    for (int y = top; y < bottom; y += 2) {
      uint8_t* above = Row<uint8_t>(low, 0, y);
      uint8_t* below = Row<uint8_t>(low, 0, y + 1);
      uint8_t* chroma = Row<uint8_t>(low, 1, y / 2);
      for (int x = 0; x < low.width; x += 2) {
        TintBlock(above + x, below + x, chroma + x + u, chroma + x + v, blueGain, redGain);
      }
    }
  });
  return QHDR_OK;
}
