#include "merge/ghosts/ghost_regions.h"

#include <algorithm>
#include <cstdlib>

#include "image/box_filter.h"
#include "image/gray_ops.h"
#include "image/mask_regions.h"

namespace {

constexpr int kMaxRegions = 256;
constexpr int kMaxHighlights = 512;

// Rounded mean of the levels that were added, one by one or as sums of several.
class Mean {
 public:
  void Add(int64_t sum, int64_t count = 1) {
    sum_ += sum;
    count_ += count;
  }
  int Value(int otherwise) const {
    return count_ ? static_cast<int>((count_ + 2 * sum_) / (2 * count_)) : otherwise;
  }

 private:
  int64_t sum_ = 0;
  int64_t count_ = 0;
};

int Saturation(int u, int v) { return std::abs(u - 128) + std::abs(v - 128); }

// The mean of the luma levels below a limit, which stands in when there are none.
int MeanBelow(const Image& image, int limit) {
  Mean mean;
  for (int y = 0; y < image.height; ++y) {
    const uint8_t* row = Row<uint8_t>(image, 0, y);
    int sum = 0, count = 0;
    for (int x = 0; x < image.width; ++x) {
      sum += row[x] < limit ? row[x] : 0;
      count += row[x] < limit;
    }
    mean.Add(sum, count);
  }
  return mean.Value(limit);
}

// The images of one call.
struct Pictures {
  const Image& norm;
  const Image& low;
  const Image& faces;
  LumTorrent lum;
};

// Masks of the places where the normal frame clips and where the low frame is black.
struct LightMasks {
  const Image& high;
  const Image& dark;
};

// What the pixels of one ghost look like, its rim left out.
struct GhostStatistics {
  int area = 0;
  int high = 0;  // pixels clipped in the normal frame
  int dark = 0;  // pixels black in the low frame
  int face = 0;
  int highlightArea = 0;  // of all highlights that reach into the ghost
  int meanLow = 0;
  int meanNorm = 0;
};

enum class Ghost {
  kPlain,       // not in front of a highlight, or too risky to touch
  kRepairable,  // the low frame shows what the highlight hides
  kOther        // the low frame is no help
};

Ghost Classify(const GhostStatistics& ghost, int pixels, int contrast) {
  if (ghost.high <= 512 || ghost.high <= ghost.area >> 8 ||
      ghost.highlightArea <= ghost.area / 32) {
    return Ghost::kPlain;
  }
  if (ghost.face > 384) return Ghost::kPlain;
  if (ghost.area > pixels >> 6 && ghost.dark > ghost.area / 5 && ghost.high > ghost.area / 16) {
    return Ghost::kPlain;
  }
  const bool agrees = ghost.meanNorm < 2 * ghost.meanLow ||
                      (ghost.meanLow > 32 && ghost.meanNorm - ghost.meanLow < contrast);
  if (ghost.area > pixels >> 8 && ghost.dark < ghost.area / 6 && agrees) return Ghost::kRepairable;
  return Ghost::kOther;
}

// Marks the highlights of the normal frame and the black pixels of the low one.
void MarkLight(const Image& norm, const Image& low, uint32_t scene, Image* high, Image* dark) {
  const int sign = scene == 1 ? 1 : -1;
  for (int y = 0; y < high->height; ++y) {
    MapRow(
        Row<uint8_t>(*high, 0, y), high->width,
        [=](int level, int u, int v) {
          return level > 248 || level + sign * Saturation(u, v) > 240 ? 255 : 0;
        },
        Row<uint8_t>(norm, 0, y), Row<uint8_t>(norm, 1, y), Row<uint8_t>(norm, 2, y));
    MapRow(
        Row<uint8_t>(*dark, 0, y), dark->width,
        [](int level, int u, int v) { return level + Saturation(u, v) < 16 ? 255 : 0; },
        Row<uint8_t>(low, 0, y), Row<uint8_t>(low, 1, y), Row<uint8_t>(low, 2, y));
  }
}

// Calls pixel(x, y) for the region's pixels that lie in the mask `core`.
template <typename Function>
void ForCorePixels(const MaskRegions& regions, const LabelRegion& region, const Image& core,
                   Function&& pixel) {
  regions.ForPixels(region, [&](int x, int y) {
    if (Row<uint8_t>(core, 0, y)[x]) pixel(x, y);
  });
}

GhostStatistics Measure(const MaskRegions& regions, const LabelRegion& region, const Image& core,
                        const Pictures& pictures, const LightMasks& light,
                        const MaskRegions& highlights) {
  const LumTorrent& lum = pictures.lum;
  GhostStatistics ghost;
  Mean meanNorm, meanLow;
  int shared[kMaxHighlights] = {};
  ForCorePixels(regions, region, core, [&](int x, int y) {
    ++ghost.area;
    ghost.high += Row<uint8_t>(light.high, 0, y)[x] != 0;
    ghost.dark += Row<uint8_t>(light.dark, 0, y)[x] != 0;
    ghost.face += Row<uint8_t>(pictures.faces, 0, y)[x] != 0;
    ++shared[highlights.Labels(y)[x]];
    const auto sample = [=](const Image& image, int plane) {
      return Row<uint8_t>(image, plane, y)[x];
    };
    const int norm = sample(pictures.norm, 0), low = sample(pictures.low, 0);
    if (norm < lum.highLevel) {
      meanNorm.Add(norm - Saturation(sample(pictures.norm, 1), sample(pictures.norm, 2)));
    }
    if (low < lum.highMatch) {
      meanLow.Add(low + Saturation(sample(pictures.low, 1), sample(pictures.low, 2)));
    }
  });
  for (const LabelRegion& highlight : highlights) {
    if (shared[highlight.index + 1] > 16) ghost.highlightArea += static_cast<int>(highlight.area);
  }
  ghost.meanNorm = meanNorm.Value(lum.highLevel);
  ghost.meanLow = meanLow.Value(lum.highMatch);
  return ghost;
}

// Takes the low frame out of the fusion where it is dark inside the ghosts. Small
// patches stay in, large ones get a soft edge.
int ExcludeDarkPixels(const Image* ghosts, const Image* low, Image* lowWeight) {
  MapPixels(
      lowWeight, [](int weight, int ghost, int y) { return ghost && y <= 63 ? 0 : weight; },
      lowWeight, ghosts, low);
  QHDR_TRY(MaxFilter(lowWeight, 12));
  return BoxFilter(lowWeight, nullptr, 12, nullptr);
}

}  // namespace

