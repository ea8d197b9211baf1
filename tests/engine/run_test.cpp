// What runs promise beside a good picture, seen through the exported functions.
#include <algorithm>

#include "gpu/gpu_fixture.h"
#include "platform/memory_testing.h"
#include "platform/workers.h"
#include "support/burst.h"
#include "support/test_driver.h"

namespace {

constexpr int kWidth = 640, kHeight = 480;

struct GrayRun {
  const char* name;
  int mode;
  std::vector<float> ev;
  std::vector<int> levels;
  int code;
};

const GrayRun kGrayRuns[] = {
    {"the first of two frames is darker", 4, {0, -2}, {90, 91}, QHDR_ERR_INVALID_PARAM},
    {"nothing to align by", 4, {0, -2}, {100, 50}, QHDR_ERR_ALIGN_FAILED},
    {"equal exposures differ", 3, {0, -2, 2, 0}, {100, 40, 200, 111}, QHDR_ERR_FRAMES_DIFFER},
    {"equal exposures nearly agree", 3, {0, -2, 2, 0}, {100, 40, 200, 110}, QHDR_OK},
};

TEST(Run, DeliversTheReferenceFrameWhenItGivesUp) {
  for (const GrayRun& test : kGrayRuns) {
    for (uint32_t format : {QVL_PAF_NV12, QVL_PAF_P010_LSB}) {
      const int scale = format == QVL_PAF_NV12 ? 1 : 4;
      Burst burst(kWidth, kHeight, format, test.ev);
      for (int i = 0; i < burst.list.count; ++i) burst.FillGray(i, test.levels[i] * scale);
      EXPECT_EQ(burst.Run(SharedEngine(), test.mode), test.code) << test.name << " " << format;
      if (test.code == QHDR_OK) continue;
      EXPECT_TRUE(SameImages(burst.frame(0), burst.out)) << test.name << " " << format;
    }
  }
}

// Fills the frames with a picture that has texture to align by.
void FillSteps(Burst* burst) {
  for (int i = 0; i < burst->list.count; ++i) {
    const bool tenBit = IsTenBitFrame(burst->list.frames[i].format);
    const int darker = static_cast<int>(-burst->list.EV[i]);
    const int shift = burst->list.frames[i].format == QVL_PAF_P010_MSB ? 6 : 0;
    burst->frame(i).Fill([&](int plane, int x, int y) {
      const int white = tenBit ? 1023 : 255;
      if (plane == 1) return (white + 1) / 2 << shift;
      const int patch = (x / 23 * 7 + y / 19 * 13) % 29;
      const int level = (patch + 3) * (x > kWidth / 2 ? 24 : 6);
      return std::min((tenBit ? level * 4 : level) >> darker, white) << shift;
    });
  }
}

TEST(Run, ConvertsHighBitFramesOnceAndTheOutputBack) {
  Burst burst(kWidth, kHeight, QVL_PAF_P010_MSB, {0, -1, -2, 0});
  burst.list.frames[1].format = QVL_PAF_P010_LSB;  // what this one has stays as it is
  FillSteps(&burst);
  for (int k = 0; k < 2; ++k) burst.list.frames[3].plane[k] = burst.list.frames[0].plane[k];
  const auto sampleOf = [&](int i) { return Row<uint16_t>(burst.list.frames[i], 0, 100)[100]; };
  const int high = sampleOf(0), low = sampleOf(1);
  EXPECT_EQ(burst.Run(SharedEngine(), 3), QHDR_OK);
  for (const int i : {0, 3}) {
    EXPECT_EQ(burst.list.frames[i].format, uint32_t{QVL_PAF_P010_LSB});
    EXPECT_EQ(sampleOf(i), high >> 6);
  }
  EXPECT_EQ(sampleOf(1), low);
  int lowBits = 0, highest = 0;
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      lowBits |= Row<uint16_t>(*burst.out, 0, y)[x] & 63;
      highest = std::max<int>(highest, Row<uint16_t>(*burst.out, 0, y)[x]);
    }
  }
  EXPECT_EQ(lowBits, 0);
  EXPECT_GT(highest, 512 << 6);
}

