// A capture as an application makes it, passed through the exported functions.
#pragma once

#include <memory>
#include <vector>

#include "qel_hdr.h"
#include "support/test_plane.h"

class Burst {
 public:
  // One frame for each exposure value. The output has the frames' size and format.
  Burst(int width, int height, uint32_t format, const std::vector<float>& ev, int paddingBytes = 12)
      : out(width, height, format, paddingBytes) {
    list.count = static_cast<int32_t>(ev.size());
    for (int i = 0; i < list.count; ++i) {
      frames_.push_back(std::make_unique<TestImage>(width, height, format, paddingBytes));
      list.frames[i] = *frames_[i]->get();
      list.EV[i] = ev[i];
    }
  }

  TestImage& frame(int i) { return *frames_[i]; }
  // Gives a frame one luma level and neutral chroma.
  void FillGray(int i, int level) {
    const int neutral = FindFormat(list.frames[i].format)->sampleBytes == 2 ? 512 : 128;
    frame(i).Fill([&](int plane, int, int) { return plane == 0 ? level : neutral; });
  }

  // Returns the code of the first call that fails.
  int Run(QEL_HDR_CONTEXT* handle, int inputMode, int reference = 0) {
    for (int i = 0; i < list.count; ++i) {
      if (const int code = QEL_HDR_PreProcess(handle, &list, i, reference)) return code;
    }
    return QEL_HDR_Process(handle, nullptr, out.get(), 0, inputMode, 100, 0);
  }

  QEL_HDR_INPUTINFO list = {};
  TestImage out;

 private:
  std::vector<std::unique_ptr<TestImage>> frames_;
};

// An open engine. Each one builds its kernels, which takes a while on a new machine.
class TestEngine {
 public:
  TestEngine() { EXPECT_EQ(QEL_HDR_Init(&handle_, 0), QHDR_OK); }
  ~TestEngine() { QEL_HDR_Uninit(&handle_); }
  TestEngine(const TestEngine&) = delete;
  TestEngine& operator=(const TestEngine&) = delete;
  operator QEL_HDR_CONTEXT*() const { return handle_; }

 private:
  QEL_HDR_CONTEXT* handle_ = nullptr;
};

// Stays open at the end of the program, when the driver may be gone already.
inline TestEngine* sharedEngine = nullptr;

// For all tests that leave no frames behind.
inline QEL_HDR_CONTEXT* SharedEngine() {
  if (!sharedEngine) sharedEngine = new TestEngine;
  return *sharedEngine;
}

// The device is looked at anew when the next engine opens.
inline void CloseSharedEngine() {
  delete sharedEngine;
  sharedEngine = nullptr;
}
