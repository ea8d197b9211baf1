// Opening and closing the device, and what happens when it refuses.
#include <filesystem>
#include <fstream>

#include "gpu/construct.h"
#include "gpu/ocl_loader.h"
#include "gpu_fixture.h"
#include "platform/log_testing.h"
#include "platform/memory_testing.h"

namespace {

class Ocl : public testing::Test {
 protected:
  void SetUp() override { Driver() = {}; }
  void TearDown() override {
    Driver() = {};
    EXPECT_EQ(nullptr, hOCLMgr);
    EXPECT_EQ(blocks_, LiveBlockCount());
  }

  LogCapture log;

 private:
  int64_t blocks_ = LiveBlockCount();
};

TEST_F(Ocl, AFailureWhileOpeningLeavesNothingBehind) {
  struct Case {
    const char* function;
    const char* log;
  };
  const Case cases[] = {{"clGetPlatformIDs", "zqGetPlatform failed! -5"},
                        {"clGetPlatformInfo", "zqGetPlatform failed! -5"},
                        {"clGetDeviceIDs", "zqGetDevice failed! -5"},
                        {"clCreateCommandQueueWithProperties", "zqGetCommandQueue failed! -5"},
                        {"clCreateProgramWithSource", "zqvGetProgram failed! -5"},
                        {"clCreateKernel", "0 zqvGetKernel -5"},
                        {"clCreateBuffer", "clBuffer alloc failed! -5"}};
  for (const Case& c : cases) {
    Driver() = {};
    Driver().failing = c.function;
    EXPECT_EQ(nullptr, CreateHdrOcl(0)) << c.function;
    EXPECT_EQ(nullptr, hOCLMgr) << c.function;
    EXPECT_NE(std::string::npos, log.Text().find(c.log)) << log.Text();
  }
  Driver() = {};
  int allocations = 0;
  for (OCLHandle* handle = nullptr; !handle; ++allocations) {
    FailAllocation(allocations + 1);
    handle = CreateHdrOcl(0);
    const bool struck = !FailAllocation(0);
    EXPECT_EQ(struck, handle == nullptr);
    if (handle) DestroyHdrOcl(handle);
  }
  EXPECT_GT(allocations, 4);
}

TEST_F(Ocl, AMissingFunctionFailsOnlyItsCallers) {
  Driver().missing = "clSetKernelArgSVMPointer";
  OCLHandle* handle = CreateHdrOcl(0);
  ASSERT_TRUE(handle);
  auto* planes = static_cast<uint8_t*>(SvmAlloc(1024));
  EXPECT_EQ(CL_INVALID_VALUE,
            GpuCopyRect(handle, planes, 16, 16, 16, planes + 512, 8, 8, 8, nullptr, 1));
  EXPECT_NE(std::string::npos, log.Text().find("Error: clSetKernelArgSVMPointer = "));
  EXPECT_EQ(0, Driver().launches);
  SvmFree(planes);
  DestroyHdrOcl(handle);

  Driver().missing = "clGetPlatformIDs";
  EXPECT_EQ(nullptr, CreateHdrOcl(0));
}

TEST_F(Ocl, EnginesShareTheDevice) {
  OCLHandle* first = CreateHdrOcl(0);
  OCLHandle* second = CreateHdrOcl(0);
  ASSERT_TRUE(first && second);
  EXPECT_EQ(first->manager, second->manager);
  DestroyHdrOcl(first);
  auto* planes = static_cast<uint8_t*>(SvmAlloc(1024));
  ASSERT_TRUE(planes);
  EXPECT_EQ(0, GpuCopyRect(second, planes, 16, 16, 16, planes + 512, 8, 8, 8, nullptr, 1));
  SvmFree(planes);
  DestroyHdrOcl(second);
  EXPECT_EQ(nullptr, SvmAlloc(1024));
}

TEST_F(Ocl, TheVendorDecidesTheImport) {
  struct Case {
    const char* text;
    uint32_t vendor;
    bool imports;
  };
  const Case cases[] = {{"ARM", kVendorArm, true},
                        {"QUALCOMM Inc.", kVendorQualcomm, true},
                        {"somebody", kVendorQualcomm, true},
                        {"Intel(R) Corporation", kVendorIntel, false},
                        {"NVIDIA Corporation", kVendorNvidia, false},
                        {"Imagination Technologies", kVendorImagination, false}};
  TestImage image(32, 16, QVL_PAF_NV12);
  for (const Case& c : cases) {
    Driver().vendor = c.text;
    OCLMgr* manager = CreateOclManager(0);
    ASSERT_TRUE(manager) << c.text;
    EXPECT_EQ(c.vendor, manager->vendor) << c.text;
    GpuFrame camera(true, image);
    int32_t error = 77;
    cl_mem buffer = ImportIonBuffer(manager, camera->plane[0], 512, camera.fd(), &error);
    EXPECT_EQ(c.imports, buffer != nullptr) << c.text;
    EXPECT_EQ(c.imports ? 0 : 77, error) << c.text;
    if (buffer) openCL.clReleaseMemObject(buffer);
    EXPECT_EQ(0, DestroyOclManager(manager));
  }
}

TEST_F(Ocl, ABrokenProgramLeavesTheCompilersLog) {
  const auto folder = std::filesystem::temp_directory_path() / "qel_build_log";
  const auto before = std::filesystem::current_path();
  std::filesystem::create_directories(folder);
  std::filesystem::current_path(folder);

  OCLMgr* manager = CreateOclManager(0);
  ASSERT_TRUE(manager);
  const std::string text = "kernel void broken(global int* out) { *out = nonsense; }";
  auto* code = reinterpret_cast<const uint8_t*>(text.data());
  cl_program program = nullptr;
  EXPECT_EQ(CL_BUILD_PROGRAM_FAILURE, zqvGetProgram(manager, &code, text.size(), &program));
  std::ifstream file("BuildProgramError.txt");
  const std::string written((std::istreambuf_iterator<char>(file)), {});
  EXPECT_NE(std::string::npos, written.find("nonsense")) << written;
  if (program) ReleaseOclProgram(program);
  DestroyOclManager(manager);

  std::filesystem::current_path(before);
  std::filesystem::remove_all(folder);
}

TEST_F(Ocl, SvmImagesLieInOneBlock) {
  struct Case {
    uint32_t format;
    int width, height;  // of the image
    int pitch[3];
    int start[3];  // of each plane, in bytes
  };
  const Case cases[] = {{QVL_PAF_NV12, 70, 46, {72, 72}, {0, 72 * 46}},
                        {QVL_PAF_GRAY, 71, 47, {72}, {0}},
                        {QVL_PAF_YUV420P, 70, 46, {72, 36, 36}, {0, 72 * 46, 72 * 46 + 36 * 23}},
                        {QVL_PAF_YUV444P, 70, 46, {72, 72, 72}, {0, 72 * 46, 2 * 72 * 46}},
                        {QVL_PAF_P010_LSB, 70, 46, {140, 140}, {0, 140 * 46}},
                        {QVL_PAF_BGR24, 70, 46, {212}, {0}}};
  OCLHandle* handle = CreateHdrOcl(0);
  ASSERT_TRUE(handle);
  for (const Case& c : cases) {
    SvmImageGuard image;
    ASSERT_EQ(0, CreateSvmImage(71, 47, c.format, image.out()));
    EXPECT_EQ(c.width, image->width);
    EXPECT_EQ(c.height, image->height);
    for (int k = 0; k < 3; ++k) {
      EXPECT_EQ(c.pitch[k], image->pitch[k]) << std::hex << c.format;
      uint8_t* start = c.pitch[k] ? image->plane[0] + c.start[k] : nullptr;
      EXPECT_EQ(start, image->plane[k]) << std::hex << c.format;
    }
  }
  Image* image = nullptr;
  EXPECT_EQ(2, CreateSvmImage(64, 0, QVL_PAF_NV12, &image));
  EXPECT_EQ(3, CreateSvmImage(64, 64, QVL_PAF_YUV440P, &image));
  EXPECT_EQ(4, CreateSvmImage(64000, 64000, QVL_PAF_NV12, &image));
  FailAllocation(1);
  EXPECT_EQ(4, CreateSvmImage(64, 64, QVL_PAF_NV12, &image));
  EXPECT_EQ(nullptr, image);
  ASSERT_EQ(0, CreateSvmImage(64, 64, QVL_PAF_YUV420P, &image, 80, 48));
  EXPECT_EQ(48, image->pitch[2]);
  ReleaseSvmImage(&image);
  DestroyHdrOcl(handle);
}

}  // namespace
