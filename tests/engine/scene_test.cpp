// Whole fusions of a rendered, hand-held burst, through the exported functions.
#include <algorithm>
#include <cmath>

#include "platform/memory_testing.h"
#include "platform/workers.h"
#include "support/burst.h"
#include "support/correlation.h"
#include "support/hdr_scene.h"

namespace {

constexpr int kWidth = 960, kHeight = 900;

struct SceneBurst {
  const char* name;
  int inputMode;
  uint32_t format;
  std::vector<float> ev;
  double shake = 1;
};
void PrintTo(const SceneBurst& burst, std::ostream* out) { *out << burst.name; }

const SceneBurst kBursts[] = {
    {"Mode1", 1, QVL_PAF_NV12, {0, -3, 1.5f}},
    {"Mode2LowFirst", 2, QVL_PAF_NV21, {-3, 0, 1.5f}},
    {"Mode7", 7, QVL_PAF_NV12, {0, -4, -2}},
    {"Mode3", 3, QVL_PAF_NV21, {0, -3, 1.5f, 0}},
    {"Mode3WithoutBrighterTenBit", 3, QVL_PAF_P010_LSB, {0, -3, 0, 0}},
    {"Mode3TenBit", 3, QVL_PAF_P010_MSB, {0, -3, 1.5f, 0}},
    {"Mode3WithoutBrighter", 3, QVL_PAF_NV12, {0, -3, 0, 0}},
    {"Mode4", 4, QVL_PAF_NV12, {0, -3}},
    {"Mode4TenBit", 4, QVL_PAF_P010_LSB, {0, -3}},
    {"Mode5", 5, QVL_PAF_NV12, {0, -2, -4, 0}, 0.3},
};

// How the hand moved before each frame.
const SceneView kShaken[] = {{},
                             {.shiftX = 14, .shiftY = -9, .degrees = 0.3},
                             {.shiftX = -11, .shiftY = 6, .degrees = -0.2},
                             {.shiftX = 22, .shiftY = -18, .degrees = 0.15}};

const HdrScene& Scene() {
  static const HdrScene scene(kWidth, kHeight);
  return scene;
}

void Render(const SceneBurst& test, Burst* burst) {
  for (int i = 0; i < burst->list.count; ++i) {
    SceneView view = kShaken[i];
    view.shiftX *= test.shake;
    view.shiftY *= test.shake;
    view.degrees *= test.shake;
    view.ev = test.ev[i];
    view.noise = 1;
    view.noiseSeed = i + 1;
    Scene().Render(view, burst->frame(i).get());
  }
}

// The result's borders are cropped and the rest enlarged, which moves the picture.
double BestCorrelation(const Image& result, const Image& truth, const Rect& rect) {
  double best = -1;
  int bestX = 0, bestY = 0;
  const auto search = [&](int centreX, int centreY, int reach, int step) {
    for (int dy = centreY - reach; dy <= centreY + reach; dy += step) {
      for (int dx = centreX - reach; dx <= centreX + reach; dx += step) {
        const double correlation = CorrelateLuma(result, truth, rect, dx, dy);
        if (correlation > best) best = correlation, bestX = dx, bestY = dy;
      }
    }
  };
  search(0, 0, 24, 3);
  search(bestX, bestY, 2, 1);
  return best;
}

class SceneFusion : public testing::TestWithParam<SceneBurst> {};

TEST_P(SceneFusion, KeepsHighlightsAndShadows) {
  const SceneBurst& test = GetParam();
  Burst burst(kWidth, kHeight, test.format, test.ev);
  Render(test, &burst);
  ASSERT_EQ(burst.Run(SharedEngine(), test.inputMode), QHDR_OK);

  TestImage bright(kWidth, kHeight, test.format), dark(kWidth, kHeight, test.format);
  Scene().Render({}, bright.get());
  Scene().Render({.ev = -3}, dark.get());
  const Rect window = Scene().Window();
  for (int part = 0; part < 4; ++part) {  // each must be in place by itself
    const int left = window.left + 30 + part % 2 * Width(window) / 2;
    const int top = window.top + 30 + part / 2 * Height(window) / 2;
    EXPECT_GT(BestCorrelation(*burst.out, *dark, {left, top, left + 100, top + 120}), 0.8)
        << "highlights " << part;
    const int x = 30 + part * 240;
    EXPECT_GT(BestCorrelation(*burst.out, *bright, {x, 700, x + 150, 800}), 0.85)
        << "shadows " << part;
  }
}

INSTANTIATE_TEST_SUITE_P(, SceneFusion, testing::ValuesIn(kBursts),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
