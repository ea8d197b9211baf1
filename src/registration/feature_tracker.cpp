#include "registration/feature_tracker.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "image/format.h"
#include "image/plane_ops.h"
#include "platform/memory.h"

namespace {

// The tracker compares windows of 2 * kRadius + 1 pixels a side, and accepts motion
// of less than kRadius pixels on each level.
constexpr int kRadius = 10;
constexpr int kMostIterations = 10;
constexpr double kSmallestDeterminant = 108;

// Halves a plane; each result weighs 3 x 3 pixels by 1 2 1. The sum is truncated.
void PyrDown121(const PlaneView<uint8_t>& from, const PlaneView<uint8_t>& to) {
  for (int y = 0; y < to.height; ++y) {
    const uint8_t* above = from.nearestRow(2 * y - 1);
    const uint8_t* here = from.row(2 * y);
    const uint8_t* below = from.row(2 * y + 1);
    const auto column = [=](int x) { return above[x] + 2 * here[x] + below[x]; };
    uint8_t* __restrict out = to.row(y);
    if (to.width > 0) out[0] = static_cast<uint8_t>((3 * column(0) + column(1)) >> 4);
    for (int x = 1; x < to.width; ++x) {
      out[x] =
          static_cast<uint8_t>((column(2 * x - 1) + 2 * column(2 * x) + column(2 * x + 1)) >> 4);
    }
  }
}

// An eighth of the Sobel operator in both directions, rounded down.
void ComputeLevelGradients(const PlaneView<uint8_t>& level, const PlaneView<int8_t>& gradientX,
                           const PlaneView<int8_t>& gradientY) {
  const int last = level.width - 1;
  for (int y = 0; y < level.height; ++y) {
    const uint8_t* above = level.nearestRow(y - 1);
    const uint8_t* here = level.row(y);
    const uint8_t* below = level.nearestRow(y + 1);
    int8_t* __restrict outX = gradientX.row(y);
    int8_t* __restrict outY = gradientY.row(y);
    const auto pixel = [=](int left, int x, int right) {
      const int dx = (above[right] - above[left]) + 2 * (here[right] - here[left]) +
                     (below[right] - below[left]);
      const int dy =
          (below[left] - above[left]) + 2 * (below[x] - above[x]) + (below[right] - above[right]);
      outX[x] = static_cast<int8_t>(dx >> 3);
      outY[x] = static_cast<int8_t>(dy >> 3);
    };
    if (last < 0) continue;
    pixel(0, 0, std::min(1, last));
    for (int x = 1; x < last; ++x) pixel(x - 1, x, x + 1);
    pixel(std::max(last - 1, 0), last, last);
  }
}

// The window around a pixel, as far as the pixels at `shift` from it lie inside the
// plane too, with `neighbours` more to the right and below.
template <typename Sample>
Rect Window(const PlaneView<Sample>& plane, int x, int y, int shiftX = 0, int shiftY = 0,
            int neighbours = 0) {
  return {std::max({x - kRadius, 0, -shiftX}), std::max({y - kRadius, 0, -shiftY}),
          std::min({x + kRadius + 1, plane.width, plane.width - shiftX - neighbours}),
          std::min({y + kRadius + 1, plane.height, plane.height - shiftY - neighbours})};
}

double Area(const Rect& rect) { return Width(rect) * Height(rect); }

// The mean products of the gradients in a window.
struct GradientTensor {
  GradientTensor(const PlaneView<int8_t>& gradientX, const PlaneView<int8_t>& gradientY, int x,
                 int y) {
    const Rect window = Window(gradientX, x, y);
    int sumXX = 0, sumXY = 0, sumYY = 0;
    for (int v = window.top; v < window.bottom; ++v) {
      const int8_t* gx = gradientX.row(v);
      const int8_t* gy = gradientY.row(v);
      for (int u = window.left; u < window.right; ++u) {
        sumXX += gx[u] * gx[u];
        sumXY += gx[u] * gy[u];
        sumYY += gy[u] * gy[u];
      }
    }
    const double share = 1 / Area(window);
    xx = sumXX * share;
    xy = sumXY * share;
    yy = sumYY * share;
  }

  double Determinant() const { return xx * yy - xy * xy; }

  double xx, xy, yy;
};

struct Motion {
  double x, y;

  bool IsBelow(double limit) const { return std::abs(x) < limit && std::abs(y) < limit; }
};

// How the differences between two windows change along the gradients.
struct Mismatch {
  int x = 0, y = 0;

