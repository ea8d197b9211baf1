// Runs GPU stages on every kind of device that they treat differently.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <memory>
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

// A frame as the drivers hold it: an SvmImage, or a camera buffer whose chroma
// begins some lines behind its luma.
class GpuFrame {
 public:
  GpuFrame(bool cameraBuffer, TestImage& content) {
    const Image& from = *content;
    if (cameraBuffer) {
      Image& image = *(image_ = &camera_);
      image = from;
      image.pitch[0] = image.pitch[1] =
          LineBytes(FindFormat(from.format)->plane[0], from.width) + 6;
      const size_t chroma = size_t(image.pitch[0]) * (from.height + 3);
      bytes_ = chroma + size_t(image.pitch[1]) * from.height / 2;
      fd_ = memfd_create("camera", 0);
      EXPECT_EQ(0, ftruncate(fd_, bytes_));
      image.plane[0] =
          static_cast<uint8_t*>(mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_SHARED, fd_, 0));
      image.plane[1] = image.plane[0] + chroma;
    } else {
      EXPECT_EQ(0, CreateSvmImage(nullptr, from.width, from.height, from.format, &image_));
    }
    EXPECT_EQ(0, CopyImage(image_, &from));
  }
  ~GpuFrame() {
    if (fd_ == 0) {
      ReleaseSvmImage(nullptr, &image_);
    } else {
      munmap(camera_.plane[0], bytes_);
      close(fd_);
    }
  }
  GpuFrame(const GpuFrame&) = delete;
  GpuFrame& operator=(const GpuFrame&) = delete;

  Image* get() { return image_; }
  Image* operator->() { return image_; }
  int fd() const { return fd_; }

 private:
  Image* image_ = nullptr;
  Image camera_ = {};
  size_t bytes_ = 0;
  int fd_ = 0;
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
    handle = CreateHdrOcl(nullptr, 0);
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
