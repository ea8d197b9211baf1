#include "nn/opencl/runtime.h"

#include <memory>
#include <numeric>

#include "gpu_fixture.h"
#include "nn/opencl/transfer.h"

namespace {

TEST(OclRuntime, IsStartedByItsFirstUserAndClosedByItsLast) {
  PoseAs(PosedGpu::kImages);
  ocl_runtime& gpu = ocl_runtime::get();
  ASSERT_TRUE(gpu.acquire());
  EXPECT_TRUE(gpu.acquire());
  EXPECT_EQ(Driver().objects, 2) << "a context and a queue";
  EXPECT_EQ(gpu.kernel_set(), "_qc_adreno_730");
  gpu.release();
  EXPECT_EQ(Driver().objects, 2);
  EXPECT_TRUE(gpu.finish());
  gpu.release();
  EXPECT_EQ(Driver().objects, 0);
  EXPECT_FALSE(gpu.finish()) << "the library should be closed";
  gpu.release();
  Driver() = {};
}

TEST(OclRuntime, StaysFailedUntilNobodyHoldsIt) {
  for (const char* vendor : {"GenuineIntel", "AuthenticAMD", "Nobody"}) {
    PoseAs(PosedGpu::kBuffers);
    Driver().deviceVendor = vendor;
    ocl_runtime& gpu = ocl_runtime::get();
    EXPECT_FALSE(gpu.acquire()) << vendor;
    Driver().deviceVendor = "ARM";
    EXPECT_FALSE(gpu.acquire());
    gpu.release();
    gpu.release();
    EXPECT_TRUE(gpu.acquire());
    gpu.release();
    EXPECT_EQ(Driver().objects, 0);
  }
  Driver() = {};
}

TEST(OclRuntime, FailsToStartWhereADriverFunctionDoes) {
  for (const char* name :
       {"clGetPlatformIDs", "clGetDeviceIDs", "clCreateContext", "clCreateCommandQueue"}) {
    for (const bool missing : {false, true}) {
      PoseAs(PosedGpu::kImages);
      (missing ? Driver().missing : Driver().failing) = name;
      EXPECT_FALSE(ocl_runtime::get().acquire()) << name;
      ocl_runtime::get().release();
      EXPECT_EQ(Driver().objects, 0) << name;
    }
  }
  Driver() = {};
}

TEST(OclRuntime, KeepsAPath) {
  ocl_runtime& gpu = ocl_runtime::get();
  const std::string longest(1024, 'a');
  EXPECT_TRUE(gpu.set_path(longest.c_str()));
  EXPECT_FALSE(gpu.set_path((longest + 'a').c_str()));
  EXPECT_FALSE(gpu.set_path(nullptr));
  EXPECT_EQ(gpu.path(), longest);
}

TEST(OclRuntime, FindsFunctionsUnderOtherNames) {
  PoseAs(PosedGpu::kBuffers);
  Driver().vendor = "ARM";
  Driver().missing = "clCreateProgramWithIL";
  ASSERT_TRUE(ocl_runtime::get().acquire());
  EXPECT_EQ(cl.clCreateProgramWithIL.address(), cl.clCreateProgramWithILKHR.address());
  void* import = find_ocl_extension(nullptr, "clImportMemoryARM");
  EXPECT_TRUE(import);
  EXPECT_EQ(cl.clImportMemoryARM.address(), import);
  Driver().vendor = nullptr;
  EXPECT_EQ(find_ocl_extension(nullptr, "clImportMemoryARM"), import) << "found once";
  EXPECT_TRUE(ocl_runtime::get().flush());
  ocl_runtime::get().release();
  EXPECT_FALSE(ocl_runtime::get().flush());
  Driver() = {};
}

using Transfer = GpuTest;

// Device memory as the host finds it, row by row.
template <typename T>
std::vector<T> Mapped(ocl_memory* memory, size_t count) {
  const T* data = static_cast<T*>(memory->map());
  std::vector<T> result(data, data + count);
  memory->unmap();
  return result;
}

TEST_P(Transfer, ClearsTheGapsOfThePitches) {
  std::unique_ptr<ocl_memory> memory(ocl_memory::create(kelp_planar, kelp_f32, {3, 2, 1}));
  ASSERT_TRUE(memory);
  const float values[] = {1, 2, 3, 4, 5, 6};
  const kelp_dims dims = {1, 1, 2, 3, 1};
  EXPECT_TRUE(upload(4, dims, values, {3, 6, 6}, memory.get(), {4, 16, 16}));
  const std::vector<float> expected = {1, 2, 3, 0, 4, 5, 6, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  EXPECT_EQ(Mapped<float>(memory.get(), 16), expected);

  float back[8] = {};
  EXPECT_TRUE(download(4, dims, memory.get(), {4, 16, 16}, back, {4, 8, 8}));
  EXPECT_EQ(std::vector<float>(back, back + 8), (std::vector<float>{1, 2, 3, 0, 4, 5, 6, 0}));
}

TEST_P(Transfer, RefusesWhatDoesNotFit) {
  std::unique_ptr<ocl_memory> memory(ocl_memory::create(kelp_planar, kelp_f32, {4, 4, 4}));
  std::vector<float> values(1000);
  const ocl_pitches dense = {10, 100, 100};
  EXPECT_FALSE(upload(4, {1, 10, 10, 10, 1}, values.data(), dense, memory.get(), dense));
  EXPECT_FALSE(download(4, {1, 10, 10, 10, 1}, memory.get(), dense, values.data(), dense));
  EXPECT_TRUE(upload(4, {1, 0, 4, 4, 1}, values.data(), dense, memory.get(), dense));
  EXPECT_FALSE(upload(4, {1, 1, 4, 4, 1}, nullptr, dense, memory.get(), dense));
}

TEST_P(Transfer, StoresQuantisedValuesAsHalves) {
  std::unique_ptr<ocl_memory> memory(ocl_memory::create(kelp_planar, kelp_f16, {3, 1, 1}));
  const uint8_t bytes[] = {200, 128, 130};
  EXPECT_TRUE(upload_dequantized({1, 1, 1, 3, 1}, bytes, kelp_u8, {3, 3, 3}, memory.get(),
                                 {4, 16, 16}, 128, 0.5f));
  EXPECT_EQ(Mapped<uint16_t>(memory.get(), 4), (std::vector<uint16_t>{0x5080, 0, 0x3C00, 0}));
  const int32_t integers[] = {65519, 65520, -65520};
  EXPECT_TRUE(upload_dequantized({1, 1, 1, 3, 1}, integers, kelp_i32, {3, 3, 3}, memory.get(),
                                 {4, 16, 16}, 0, 1.0f));
  EXPECT_EQ(Mapped<uint16_t>(memory.get(), 4), (std::vector<uint16_t>{0x7BFF, 0x7C00, 0xFC00, 0}));
}

TEST_P(Transfer, MovesFramesWithTheirChroma) {
  std::unique_ptr<ocl_memory> memory(ocl_memory::create(16, kelp_u8, {5, 3, 4}));
  ASSERT_TRUE(memory);
  std::vector<uint8_t> frames(2 * 27), back(2 * 27);  // 3 x 5 luma, 2 x 6 chroma
  std::iota(frames.begin(), frames.end(), 1);
  const kelp_dims dims = {2, 1, 3, 5, 1};
  const ocl_pitches device = {8, 32, 32};
  const ocl_pitches own =
      memory->is_image() ? ocl_pitches{memory->row_stride(), memory->plane_stride(), 0} : device;
  EXPECT_TRUE(upload_frames(1, dims, frames.data(), {5, 15, 15}, memory.get(), own));
  EXPECT_TRUE(download_frames(1, dims, memory.get(), own, back.data(), {5, 15, 15}));
  EXPECT_EQ(back, frames);
  EXPECT_FALSE(upload_frames(1, dims, frames.data(), {6, 18, 18}, memory.get(), own));
}

INSTANTIATE_ON_GPUS(Transfer);

}  // namespace