TEST(Run, RefusesOutputsWithoutWriting) {
  Burst burst(kWidth, kHeight, QVL_PAF_NV12, {0, -1, -2});
  TestImage before(kWidth, kHeight, QVL_PAF_NV12);
  burst.out->format = QVL_PAF_NV21;
  EXPECT_EQ(burst.Run(SharedEngine(), 7), QHDR_ERR_UNSUPPORTED);
  burst.out->format = QVL_PAF_NV12;
  burst.list.frames[2].format = QVL_PAF_NV21;
  EXPECT_EQ(burst.Run(SharedEngine(), 7), QHDR_ERR_UNSUPPORTED);
  burst.list.frames[2].format = QVL_PAF_NV12;
  for (int i = 0; i < 3; ++i) QEL_HDR_PreProcess(SharedEngine(), &burst.list, i, 0);
  EXPECT_EQ(QEL_HDR_Process(SharedEngine(), nullptr, burst.out.get(), -1, 7, 100, 0),
            QHDR_ERR_ION_FD);
  // The first frame was refused, the others are of another kind.
  burst.list.frames[0].format = QVL_PAF_P010_LSB;
  for (int i = 0; i < 3; ++i) QEL_HDR_PreProcess(SharedEngine(), &burst.list, i, 0);
  EXPECT_EQ(QEL_HDR_Process(SharedEngine(), nullptr, burst.out.get(), 0, 4, 100, 0),
            QHDR_ERR_UNSUPPORTED);
  EXPECT_TRUE(SameImages(before, burst.out));
}

// Results don't depend on threads, pitches or where frames lie.
TEST(Run, RepeatsItselfToTheByte) {
  for (const auto& [mode, ev] :
       {std::pair{7, std::vector<float>{0, -2, -1}}, {3, {0, -1, -2, 0}}}) {
    Burst first(kWidth, kHeight, QVL_PAF_NV12, ev), second(kWidth, kHeight, QVL_PAF_NV12, ev, 64);
    FillSteps(&first);
    FillSteps(&second);
    EXPECT_EQ(first.Run(SharedEngine(), mode), QHDR_OK);
    SetWorkerCount(1);
    EXPECT_EQ(second.Run(SharedEngine(), mode), QHDR_OK);
    SetWorkerCount(0);
    EXPECT_TRUE(SameImages(first.out, second.out)) << mode;
  }
}

struct CameraCase {
  const char* name;
  const char* vendor;
  bool inPlace;
  CameraLayout layout = {}, ofTheLast = layout;
  int overwritten = -1;  // the frame in whose buffer the output lies
};

const CameraCase kCameraCases[] = {
    {"Arm", "ARM", true},
    {"Qualcomm", "QUALCOMM", true},
    {"a device that imports nothing", nullptr, false},
    {"wider lines of chroma", "ARM", false, {.chromaPadding = 64}},
    {"a buffer for each plane", "ARM", false, {.twoBuffers = true}},
    {"padding of its own in one frame", "ARM", false, {}, {.gapLines = 8}},
    {"the output in a frame's buffer", "ARM", false, {}, {}, 0},
};

TEST(Run, FusesCameraBuffersWithTheSameResult) {
  const std::vector<float> ev = {0, -1, -2, 0};
  Burst copied(kWidth, kHeight, QVL_PAF_NV12, ev);
  FillSteps(&copied);
  ASSERT_EQ(copied.Run(SharedEngine(), 3), QHDR_OK);
  for (const CameraCase& test : kCameraCases) {
    SCOPED_TRACE(test.name);
    CloseSharedEngine();
    Driver().vendor = test.vendor;
    Driver().coarseGrain = true;
    Burst burst(kWidth, kHeight, QVL_PAF_NV12, ev);
    FillSteps(&burst);
    GpuFrame ownOut(true, burst.out, test.layout);
    std::vector<std::unique_ptr<GpuFrame>> buffers;
    for (int i = 0; i < 4; ++i) {
      buffers.push_back(
          std::make_unique<GpuFrame>(true, burst.frame(i), i < 3 ? test.layout : test.ofTheLast));
      burst.list.frames[i] = *buffers[i]->get();
      burst.list.ionFD[i] = buffers[i]->fd();
      EXPECT_EQ(QEL_HDR_PreProcess(SharedEngine(), &burst.list, i, 0), QHDR_OK);
    }
    GpuFrame& out = test.overwritten < 0 ? ownOut : *buffers[test.overwritten];
    EXPECT_EQ(QEL_HDR_Process(SharedEngine(), nullptr, out.get(), out.fd(), 3, 100, 0), QHDR_OK);
    EXPECT_TRUE(SameImages(copied.out, out));
    EXPECT_EQ(!SameImages(burst.frame(1), *buffers[1]), test.inPlace);
    CloseSharedEngine();
    EXPECT_EQ(Driver().memoryFaults, 0);
    Driver() = {};
  }
}

