#include "merge/ghosts/weighted_blend.h"

#include <cstdlib>
#include <utility>

#include "image/box_filter.h"
#include "image/format.h"

void BlendByWeight(Image* a, const Image* b, const Image* weights) {
  const auto mix = [](int x, int y, int weight) {
    return (x * (128 - weight) + y * weight + 64) >> 7;
  };
  if (IsTenBitFrame(a->format)) {
    BlendPlanes<uint16_t>(a, b, weights, a, mix);
  } else {
    BlendPlanes<uint8_t>(a, b, weights, a, mix);
  }
}

int WeighDifferences(const Image* image, const Image* other, const Image* recolored,
                     const uint8_t lut[256], const Image* mask, Image* weights) {
  ImageGuard smooth, smoothOther, smoothRecolored;
  for (auto [from, to] : {std::pair{image, &smooth}, std::pair{other, &smoothOther},
                          std::pair{recolored, &smoothRecolored}}) {
    QHDR_TRY(CreateImage(to->out(), image->width, image->height, QVL_PAF_GRAY));
    QHDR_TRY(BoxFilter(from, to->get(), 1, nullptr));
  }
  MapPixels(
      weights,
      [&](int m, int y, int otherY, int recoloredY) {
        const int difference = std::min(std::abs(y - recoloredY), std::abs(lut[y] - otherY));
        return m ? DifferenceWeight(difference) : 0;
      },
      mask, smooth.get(), smoothOther.get(), smoothRecolored.get());
  return QHDR_OK;
}

int GrowWeights(Image* weights, int pixels) {
  for (int i = 0; i < pixels; ++i) QHDR_TRY(MaxFilter(weights));
  return BoxFilter(weights, nullptr, 4, nullptr);
}
