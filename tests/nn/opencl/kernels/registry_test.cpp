// How kernels are found.
#include <gtest/gtest.h>

#include "nn/opencl/kernel_registry.h"
#include "nn/opencl/kernel_set.h"
#include "platform/system_testing.h"

namespace {

TEST(KernelRegistry, FindsASetsOwnProgramFirst) {
  const uint8_t bytes[] = "driver's";
  register_kernel_binary("relu_image_arm64_mine", {bytes, sizeof bytes, {{4, 1, 1, 1, 1}}});
  register_kernel_binary("relu_image_arm64_mine", {nullptr, 0, {}});

  const kernel_binary* mine = find_kernel_binary("relu_image", "_arm64_mine");
  ASSERT_TRUE(mine);
  EXPECT_EQ(bytes, mine->data);
  std::string text = "as it was";
  EXPECT_FALSE(read_kernel_text(*mine, &text));
  EXPECT_EQ("as it was", text);

  const kernel_binary* product =
      find_kernel_binary("inner_product_axis_w_image_half", "_arm64_qc_adreno_830");
  ASSERT_TRUE(product);
  ASSERT_EQ(2u, product->blocks.size());
  EXPECT_EQ(1u, product->blocks[0].c);
  EXPECT_EQ(4u, product->blocks[1].c);
  EXPECT_TRUE(read_kernel_text(*product, &text));

  EXPECT_TRUE(find_kernel_binary("conv_k3x3_s1x1_d1x1_buffer", "_arm64_mali_valhall"));
  EXPECT_FALSE(find_kernel_binary("padding_symmetric_image", "_arm64_qc_adreno_730"));
}

TEST(KernelSets, FollowWhatTheDeviceTells) {
  const struct {
    uint32_t vendor;
    device_texts device;
    const char* set;
  } cases[] = {
      {gpu_intel, {"Intel UHD Graphics 630", "", ""}, "_uhd_630"},
      {gpu_intel, {"Intel HD Graphics 630", "", ""}, "_hd_630"},
      {gpu_nvidia, {"GeForce RTX 3060", "", ""}, "_geforce_rtx3060"},
      {gpu_qualcomm, {"", "OpenCL 3.0 Adreno(TM) 740", ""}, "_qc_adreno_730"},
      {gpu_qualcomm, {"", "OpenCL 2.0 Adreno(TM) 642L", ""}, "_qc_adreno_640"},
      {gpu_qualcomm, {"", "OpenCL 2.0 Adreno(TM) 506", ""}, "_qc_adreno_506"},
      {gpu_qualcomm, {"", "OpenCL 3.0", ""}, "_qc_adreno_830"},
      {gpu_arm, {"Mali-G710", "", ""}, "_mali_o2s"},
      {gpu_arm, {"Mali-G78", "OpenCL 2.1 v1.r38p0-01", ""}, "_mali_valhall_r38p1"},
      {gpu_arm, {"Mali-G57", "OpenCL 2.1 v1.r26p0", ""}, "_mali_valhall_r26p0_qx7731"},
      {gpu_imagination, {"PowerVR other", "", "1.13@58"}, "_113"},
      {gpu_samsung, {"Samsung Xclipse 940", "", ""}, "_xclipse_940"},
      {gpu_huawei, {"other", "", ""}, ""},
      {gpu_unknown, {"Mali-G78", "", ""}, ""},
  };
  SetPropertyForTest("ro.product.device", "QX7731x");
  for (const auto& c : cases) {
    EXPECT_EQ(c.set, select_kernel_set(c.vendor, c.device)) << c.device.name << c.device.version;
  }
  SetPropertyForTest("ro.product.device", nullptr);

  SetPropertyForTest("ro.soc.model", "SM6225");
  EXPECT_EQ("_qc_adreno_640", select_kernel_set(gpu_qualcomm, {}));
  SetPropertyForTest("ro.soc.model", nullptr);
}

}  // namespace
