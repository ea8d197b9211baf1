#include "merge/fusion/fusion_weights.h"

#include <algorithm>
#include <cmath>

#include "image/upscale.h"
#include "image/yuv_rgb.h"

namespace {

struct Saturation {
  int level;   // how far the channels lie below the brightest
  int spread;  // between the darkest and the brightest
  int top;     // the brightest
};

Saturation MeasureSaturation(const Yuv& pixel, int max) {
  const Bgr colour = YuvToBgr(pixel.y, pixel.u, pixel.v);
  const int b = std::clamp(colour.b, 0, max);
  const int g = std::clamp(colour.g, 0, max);
  const int r = std::clamp(colour.r, 0, max);
  const int top = std::max({b, g, r});
  return {std::clamp(3 * top - (b + g + r), 0, max), top - std::min({b, g, r}), top};
}

// (half of sum + weight * 4096) / sum for weights up to sum. A float quotient is off by
// at most one, and far cheaper than an integer division.
inline int Normalize(int weight, int sum, float reciprocal) {
  const int dividend = (sum >> 1) + weight * kFullWeight;
  const int quotient = static_cast<int>(static_cast<float>(dividend) * reciprocal);
  const int rest = dividend - quotient * sum;
  return quotient + (rest >= sum) - (rest < 0);
}

void NormalizeThree(int16_t* __restrict ref, int16_t* __restrict low, int16_t* __restrict third,
                    int count) {
  for (int x = 0; x < count; ++x) {
    const int total = ref[x] + low[x] + third[x];
    const int empty = total < 1;  // then the reference frame takes all
    const int sum = total + empty;
    const float reciprocal = 1.0f / static_cast<float>(sum);
    ref[x] = static_cast<int16_t>(Normalize(ref[x] + empty, sum, reciprocal));
    low[x] = static_cast<int16_t>(Normalize(low[x], sum, reciprocal));
    third[x] = static_cast<int16_t>(Normalize(third[x], sum, reciprocal));
  }
}

}  // namespace

int16_t GaussWeight(float x, float centre, float width) {
  const float distance = (x - centre) / width;
  const float weight = kFullWeight * std::exp(-(distance * distance));
  return static_cast<int16_t>(std::min(weight, static_cast<float>(kFullWeight)));
}

void EnlargeMapLine(const Image& map, int shift, int height, int y, int left, int count,
                    uint8_t* out) {
  const Rect line{0, y, count, y + 1};
  // With a pitch of 0 the one line that is asked for lands in `out`.
  ScaleCopyPlane(out, count, height, 0, map.plane[0] + (left >> shift), map.width - (left >> shift),
                 map.height, map.pitch[0], &line, shift);
}

template <typename Level>
void WeighThree(const WeighedLine<Level> (&frames)[3], int count) {
  for (const auto& frame : frames) {
    for (int x = 0; x < count; ++x) frame.weight[x] = frame.lut[frame.level[x]];
    if (!frame.map) continue;
    for (int x = 0; x < count; ++x) {
      frame.weight[x] = static_cast<int16_t>((frame.map[x] * frame.weight[x]) >> 7);
    }
  }
  NormalizeThree(frames[0].weight, frames[1].weight, frames[2].weight, count);
}
template void WeighThree(const WeighedLine<uint8_t> (&)[3], int);
template void WeighThree(const WeighedLine<uint16_t> (&)[3], int);

PairWeights WeighByColour(const QHDR_FUSION_CTX& ctx, const int16_t* refLut, const int16_t* lowLut,
                          const Yuv& ref, const Yuv& low) {
  const int bits = ctx.bitDepth;
  const int max = (1 << bits) - 1;
  const Saturation refColour = MeasureSaturation(ref, max);
  const Saturation lowColour = MeasureSaturation(low, max);
  // Near white, saturation is an effect of clipping and counts down to half.
  const int top = refColour.top >> (bits - 8);
  const int factor = top < 240 ? 256 : 2168 - 8 * top;
  const int refSaturation = (128 + refColour.level * factor) >> 8;

  const int share = std::clamp(refColour.spread - (32 << (bits - 8)), 0, 1 << (bits - 3));
  const auto mix = [&](int exposure, int saturation) {
    return ((1 << (bits - 4)) + ((1 << (bits - 3)) - share) * exposure + share * saturation) >>
           (bits - 3);
  };
  return {mix(refLut[ref.y], ctx.chromaLut[4][refSaturation]),
          mix(lowLut[low.y], ctx.chromaLut[4][lowColour.level])};
}
