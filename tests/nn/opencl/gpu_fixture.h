// Poses the machine's OpenCL device as a phone's GPU.
#pragma once

#include <gtest/gtest.h>

#include "nn/opencl/runtime.h"
#include "support/test_driver.h"

enum class PosedGpu { kImages, kBuffers };

inline void PoseAs(PosedGpu gpu) {
  Driver() = {};
  const bool images = gpu == PosedGpu::kImages;
  Driver().deviceVendor = images ? "QUALCOMM" : "ARM";
  Driver().deviceVersion = images ? "OpenCL 3.0 Adreno(TM) 740" : "OpenCL 3.0 v1.r38p1";
}

// Holds the GPU while a test runs, and checks that nothing is left on it.
class GpuTest : public testing::TestWithParam<PosedGpu> {
 protected:
  void SetUp() override {
    PoseAs(GetParam());
    ASSERT_TRUE(ocl_runtime::get().acquire());
  }
  void TearDown() override {
    ocl_runtime::get().release();
    EXPECT_EQ(Driver().objects, 0);
    Driver() = {};
  }
};

inline std::string GpuName(const testing::TestParamInfo<PosedGpu>& info) {
  return info.param == PosedGpu::kImages ? "Images" : "Buffers";
}

#define INSTANTIATE_ON_GPUS(suite) \
  INSTANTIATE_TEST_SUITE_P(, suite, testing::Values(PosedGpu::kImages, PosedGpu::kBuffers), GpuName)