  // The motion that explains them, given the window's area.
  Motion Explain(const GradientTensor& tensor, double area) const {
    const double bx = x / area;
    const double by = y / area;
    const double determinant = tensor.Determinant();
    return {(tensor.yy * bx - tensor.xy * by) / determinant,
            (tensor.xx * by - tensor.xy * bx) / determinant};
  }
};

// One level of the reference with its gradients, and of the frame.
struct TrackedLevel {
  const PlaneView<uint8_t>& reference;
  const PlaneView<int8_t>& gradientX;
  const PlaneView<int8_t>& gradientY;
  const PlaneView<uint8_t>& frame;

  // Adds up difference(u, v) times the gradients.
  template <typename Difference>
  Mismatch Compare(const Rect& window, Difference differenceInRow) const {
    Mismatch sum;
    for (int v = window.top; v < window.bottom; ++v) {
      const int8_t* gx = gradientX.row(v);
      const int8_t* gy = gradientY.row(v);
      const auto difference = differenceInRow(v);
      for (int u = window.left; u < window.right; ++u) {
        const int value = difference(u);
        sum.x += value * gx[u];
        sum.y += value * gy[u];
      }
    }
    return sum;
  }
};

// Improves the motion (dx, dy) of a pixel, in whole pixels. False when it is lost.
bool TrackCoarsely(const TrackedLevel& level, int x, int y, int* dx, int* dy) {
  const GradientTensor tensor(level.gradientX, level.gradientY, x, y);
  if (std::abs(tensor.Determinant()) < kSmallestDeterminant) return false;

  const auto isInside = [&] {
    return x + *dx >= 1 && x + *dx <= level.frame.width - 2 && y + *dy >= 1 &&
           y + *dy <= level.frame.height - 1;
  };
  const int startX = *dx;
  const int startY = *dy;
  for (int i = 0; i < kMostIterations; ++i) {
    const Rect window = Window(level.frame, x, y, *dx, *dy);
    const Mismatch mismatch = level.Compare(window, [&](int v) {
      const uint8_t* reference = level.reference.row(v);
      const uint8_t* frame = level.frame.row(v + *dy) + *dx;
      return [=](int u) { return reference[u] - frame[u]; };
    });
    const Motion step = mismatch.Explain(tensor, Area(window));
    *dx = static_cast<int>(std::round(*dx + step.x));
    *dy = static_cast<int>(std::round(*dy + step.y));
    if (step.IsBelow(0.4) || !isInside()) break;
  }
  if (!isInside()) return false;
  const bool movedLittle = std::abs(*dx - startX) < kRadius && std::abs(*dy - startY) < kRadius;
  return movedLittle || (std::abs(*dx) < kRadius && std::abs(*dy) < kRadius);
}

// The same in sixteenths of a pixel, on the full image.
bool TrackFinely(const TrackedLevel& level, int x, int y, int* dx, int* dy) {
  const GradientTensor tensor(level.gradientX, level.gradientY, x, y);
  if (std::abs(tensor.Determinant()) < kSmallestDeterminant) return false;

  const auto isInside = [&] {
    return 16 * x + *dx >= 48 && (16 * x + *dx) >> 4 < level.frame.width - 3 &&
           16 * y + *dy >= 48 && (16 * y + *dy) >> 4 <= level.frame.height - 3;
  };
  const int startX = *dx;
  const int startY = *dy;
  for (int i = 0; i < kMostIterations; ++i) {
    const int shiftX = *dx >> 4, fractionX = *dx & 15;
    const int shiftY = *dy >> 4, fractionY = *dy & 15;
    const Rect window = Window(level.frame, x, y, shiftX, shiftY, 1);
    const Mismatch mismatch = level.Compare(window, [&](int v) {
      const uint8_t* reference = level.reference.row(v);
      const uint8_t* top = level.frame.row(v + shiftY) + shiftX;
      const uint8_t* bottom = top + level.frame.pitch;
      return [=](int u) {
        const int above = 16 * top[u] + (top[u + 1] - top[u]) * fractionX;
        const int below = 16 * bottom[u] + (bottom[u + 1] - bottom[u]) * fractionX;
        return 16 * reference[u] - ((16 * above + (below - above) * fractionY + 8) >> 4);
      };
    });
    const Motion step = mismatch.Explain(tensor, 16 * Area(window));
    *dx += static_cast<int>(16 * step.x + 0.5);
    *dy += static_cast<int>(16 * step.y + 0.5);
    if (step.IsBelow(0.04) || !isInside()) break;
  }
  if (!isInside()) return false;
  const auto isShort = [](int sixteenths) {
    const int pixels = sixteenths >> 4;
    return (sixteenths < 0 ? -pixels : pixels) < kRadius;
  };
  return (isShort(*dx - startX) && isShort(*dy - startY)) || (isShort(*dx) && isShort(*dy));
}

// Whether the window around a pixel of the reference holds enough structure.
bool IsTrackable(const FeatureTracker& tracker, int x, int y) {
  const PlaneView<uint8_t>& image = tracker.reference[0];
  // The last column is given up one pixel sooner than the last row.
  if (x < 2 || y < 2 || x >= image.width - 2 || y > image.height - 2) return false;
  const GradientTensor tensor(tracker.gradientX[0], tracker.gradientY[0], x, y);
  return TwiceSmallerEigenvalue(static_cast<int>(tensor.xx), static_cast<int>(tensor.xy),
                                static_cast<int>(tensor.yy)) > 5;
}

// Follows one feature into the slot's image and leaves its position and distance
// there. False when it is lost.
bool TrackOneFeature(const FeatureTracker& tracker, const FrameSlot& slot, int feature) {
  const float startX = tracker.x[feature];
  const float startY = tracker.y[feature];
  slot.x[feature] = startX;
  slot.y[feature] = startY;
  slot.distance[feature] = -1;

  const int x = RoundToInt(startX);
  const int y = RoundToInt(startY);
  if (!IsTrackable(tracker, x, y)) return false;
  const auto level = [&](int l) {
    return TrackedLevel{tracker.reference[l], tracker.gradientX[l], tracker.gradientY[l],
                        slot.levels[l]};
  };
  int dx = tracker.startX >> tracker.levelCount, dy = tracker.startY >> tracker.levelCount;
  for (int l = tracker.levelCount - 1; l > 0; --l) {
    dx *= 2;
    dy *= 2;
    if (!TrackCoarsely(level(l), x >> l, y >> l, &dx, &dy)) return false;
  }
  dx *= 32;
  dy *= 32;
  if (!TrackFinely(level(0), x, y, &dx, &dy)) return false;

  slot.x[feature] = startX + dx / 16.0f;
  slot.y[feature] = startY + dy / 16.0f;
  tracker.frameDescriptors[feature] =
      ComputeBinaryDescriptor(slot.levels[0], (16 * x + dx) >> 4, (16 * y + dy) >> 4);
  slot.distance[feature] =
      HammingDistance256(tracker.descriptors[feature], tracker.frameDescriptors[feature]);
  return true;
}

// Makes the slot's image the reference.
void AdoptFrame(FeatureTracker* tracker, FrameSlot* slot) {
  for (int l = 0; l < tracker->levelCount; ++l) {
    std::swap(tracker->reference[l], slot->levels[l]);
    ComputeLevelGradients(tracker->reference[l], tracker->gradientX[l], tracker->gradientY[l]);
  }
  for (int i = 0; i < tracker->count; ++i) {
    tracker->x[i] = slot->x[i];
    tracker->y[i] = slot->y[i];
    if (slot->distance[i] >= 0) tracker->descriptors[i] = tracker->frameDescriptors[i];
  }
}

// Fills the pyramid from plane 0 of the image.
void BuildPyramid(const Image& image, const PlaneView<uint8_t>* levels, int count) {
  CopyPlane(levels[0].data, levels[0].pitch, image.plane[0], image.pitch[0], levels[0].width,
            levels[0].height);
  for (int l = 1; l < count; ++l) PyrDown121(levels[l - 1], levels[l]);
}

// Hands out a tracker's memory piece by piece. Without a block it only counts.
class Carver {
 public:
  explicit Carver(uint8_t* block) : block_(block) {}

