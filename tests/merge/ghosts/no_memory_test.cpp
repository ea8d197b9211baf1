// Every stage must end well when any one of its allocations fails.
#include <functional>

#include "merge/ghosts/diff_map.h"
#include "merge/ghosts/diff_mask.h"
#include "merge/ghosts/ghost_rects.h"
#include "merge/ghosts/ghost_regions.h"
#include "merge/ghosts/hidden_light.h"
#include "merge/ghosts/over_region.h"
#include "merge/ghosts/reference_moment.h"
#include "merge/ghosts/region_blend.h"
#include "merge/ghosts/warp_repair.h"
#include "platform/memory_testing.h"
#include "support/test_offsets.h"
#include "support/test_plane.h"

namespace {

constexpr int kWidth = 224, kHeight = 160;
constexpr Rect kRect = {32, 32, 192, 160};
constexpr LumTorrent kLum = {4, 9, 248, 200};

struct Images {
  Images() {
    for (TestImage* image : {&small, &smallDark, &frame, &dark, &frame10, &dark10}) {
      const int level = image == &small || image == &frame || image == &frame10 ? 200 : 90;
      image->Fill(
          [=](int plane, int x, int y) { return plane ? 128 : level + (x / 8 + y / 8) % 2 * 40; });
    }
    mask.Fill([](int, int x, int y) { return x >= 64 && x < 160 && y >= 32 && y < 128 ? 255 : 0; });
    for (uint32_t& count : hist) count = 100;
  }
  TestImage small{kWidth, kHeight, QVL_PAF_YUV444P}, smallDark{kWidth, kHeight, QVL_PAF_YUV444P},
      frame{kWidth, kHeight, QVL_PAF_NV12}, dark{kWidth, kHeight, QVL_PAF_NV12},
      work{kWidth, kHeight, QVL_PAF_NV12}, frame10{kWidth, kHeight, QVL_PAF_P010_LSB},
      dark10{kWidth, kHeight, QVL_PAF_P010_LSB}, bgr{kWidth, kHeight, QVL_PAF_BGR24},
      mask{kWidth, kHeight, QVL_PAF_GRAY}, out{kWidth, kHeight, QVL_PAF_GRAY},
      out2{kWidth, kHeight, QVL_PAF_GRAY}, quarter{56, 40, QVL_PAF_YUV444P},
      cut{Width(kRect), Height(kRect), QVL_PAF_NV12},
      cut10{Width(kRect), Height(kRect), QVL_PAF_P010_LSB};
  GhostRectList rects = {}, others = {};
  int64_t flag = 0;
  PairGhosts ghosts;
  uint32_t hist[256];
  uint8_t lut[256] = {};
  TestOffsets offsets{kWidth, kHeight};
};

const struct {
  const char* name;
  std::function<int(Images&)> run;
} kStages[] = {
    {"CalcDiffMap",
     [](Images& i) {
       return CalcDiffMap(i.small.get(), i.smallDark.get(), i.out.get(), i.out2.get(), 4, kLum, 1,
                          nullptr);
     }},
    {"DeghostDiffMap",
     [](Images& i) { return DeghostDiffMap(i.small.get(), i.smallDark.get(), i.out.get()); }},
    {"ScaleDiffImg",
     [](Images& i) {
       return ScaleDiffImg(i.mask.get(), i.small.get(), &i.rects, &i.others, &i.flag);
     }},
    {"GhostRectsFromMask",
     [](Images& i) { return GhostRectsFromMask(i.mask.get(), &i.rects, &i.others, {}); }},
    {"SGR_BuildGhostMaps",
     [](Images& i) {
       return SGR_BuildGhostMaps({i.small.get(), i.smallDark.get(), kLum, 0}, i.mask.get(),
                                 i.mask.get(), i.out.get(), i.out2.get(), &i.ghosts);
     }},
    {"AddOverGhost",
     [](Images& i) {
       return AddOverGhost(i.small.get(), i.smallDark.get(), i.mask.get(), i.out.get(), i.hist,
                           i.hist);
     }},
    {"construct_diffMask",
     [](Images& i) {
       return construct_diffMask({i.small.get(), {90, i.hist}}, i.bgr.get(),
                                 {i.smallDark.get(), {200, i.hist}}, i.out.get(), i.out2.get(),
                                 i.mask.get(), i.mask.get());
     }},
    {"RepairWarpByRef",
     [](Images& i) {
       return RepairWarpByRef(i.dark.get(), i.frame.get(), i.mask.get(), i.offsets, i.hist, i.hist);
     }},
    {"RepairWarpByRefBGR",
     [](Images& i) {
       return RepairWarpByRefBGR(i.dark.get(), i.frame.get(), i.mask.get(), i.offsets);
     }},
    {"FillHiddenLights",
     [](Images& i) {
       i.frame.Fill([](int plane, int x, int) { return plane || x < 99 ? 128 : 255; });
       i.dark.Fill([](int plane, int x, int) { return plane ? 128 : x < 160 ? 60 : 20; });
       return FillHiddenLights(i.frame.get(), i.dark.get());
     }},
    {"FillHiddenLightsOfTwo",
     [](Images& i) {
       i.frame.Fill([](int plane, int x, int) { return plane || x < 99 ? 128 : 255; });
       i.dark.Fill([](int plane, int x, int) { return plane ? 128 : x < 160 ? 60 : 20; });
       i.work.Fill([](int plane, int, int) { return plane ? 128 : 60; });
       return FillHiddenLightsOfTwo(i.frame.get(), i.dark.get(), i.work.get());
     }},
    {"TakeFigures", [](Images& i) { return TakeFigures(i.frame.get(), i.dark.get(), i.lut); }},
    {"HighGhostBlend",
     [](Images& i) {
       return HighGhostBlend(i.frame.get(), i.dark.get(), i.frame.get(), i.dark.get(), i.work.get(),
                             i.mask.get(), i.lut);
     }},
    {"High_BlendNormImgRect with a keep mask",
     [](Images& i) {
       return High_BlendNormImgRect({i.frame.get(), i.dark.get(), kLum, 0}, i.mask.get(),
                                    i.mask.get(), kRect, i.cut.get());
     }},
    {"High_BlendNormImgRect on 10 bits",
     [](Images& i) {
       return High_BlendNormImgRect({i.frame10.get(), i.dark10.get(), kLum, 0}, i.mask.get(),
                                    nullptr, kRect, i.cut10.get());
     }},
    {"NoHigh_BlendLowImgRect",
     [](Images& i) {
       return NoHigh_BlendLowImgRect({i.frame.get(), i.dark.get(), kLum, 0}, i.mask.get(), kRect,
                                     i.cut.get());
     }},
    {"NoHigh_BlendLowImgRect on 10 bits",
     [](Images& i) {
       return NoHigh_BlendLowImgRect({i.frame10.get(), i.dark10.get(), kLum, 0}, i.mask.get(),
                                     kRect, i.cut10.get());
     }},
    {"OverRegionAlignBlend",
     [](Images& i) {
       return OverRegionAlignBlend(i.dark.get(), i.frame.get(), i.mask.get(), kRect, i.hist, i.hist,
                                   OverRegionPass::kAlign, i.work.get());
     }},
    {"ZigzagMask",
     [](Images& i) {
       return ZigzagMask(i.frame.get(), i.quarter.get(), 2, i.out.get(), i.work.get());
     }},
};

TEST(NoMemory, EndsEveryStageWithoutALeak) {
  Images images;
  for (const auto& stage : kStages) {
    SCOPED_TRACE(stage.name);
    const int64_t blocks = LiveBlockCount();
    int failures = 0;
    for (int allocation = 1;; ++allocation) {
      FailAllocation(allocation);
      const int result = stage.run(images);
      if (FailAllocation(0)) {  // the stage needs no more than this
        EXPECT_EQ(result, QHDR_OK);
        break;
      }
      ASSERT_TRUE(result == QHDR_OK || result == QHDR_ERR_NO_MEMORY) << result;
      failures += result == QHDR_ERR_NO_MEMORY;
      ASSERT_EQ(LiveBlockCount(), blocks) << "allocation " << allocation;
    }
    EXPECT_GT(failures, 0);
  }
}

}  // namespace