TEST(Run, ServesOutputsOfOtherSizes) {
  struct {
    int width, height, code;
  } const cases[] = {{641, 481, QHDR_OK}, {640, 480, QHDR_OK}, {800, 500, QHDR_ERR_IMAGE}};
  for (const auto& test : cases) {
    Burst burst(720, 540, QVL_PAF_NV12, {0, -1, -2});
    FillSteps(&burst);
    TestImage out(test.width, test.height, QVL_PAF_NV12);
    for (int i = 0; i < 3; ++i) QEL_HDR_PreProcess(SharedEngine(), &burst.list, i, 0);
    EXPECT_EQ(QEL_HDR_Process(SharedEngine(), nullptr, out.get(), 0, 7, 100, 0), test.code);
    // Even in the last column and row there is a picture.
    const int right = test.width - 1, bottom = test.height - 1;
    EXPECT_GT(out.bytes(0).at(right, 5), 0);
    EXPECT_GT(out.bytes(0).at(5, bottom), 0);
    if (right % 2 == 0) {
      EXPECT_EQ(out.bytes(0).at(right, 5), out.bytes(0).at(right - 1, 5));
    }
    EXPECT_TRUE(out.bytes(0).GuardsIntact() && out.bytes(1).GuardsIntact());
  }
}

TEST(Run, FallsBackWhenTheDeviceFails) {
  Burst burst(kWidth, kHeight, QVL_PAF_NV12, {0, -1, -2, 0});
  FillSteps(&burst);
  Driver().failing = "clEnqueueNDRangeKernel";
  Driver().failingCall = 1;
  EXPECT_EQ(burst.Run(SharedEngine(), 3), -5);
  Driver().failing = nullptr;
  EXPECT_TRUE(SameImages(burst.frame(0), burst.out));
  EXPECT_EQ(burst.Run(SharedEngine(), 3), QHDR_OK);
}

TEST(Run, DoesWithoutThreads) {
  for (const auto& [mode, ev] : {std::pair{3, std::vector<float>{0, -1, -2, 0}}, {4, {0, -1}}}) {
    for (const uint32_t format : {QVL_PAF_NV12, QVL_PAF_P010_LSB}) {
      Burst alone(kWidth, kHeight, format, ev), helped(kWidth, kHeight, format, ev);
      FillSteps(&alone);
      FillSteps(&helped);
      const int code = helped.Run(SharedEngine(), mode);
      FailThreadsForTest(true);
      EXPECT_EQ(alone.Run(SharedEngine(), mode), code) << mode << " " << format;
      FailThreadsForTest(false);
      EXPECT_TRUE(SameImages(helped.out, alone.out)) << mode << " " << format;
    }
  }
}

TEST(Run, SurvivesEveryFailedAllocation) {
  const auto run = [] {
    Burst burst(kWidth, kHeight, QVL_PAF_NV12, {0, -1, -2, 0});
    FillSteps(&burst);
    return burst.Run(SharedEngine(), 3);
  };
  ASSERT_EQ(run(), QHDR_OK);
  const int64_t blocks = LiveBlockCount();
  int failed = 0;
  for (int n = 1;; n += 1 + n / 16) {
    FailAllocation(n);
    failed += run() != QHDR_OK;
    const bool reached = !FailAllocation(0);
    EXPECT_EQ(LiveBlockCount(), blocks) << "allocation " << n;
    if (!reached) break;
  }
  EXPECT_GT(failed, 10);
  EXPECT_EQ(run(), QHDR_OK);
}

}  // namespace