int SGR_BuildGhostMaps(const ExposurePair& pair, const Image* diffMap, const Image* faceMask,
                       Image* portraitMask, Image* lowWeight, PairGhosts* out) {
  const Image *norm = pair.normal, *low = pair.low;
  const LumTorrent& lum = pair.levels;
  const int width = diffMap->width, height = diffMap->height;
  ImageGuard mask, core, high, dark, boxes, repairable, others;
  for (ImageGuard* image : {&mask, &core, &high, &dark, &boxes, &repairable, &others}) {
    QHDR_TRY(CreateImage(image->out(), width, height, QVL_PAF_GRAY));
  }
  Threshold(diffMap, mask.get(), 255);
  CopyGray(core.get(), mask.get());
  Erode(core.get(), 8);

  const Pictures pictures = {*norm, *low, *faceMask, lum};
  // By how much the normal frame is brighter where neither clips.
  const int contrast = MeanBelow(*norm, lum.highLevel) - MeanBelow(*low, lum.highMatch);
  MarkLight(*norm, *low, pair.scene, high.get(), dark.get());
  QHDR_TRY(Open(high.get(), 2));
  QHDR_TRY(Open(dark.get(), 2));

  // Regions whose widened boxes touch are one ghost.
  constexpr int kMargin = 4;
  MaskRegions regions, highlights;
  QHDR_TRY(regions.Find(mask.get(), kMaxRegions));
  QHDR_TRY(highlights.Find(high.get(), kMaxHighlights));
  FillGray(boxes.get(), 0);
  for (const LabelRegion& region : regions) {
    const Rect box = Bounds(region);
    FillRect(boxes.get(),
             {std::max(box.left - kMargin, 0), std::max(box.top - kMargin, 0),
              std::min(box.right + kMargin, width), std::min(box.bottom + kMargin, height)},
             255);
  }
  QHDR_TRY(regions.Find(boxes.get(), kMaxRegions));

  FillGray(repairable.get(), 0);
  FillGray(others.get(), 0);
  bool anyOther = false;
  GhostRectCollector highRects(&out->bright, width, height),
      otherRects(&out->others, width, height);
  for (const LabelRegion& region : regions) {
    const Ghost ghost =
        Classify(Measure(regions, region, *core, pictures, {*high, *dark}, highlights),
                 width * height, contrast);
    (ghost == Ghost::kRepairable ? highRects : otherRects).Add(Bounds(region));
    if (ghost == Ghost::kOther) anyOther = true;
    if (ghost == Ghost::kRepairable || ghost == Ghost::kOther) {
      Image* painted = ghost == Ghost::kRepairable ? repairable.get() : others.get();
      ForCorePixels(regions, region, *core,
                    [&](int x, int y) { Row<uint8_t>(*painted, 0, y)[x] = 255; });
    }
  }

  QHDR_TRY(BoxFilter(repairable.get(), nullptr, 8, nullptr));
  MapPixels(
      portraitMask, [](int portrait, int ghost) { return ((256 - ghost) * portrait + 128) >> 8; },
      portraitMask, repairable.get());
  return anyOther ? ExcludeDarkPixels(others.get(), low, lowWeight) : QHDR_OK;
}
