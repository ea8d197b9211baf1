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
// first registration of a key stays; one made before the first search replaces our own.
void register_kernel_binary(const std::string& key, const kernel_binary& binary);

// Looks for name + key_suffix, then for name + "_arm64", the text that fits every GPU.
// Null when there is neither. One thread at a time.
const kernel_binary* find_kernel_binary(const std::string& name, const std::string& key_suffix);

// The OpenCL C program that an entry stands for when it holds no driver's binary, with
// all its settings. False, text untouched, for a driver's binary.
bool read_kernel_text(const kernel_binary& binary, std::string* text);
