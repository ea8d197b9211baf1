// What packing and unpacking layers do, by their mode.
#pragma once

#include "nn/core/tensor.h"

// To or from the integers of other devices.
constexpr bool is_for_device(int32_t mode) { return mode == 0 || mode == 1 || mode == 5; }
constexpr int32_t reinterleave = 2, repad = 3;
// The output takes the input's element type, and its memory where both are arranged alike.
constexpr bool may_share(int32_t mode) { return mode >= 8 && mode <= 10; }

// Gives a tensor another element type; false when its place in the workspace is too small.
[[nodiscard]] bool retype(kelp_tensor* tensor, uint32_t dtype);
