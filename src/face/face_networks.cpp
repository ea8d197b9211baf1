#include "face/face_networks.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

namespace {

// Places where the detector looks for faces: cells of a grid over its input, each for
// faces of a few sizes.
struct Level {
  int side;  // cells in a row and in a column
  int step;  // pixels from one to the next
  int sizeCount;
  float sizes[4];
};

constexpr float kLowestScore = 0.3f;  // of a face

constexpr Level kLevels[] = {{40, 8, 2, {16, 24}},
                             {20, 16, 4, {32, 48, 64, 80}},
                             {10, 32, 4, {96, 128, 160, 192}},
                             {5, 64, 2, {256, 320}}};

// Soft-max of the scores for "no face" and "face".
float Probability(float none, float face) {
  const float largest = std::max(none, face);
  const auto weigh = [&](float score) {
    return static_cast<float>(std::exp(static_cast<double>(score - largest)));
  };
  return weigh(face) / (weigh(none) + weigh(face));
}

// The face that the network means, whose offsets count from a square about the cell.
FaceBox DecodeBox(const Level& level, int cell, float size, const float offsets[4]) {
  constexpr float kMove = 0.1f, kGrow = 0.2f;
  const auto grown = [&](float offset) {
    return static_cast<float>(std::exp(static_cast<double>(offset * kGrow)) * size);
  };
  const auto centre = [&](int place, float offset) {
    const float middle = static_cast<float>(level.step) * (static_cast<float>(place) + 0.5f);
    return middle + size * offset * kMove;
  };
  const float x = centre(cell % level.side, offsets[0]), y = centre(cell / level.side, offsets[1]);
  const float width = grown(offsets[2]), height = grown(offsets[3]);
  return {x - width / 2, y - height / 2, x + width / 2, y + height / 2};
}

bool IsFinite(const FaceBox& box) {
  return std::isfinite(Width(box)) && std::isfinite(Height(box));
}

// When there are too many, the surest stay.
void AddCandidate(const FaceDetectRecord& face, FaceDetectRecord* candidates, int* count) {
  if (*count < kMaxFaceCandidates) {
    candidates[(*count)++] = face;
    return;
  }
  const auto lessSure = [](const auto& a, const auto& b) { return a.score < b.score; };
  FaceDetectRecord* last = std::min_element(candidates, candidates + *count, lessSure);
  if (lessSure(*last, face)) *last = face;
}

FaceBox GrowToSquare(const FaceBox& box, bool centred) {
  const float missing = Width(box) - Height(box);
  const float x = std::max(-missing, 0.0f), y = std::max(missing, 0.0f);
  const float before = centred ? 0.5f : 0.0f;
  return {box.left - before * x, box.top - before * y, box.right + (x - before * x),
          box.bottom + (y - before * y)};
}

}  // namespace

FaceNetDesc FaceNet_DetectorDesc() {
  return {kDetectorModel, 320, kPlanesBgr, false, {123.68f, 116.78f, 103.94f}, 0.017f};
}

FaceNetDesc FaceNet_LandmarkDesc() {
  return {kLandmarkModel, 64, kPlanesBgr, true, {103.52f, 116.28f, 123.675f}, 0.017f};
}

FaceNetDesc FaceNet_VerifyDesc() { return {kVerifyModel, 64, kPlaneGray, true, {128}, 0.0078125f}; }

int FaceNet::Create(const FaceNetDesc& desc) {
  desc_ = desc;
  const int planes = desc.planes == kPlaneGray ? 1 : 3;
  if (!input_.Allocate(planes * desc.size * desc.size)) return QHDR_ERR_NO_MEMORY;
  if (const int code = model_.Load(desc.model)) {
    return code == kelp_no_memory ? QHDR_ERR_NO_MEMORY : code;
  }
  kelp_net* net = model_.get();
  QelN_set_input_data(net, 0, input_.get());

  const int count = static_cast<int>(QelN_get_output_count(net));
  constexpr uint32_t kMaxRank = 5;
  int starts[kDetectorHeads + 1] = {};
  for (int i = 0; i < count; ++i) {
    int32_t dims[kMaxRank];
    const uint32_t rank = QelN_get_output_dims(net, i, dims, kMaxRank);
    starts[i + 1] = starts[i] + std::accumulate(dims, dims + rank, 1, std::multiplies<>());
  }
  if (!results_.Allocate(starts[count])) return QHDR_ERR_NO_MEMORY;
  for (int i = 0; i < count; ++i) {
    outputs_[i] = results_.get() + starts[i];
    QelN_set_output_data(net, i, results_.get() + starts[i]);
  }
  return QHDR_OK;
}

int FaceNet::Run(const Image& image, const FaceBox& box, uint32_t quarters, FaceBox* square) {
  *square = GrowToSquare(box, desc_.centred);
  const auto width = static_cast<float>(image.width), height = static_cast<float>(image.height);
  QHDR_TRY(FaceCropToPlanes(image, input_.get(), desc_.size, desc_.size, quarters, desc_.planes,
                            {square->left / width, square->top / height, square->right / width,
                             square->bottom / height}));
  const int area = desc_.size * desc_.size, planes = desc_.planes == kPlaneGray ? 1 : 3;
  for (int k = 0; k < planes; ++k) {
    float* plane = input_.get() + k * area;
    const float mean = desc_.mean[k], scale = desc_.scale;
    for (int i = 0; i < area; ++i) plane[i] = (plane[i] - mean) * scale;
  }
  return static_cast<int>(QelN_forward(model_.get(), nullptr));
}

int DecodeAnchors(const float* const heads[kDetectorHeads],
                  FaceDetectRecord candidates[kMaxFaceCandidates]) {
  constexpr float kSameFace = 0.5f;
  int count = 0;
  for (const Level& level : kLevels) {
    const float* scores = *heads++;
    const float* offsets = *heads++;
    const int cells = level.side * level.side;
    for (int i = 0; i < cells * level.sizeCount; ++i) {
      const int cell = i / level.sizeCount, k = i % level.sizeCount;
      const float* score = scores + 2 * k * cells + cell;
      const float* offset = offsets + 4 * k * cells + cell;
      const float probability = Probability(score[0], score[cells]);
      if (!(probability >= kLowestScore)) continue;
      const float move[] = {offset[0], offset[cells], offset[2 * cells], offset[3 * cells]};
      const FaceBox box = DecodeBox(level, cell, level.sizes[k], move);
      if (IsFinite(box))
        AddCandidate({box, probability, kMouthBelow, 0, {}, 0}, candidates, &count);
    }
  }
  return FaceNms(candidates, count, candidates, FaceOrder::kScore, kSameFace);
}
