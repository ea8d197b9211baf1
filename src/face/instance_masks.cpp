#include "face/instance_masks.h"

#include <algorithm>
#include <cmath>

#include "image/image.h"
#include "platform/memory.h"

namespace {

constexpr float kCellThreshold = 0.5f;
constexpr float kMaskThreshold = 0.5f;
constexpr float kDecayedThreshold = 0.7f;
constexpr double kSmallestShare = 0.001;  // of a mask's pixels
constexpr double kSigma = 0.5;
constexpr int kMaxCandidates = 500;

struct Candidate {
  int cell;
  int64_t area;
  float score, decayed;
};

class Decoder {
 public:
  Decoder(const InstanceGrid& grid) : grid_(grid), pixels_(int64_t{grid.height} * grid.width) {}

  int Run(int* cells, int* count) {
    *count = 0;
    const int total = grid_.side * grid_.side;
    if (!candidates_.Allocate(total)) return QHDR_ERR_NO_MEMORY;
    for (int cell = 0; cell < total; ++cell) Consider(cell);
    std::stable_sort(begin(), begin() + size_,
                     [](const Candidate& a, const Candidate& b) { return a.score > b.score; });
    size_ = std::min(size_, kMaxCandidates);
    QHDR_TRY(Suppress());
    const auto end = std::remove_if(begin(), begin() + size_, [](const Candidate& c) {
      return !(c.decayed > kDecayedThreshold);
    });
    *count = std::min(static_cast<int>(end - begin()), kMaxInstances);
    std::transform(begin(), begin() + *count, cells, [](const Candidate& c) { return c.cell; });
    return QHDR_OK;
  }

 private:
  Candidate* begin() const { return candidates_.get(); }
  const float* Mask(const Candidate& c) const { return grid_.masks + c.cell * pixels_; }

  // A sure cell whose mask isn't tiny; the mask's own sureness counts too.
  void Consider(int cell) {
    const float score = grid_.scores[cell];
    if (!(score > kCellThreshold)) return;
    Candidate c = {cell, 0, 0, 0};
    float soft = 0;
    const float* mask = Mask(c);
    for (int64_t i = 0; i < pixels_; ++i) {
      if (!(mask[i] > kMaskThreshold)) continue;
      ++c.area;
      soft += mask[i];
    }
    const auto area = static_cast<float>(c.area);
    if (!(area > static_cast<float>(static_cast<double>(pixels_) * kSmallestShare))) return;
    c.score = score * (soft / area);
    candidates_[size_++] = c;
  }

  // Shared part of two masks.
  float Overlap(const Candidate& a, const Candidate& b) const {
    const float *x = Mask(a), *y = Mask(b);
    int64_t common = 0;
    for (int64_t i = 0; i < pixels_; ++i) common += x[i] > kMaskThreshold && y[i] > kMaskThreshold;
    return static_cast<float>(common) / static_cast<float>(a.area + b.area - common);
  }

  // Weakens each candidate by the surer ones that cover it, the less so the more those
  // are covered themselves.
  int Suppress() {
    const Scratch<float> covered(size_ + 1);
    if (!covered) return QHDR_ERR_NO_MEMORY;
    for (int j = 0; j < size_; ++j) {
      covered[j] = 0;
      float factor = 1;
      for (int i = 0; i < j; ++i) {
        const float overlap = Overlap(candidates_[i], candidates_[j]);
        covered[j] = std::max(covered[j], overlap);
        const double excess = double{overlap} * overlap - double{covered[i]} * covered[i];
        factor = std::min(factor, static_cast<float>(std::exp(-excess / kSigma)));
      }
      candidates_[j].decayed = candidates_[j].score * factor;
    }
    return QHDR_OK;
  }

  const InstanceGrid& grid_;
  const int64_t pixels_;
  Scratch<Candidate> candidates_;
  int size_ = 0;
};

}  // namespace

int DecodeInstanceMasks(const InstanceGrid& grid, int cells[kMaxInstances], int* count) {
  return Decoder(grid).Run(cells, count);
}
