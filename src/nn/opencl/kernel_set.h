// Chooses the set of kernel programs that suits a GPU.
#pragma once

#include <cstdint>
#include <string>

// GPU families, told from CL_DEVICE_VENDOR; see runtime.cpp.
enum gpu_vendor : uint32_t {
  gpu_unknown = 0,
  gpu_intel = 1,
  gpu_nvidia = 2,
  gpu_amd = 3,
  gpu_qualcomm = 4,
  gpu_arm = 5,
  gpu_imagination = 6,
  gpu_vivante = 7,
  gpu_samsung = 8,
  gpu_qualcomm_laptop = 9,
  gpu_huawei = 10,
};

// What a device tells of itself; a text that it refuses to tell is empty.
struct device_texts {
  std::string name, version, driver;
};

// "_qc_adreno_730" or the like; empty when no set was made for the device.
std::string select_kernel_set(uint32_t vendor, const device_texts& device);
