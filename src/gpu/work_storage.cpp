#include "gpu/work_storage.h"

#include <algorithm>

#include "gpu/svm_image.h"
#include "image/format.h"
#include "merge/fusion/fusion_blend.h"

namespace {

// Hands out planes one behind the other; without a block it only counts.
class Carver {
 public:
  explicit Carver(void* block) : block_(static_cast<char*>(block)) {}

  template <typename Sample>
  Sample* Take(int64_t samples) {
    auto* plane = block_ ? reinterpret_cast<Sample*>(block_ + used_) : nullptr;
    used_ += (samples * int64_t{sizeof(Sample)} + kAlignment - 1) / kAlignment * kAlignment;
    return plane;
  }
  int64_t used() const { return used_; }

 private:
  static constexpr int64_t kAlignment = 64;
  char* block_;
  int64_t used_ = 0;
};

int64_t Carve(GpuWorkStorage* work, int width, int height, void* block) {
  Carver carver(block);
  work->histogram = carver.Take<int32_t>(kCurveEntries);
  work->toneCurve = carver.Take<int32_t>(kCurveEntries);
  work->levelCount = 0;
  // The level count follows the fusion of frames on the CPU, whose sizes are even.
  for (int longest = std::max(width, height);; longest = NextLevelSize(longest)) {
    GpuWorkLevel& level = work->level[work->levelCount];
    level.width = level.pitch = width;
    if (work->levelCount == 0) level.pitch = PaddedPitch(width);  // as full-size masks have it
    level.height = height;
    const int64_t samples = int64_t{level.pitch} * (height + 1);
    for (int16_t*& weight : level.weight) weight = carver.Take<int16_t>(samples);
    level.image = carver.Take<int16_t>(samples);
    if (work->levelCount++ == kHostLevel) {
      for (int16_t*& image : work->coarseImage) image = carver.Take<int16_t>(samples);
    }
    if (longest < 3 || work->levelCount == kMaxWorkLevels) return carver.used();
    width = (width + 1) / 2;
    height = (height + 1) / 2;
  }
}

}  // namespace

int ReserveGpuWorkStorage(GpuWorkStorage* work, int width, int height) {
  if (work->levelCount && work->level[0].width == width && work->level[0].height == height) {
    return QHDR_OK;
  }
  ReleaseGpuWorkStorage(work);
  void* block = SvmAllocForKernels(Carve(work, width, height, nullptr));
  if (!block) {
    *work = {};
    return QHDR_ERR_NO_MEMORY;
  }
  Carve(work, width, height, block);
  work->block = block;
  return QHDR_OK;
}

void ReleaseGpuWorkStorage(GpuWorkStorage* work) {
  if (work->block) SvmFree(work->block);
  *work = {};
}