  template <typename T>
  void Take(T** piece, size_t count) {
    constexpr size_t kAlignment = 64;
    *piece = block_ ? reinterpret_cast<T*>(block_ + used_) : nullptr;
    used_ += (count * sizeof(T) + kAlignment - 1) / kAlignment * kAlignment;
  }
  template <typename Sample>
  void TakePyramid(PlaneView<Sample>* levels, int count, int width, int height) {
    for (int l = 0; l < count; ++l) {
      levels[l] = {nullptr, width >> l, height >> l, PaddedPitch(width >> l)};
      Take(&levels[l].data, size_t(levels[l].pitch) * levels[l].height);
    }
  }
  size_t used() const { return used_; }

 private:
  uint8_t* block_;
  size_t used_ = 0;
};

// Points the tracker to the pieces of its block and returns the block's size.
size_t LayOut(FeatureTracker* tracker, int width, int height, uint8_t* block) {
  Carver carver(block);
  FeatureTracker* self;
  carver.Take(&self, 1);
  const int levels = tracker->levelCount;
  const int features = tracker->maxFeatures;
  carver.TakePyramid(tracker->reference, levels, width, height);
  carver.TakePyramid(tracker->gradientX, levels, width, height);
  carver.TakePyramid(tracker->gradientY, levels, width, height);
  carver.Take(&tracker->x, features);
  carver.Take(&tracker->y, features);
  carver.Take(&tracker->descriptors, features);
  carver.Take(&tracker->frameDescriptors, features);
  for (int i = 0; i < tracker->slotCount; ++i) {
    FrameSlot& slot = tracker->slots[i];
    carver.TakePyramid(slot.levels, levels, width, height);
    carver.Take(&slot.x, features);
    carver.Take(&slot.y, features);
    carver.Take(&slot.distance, features);
  }
  return carver.used();
}

void CopyPositions(const float* x, const float* y, int count, float* outX, float* outY) {
  if (!outX || !outY) return;
  std::copy_n(x, count, outX);
  std::copy_n(y, count, outY);
}

}  // namespace

