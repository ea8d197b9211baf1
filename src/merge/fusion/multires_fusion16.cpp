#include <algorithm>
#include <cstdlib>

#include "image/guided_filter.h"
#include "image/plane_ops.h"
#include "merge/fusion/multires_fusion.h"
#include "merge/fusion/pyramid.h"
#include "platform/memory.h"

namespace {

constexpr int kLevels = 4;

using Plane = PlaneView<int16_t>;

// Adds weight * detail to `sum`, or stores it there. Detail is what `image` has over the
// coarser level, or all of the coarsest one.
void BlendDetail(const Plane& image, const Plane* coarser, const Plane& weight, const Plane& sum,
                 bool add) {
  int16_t coarse[kPyrUpStrip] = {};
  for (int y = 0; y < image.height; ++y) {
    for (int left = 0; left < image.width; left += kPyrUpStrip) {
      const int count = std::min(image.width - left, kPyrUpStrip);
      if (coarser) PyrUpStrip(*coarser, y, left, count, coarse);
      const int16_t* fine = image.row(y) + left;
      const int16_t* w = weight.row(y) + left;
      int16_t* out = sum.row(y) + left;
      for (int x = 0; x < count; ++x) {
        const auto detail = static_cast<int16_t>(fine[x] - coarse[x]);
        out[x] = static_cast<int16_t>((add ? out[x] : 0) + ((w[x] * detail) >> 12));
      }
    }
  }
}

void AddExpanded(const Plane& coarser, const Plane& level) {
  int16_t coarse[kPyrUpStrip];
  for (int y = 0; y < level.height; ++y) {
    for (int left = 0; left < level.width; left += kPyrUpStrip) {
      const int count = std::min(level.width - left, kPyrUpStrip);
      PyrUpStrip(coarser, y, left, count, coarse);
      int16_t* row = level.row(y) + left;
      AddPlaneS16(row, 0, coarse, 0, row, 0, count, 1);
    }
  }
}

}  // namespace

int MultiResolutionFusion16(int16_t* base, const int16_t* other, int16_t* map, int width,
                            int height, int pitch, int bits) {
  // Level by level the weights of both planes, then the image that is being blended. The
  // blended result takes the place of the base plane's weights.
  enum { kBaseWeight, kOtherWeight, kImage, kPlanes };
  Plane levels[kPlanes][kLevels];
  int levelWidth = width;
  int levelHeight = height;
  size_t samples = 0;
  for (int l = 0; l < kLevels; ++l) {
    for (auto& plane : levels) plane[l] = {nullptr, levelWidth, levelHeight, levelWidth};
    samples += size_t{kPlanes} * levelWidth * levelHeight;
    levelWidth = (levelWidth + 1) >> 1;
    levelHeight = (levelHeight + 1) >> 1;
  }
  Scratch<int16_t> block(samples);
  if (!block) return QHDR_ERR_NO_MEMORY;
  int16_t* next = block.get();
  for (auto& plane : levels) {
    for (Plane& level : plane) {
      level.data = next;
      next += size_t(level.width) * level.height;
    }
  }

  // The other plane counts where it is nearer to the well-exposed level.
  const int full = 1 << bits;
  const int ideal = 192 << (bits - 8);
  for (int y = 0; y < height; ++y) {
    const int64_t row = int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) {
      const int m = map[row + x];
      const bool better =
          m >= 1 && std::abs(base[row + x] - ideal) > std::abs(other[row + x] - ideal);
      const int weight = better ? (m << bits) >> 8 : 0;
      levels[kOtherWeight][0].row(y)[x] = static_cast<int16_t>(weight);
      levels[kBaseWeight][0].row(y)[x] = static_cast<int16_t>(full - weight);
    }
  }
  const auto reduce = [](const Plane(&plane)[kLevels]) {
    for (int l = 1; l < kLevels; ++l) PyrDownRows<5>(plane[l - 1], plane[l], 0, plane[l].height);
  };
  reduce(levels[kBaseWeight]);
  reduce(levels[kOtherWeight]);

  const auto& image = levels[kImage];
  const auto& blended = levels[kBaseWeight];
  for (const int source : {kBaseWeight, kOtherWeight}) {
    const int16_t* plane = source == kBaseWeight ? base : other;
    for (int y = 0; y < height; ++y)
      std::copy_n(plane + int64_t{y} * pitch, width, image[0].row(y));
    reduce(image);
    for (int l = 0; l < kLevels; ++l) {
      BlendDetail(image[l], l + 1 < kLevels ? &image[l + 1] : nullptr, levels[source][l],
                  blended[l], source != kBaseWeight);
    }
  }
  for (int l = kLevels - 2; l >= 0; --l) AddExpanded(blended[l + 1], blended[l]);

  // Smoothed along the edges of the base plane, the change carries no detail of its own.
  const int half = 1 << (bits - 1);
  for (int y = 0; y < height; ++y) {
    int16_t* change = blended[0].row(y);
    const int16_t* from = base + int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) change[x] = static_cast<int16_t>(change[x] + half - from[x]);
  }
  int16_t* change = blended[0].data;
  QHDR_TRY(
      GuidedFilter16(base, change, change, width, height, pitch, width, width, 8, nullptr, 4.0));
  QHDR_TRY(GuidedFilter16(base, map, map, width, height, pitch, pitch, pitch, 8, nullptr, 4.0));
  for (int y = 0; y < height; ++y) {
    const int64_t row = int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) {
      const int share = std::clamp<int>(map[row + x], 0, 255);
      base[row + x] =
          static_cast<int16_t>(base[row + x] + ((share * (blended[0].row(y)[x] - half)) >> 9));
    }
  }
  return QHDR_OK;
}
