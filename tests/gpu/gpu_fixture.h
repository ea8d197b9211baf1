// Runs GPU stages on every kind of device that they treat differently.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <string>

#include "gpu/ocl_handle.h"
#include "gpu/svm_image.h"
#include "platform/log_testing.h"
#include "support/test_driver.h"
#include "support/test_plane.h"

struct TestDevice {
  const char* name;
  const char* vendor;
  bool coarseGrain;
  bool cameraBuffers;  // frames are imported, not copied
};
inline void PrintTo(const TestDevice& device, std::ostream* out) { *out << device.name; }
inline const TestDevice kTestDevices[] = {{"Copies", nullptr, false, false},
                                          {"CoarseGrain", nullptr, true, false},
                                          {"Arm", "ARM", false, true},
                                          {"Qualcomm", "QUALCOMM", true, true}};

// How a camera lays out its buffers.
struct CameraLayout {
  int gapLines = 3;       // between luma and chroma
  int chromaPadding = 0;  // more bytes a line than luma has
  bool twoBuffers = false;
};

// A frame as the drivers hold it: an SvmImage, or a camera buffer.
class GpuFrame {
 public:
  GpuFrame(bool cameraBuffer, TestImage& content, const CameraLayout& layout = {}) {
    const Image& from = *content;
    if (cameraBuffer) {
      Image& image = *(image_ = &camera_);
      image = from;
      image.pitch[0] = LineBytes(FindFormat(from.format)->plane[0], from.width) + 6;
      image.pitch[1] = image.pitch[0] + layout.chromaPadding;
      const size_t luma = size_t(image.pitch[0]) * (from.height + layout.gapLines);
      const size_t chroma = size_t(image.pitch[1]) * from.height / 2;
      if (layout.twoBuffers) {
        image.plane[1] = Map(&other_, chroma);
        image.plane[0] = Map(&buffer_, luma);
      } else {
        image.plane[0] = Map(&buffer_, luma + chroma);
        image.plane[1] = image.plane[0] + luma;
      }
    } else {
      EXPECT_EQ(0, CreateSvmImage(from.width, from.height, from.format, &image_));
    }
    EXPECT_EQ(0, CopyImage(image_, &from));
  }
  ~GpuFrame() {
    if (buffer_.fd == 0) ReleaseSvmImage(&image_);
    for (const Buffer& buffer : {buffer_, other_}) {
      if (buffer.fd == 0) continue;
      munmap(buffer.memory, buffer.bytes);
      close(buffer.fd);
    }
  }
  GpuFrame(const GpuFrame&) = delete;
  GpuFrame& operator=(const GpuFrame&) = delete;

  Image* get() { return image_; }
  Image* operator->() { return image_; }
  operator FrameBuffer() const { return {image_, fd()}; }
  int fd() const { return buffer_.fd; }

 private:
  struct Buffer {
    int fd = 0;
    void* memory;
    size_t bytes;
  };
  static uint8_t* Map(Buffer* buffer, size_t bytes) {
    const int fd = memfd_create("camera", 0);
    EXPECT_EQ(0, ftruncate(fd, bytes));
    *buffer = {fd, mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0), bytes};
    return static_cast<uint8_t*>(buffer->memory);
  }

  Image* image_ = nullptr;
  Image camera_ = {};
  Buffer buffer_, other_;
};

inline testing::AssertionResult SameImages(TestImage& expected, GpuFrame& actual) {
  TestImage copy(actual->width, actual->height, actual->format);
  if (CopyImage(copy.get(), actual.get())) return testing::AssertionFailure() << "formats differ";
  return SameImages(expected, copy);
}

class GpuStage : public testing::TestWithParam<TestDevice> {
 protected:
  void SetUp() override {
    Driver() = {};
    Driver().vendor = GetParam().vendor;
    Driver().coarseGrain = GetParam().coarseGrain;
    handle = CreateHdrOcl(0);
    ASSERT_TRUE(handle);
    SetOclMemoryMode(handle, GetParam().cameraBuffers ? kImportFrames : kCopiedFrames);
  }
  void TearDown() override {
    if (handle) DestroyHdrOcl(handle);
    EXPECT_EQ(0, Driver().memoryFaults);
    Driver() = {};
  }

  // A frame of the run: imported where the device allows it.
  GpuFrame Frame(TestImage& content) { return GpuFrame(GetParam().cameraBuffers, content); }
  // Work images are never imported.
  GpuFrame Work(TestImage& content) { return GpuFrame(false, content); }

  OCLHandle* handle = nullptr;

 private:
  LogCapture log_;  // keeps the driver's lines out of the tests' output
};

inline std::string DeviceName(const testing::TestParamInfo<TestDevice>& info) {
  return info.param.name;
}
