// What packing layers do, by their mode: kind 66 packs a tensor, kind 67 unpacks one.
#pragma once

#include "nn/core/tensor.h"

constexpr uint32_t kind_device_pack = 64;  // for other devices; the caller gets its result as it is
constexpr uint32_t kind_pack = 66;
constexpr uint32_t kind_unpack = 67;

// To or from the integers of other devices.
constexpr bool is_for_device(int32_t mode) { return mode == 0 || mode == 1 || mode == 5; }
constexpr int32_t reinterleave = 2, repad = 3;
// The output takes the input's element type, and its memory where both are arranged alike.
constexpr bool may_share(int32_t mode) { return mode >= 8 && mode <= 10; }

// Gives a tensor another element type; false when its place in the workspace is too small.
[[nodiscard]] bool retype(kelp_tensor* tensor, uint32_t dtype);
