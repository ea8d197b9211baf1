#include "merge/weighted_blend.h"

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

int GrowWeights(void* mem, Image* weights, int pixels) {
  for (int i = 0; i < pixels; ++i) MaxFilter(weights);
  return BoxFilter(mem, weights, nullptr, 4, nullptr);
}
