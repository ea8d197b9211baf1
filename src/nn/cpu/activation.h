// Activations that other operators apply to their own results.
#pragma once

#include <cstdint>

enum kelp_activation : uint32_t {
  activation_none = 0,
  activation_relu = 1,
  activation_relu6 = 2,
  activation_prelu = 3,  // a slope for each channel
};

// Applies an activation in place. `slope` is the channel's, for PReLU.
inline void apply_activation(float* data, int64_t count, uint32_t activation, float slope) {
  switch (activation) {
    case activation_relu:
      for (int64_t i = 0; i < count; ++i) data[i] = data[i] > 0 ? data[i] : 0;
      break;
    case activation_relu6:
      for (int64_t i = 0; i < count; ++i) {
        const float low = data[i] > 0 ? data[i] : 0;
        data[i] = low < 6 ? low : 6;
      }
      break;
    case activation_prelu:
      for (int64_t i = 0; i < count; ++i) data[i] = data[i] < 0 ? data[i] * slope : data[i];
      break;
    default:
      break;
  }
}