FeatureTracker* CreateFeatureTracker(const Image* image, int gridColumns, int gridRows, int perCell,
                                     int maxFeatures, float* outX, float* outY) {
  return CreateFeatureTrackerN(image, gridColumns, gridRows, perCell, maxFeatures, 1, outX, outY);
}

FeatureTracker* CreateFeatureTrackerN(const Image* image, int gridColumns, int gridRows,
                                      int perCell, int maxFeatures, int slots, float* outX,
                                      float* outY) {
  if (!image || slots < 1 || slots > kMaxFrameSlots) return nullptr;
  const int width = image->width;
  const int height = image->height;
  constexpr int kLargestForThreeLevels = 921600;
  FeatureTracker layout = {};
  layout.levelCount = int64_t{width} * height > kLargestForThreeLevels ? 4 : 3;
  layout.slotCount = slots;
  layout.maxFeatures = maxFeatures;
  Scratch<Corner> corners(maxFeatures);
  auto* block = static_cast<uint8_t*>(
      MMemAlloc(nullptr, static_cast<int64_t>(LayOut(&layout, width, height, nullptr))));
  if (!corners || !block) {
    MMemFree(nullptr, block);
    return nullptr;
  }
  LayOut(&layout, width, height, block);
  auto* tracker = new (block) FeatureTracker(layout);

  BuildPyramid(*image, tracker->reference, tracker->levelCount);
  for (int l = 0; l < tracker->levelCount; ++l) {
    ComputeLevelGradients(tracker->reference[l], tracker->gradientX[l], tracker->gradientY[l]);
  }
  const int count = DetectCorners(tracker->gradientX[0], tracker->gradientY[0], gridColumns,
                                  gridRows, perCell, corners.get(), maxFeatures);
  if (count < 0) {
    DestroyFeatureTracker(tracker);
    return nullptr;
  }
  tracker->count = count;
  for (int i = 0; i < count; ++i) {
    tracker->x[i] = static_cast<float>(corners[i].x);
    tracker->y[i] = static_cast<float>(corners[i].y);
    tracker->descriptors[i] =
        ComputeBinaryDescriptor(tracker->reference[0], corners[i].x, corners[i].y);
  }
  CopyPositions(tracker->x, tracker->y, count, outX, outY);
  return tracker;
}

void DestroyFeatureTracker(FeatureTracker* tracker) { MMemFree(nullptr, tracker); }

int TrackFeatures(FeatureTracker* tracker, const Image* image, float* outX, float* outY,
                  bool adopt) {
  return TrackFeaturesN(tracker, image, outX, outY, 0, adopt);
}

int TrackFeaturesN(FeatureTracker* tracker, const Image* image, float* outX, float* outY, int slot,
                   bool adopt) {
  if (!tracker || !image || slot < 0 || slot >= tracker->slotCount) return 0;
  FrameSlot& target = tracker->slots[slot];
  BuildPyramid(*image, target.levels, tracker->levelCount);
  int tracked = 0;
  for (int i = 0; i < tracker->count; ++i) tracked += TrackOneFeature(*tracker, target, i);
  CopyPositions(target.x, target.y, tracker->count, outX, outY);
  if (adopt && tracker->slotCount == 1) AdoptFrame(tracker, &target);
  return tracked;
}
