// Whole runs that end early, seen through the exported functions.
#include "support/burst.h"

namespace {

constexpr int kWidth = 640, kHeight = 480;

struct RefusedRun {
  const char* name;
  int mode;
  std::vector<float> ev;
  std::vector<int> levels;
  int code;
};

const RefusedRun kRefusedRuns[] = {
    {"the first of two frames is darker", 4, {0, -2}, {90, 91}, QHDR_ERR_INVALID_PARAM},
    {"equal exposures differ", 3, {0, -2, 2, 0}, {100, 40, 200, 111}, QHDR_ERR_FRAMES_DIFFER},
};

TEST(Run, DeliversTheReferenceFrameWhenItGivesUp) {
  for (const RefusedRun& test : kRefusedRuns) {
    for (uint32_t format : {QVL_PAF_NV12, QVL_PAF_P010_LSB}) {
      const int scale = format == QVL_PAF_NV12 ? 1 : 4;
      Burst burst(kWidth, kHeight, format, test.ev);
      for (int i = 0; i < burst.list.count; ++i) burst.FillGray(i, test.levels[i] * scale);
      EXPECT_EQ(burst.Run(SharedEngine(), test.mode), test.code) << test.name << " " << format;
      EXPECT_TRUE(SameImages(burst.frame(0), burst.out)) << test.name << " " << format;
    }
  }
}

}  // namespace
