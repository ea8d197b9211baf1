// The device programs of the networks' kernels, found by name.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// How many elements one work item covers along each axis.
struct kernel_block {
  uint32_t w, h, d, c, n;
};

struct kernel_binary {
  const uint8_t* data;
  size_t size;
  std::vector<kernel_block> blocks;  // one for each entry point: encrypted_kernel_name_0, _1
};

// Registers a program under "relu_image_half_arm64_qc_adreno_730" or the like. The
// first registration of a key stays. Only while the library is loaded.
void register_kernel_binary(const std::string& key, const kernel_binary& binary);

// Looks for name + key_suffix, then for name + "_arm64", the text that fits every GPU.
// Null when there is neither.
const kernel_binary* find_kernel_binary(const std::string& name, const std::string& key_suffix);

// What an entry that holds no driver's binary but the name of a text stands for:
// OpenCL C, and the defines that make it this kernel ("-DKERNEL_H=3 ...").
struct kernel_text {
  const char* source;
  size_t size;
  std::string defines;
};
// False for a driver's binary.
bool read_kernel_text(const kernel_binary& binary, kernel_text* text);
