// The caller's tuning values.
#pragma once

#include <cstdint>

// 0 changes nothing.
struct QHDR_PARAMS {
  int32_t brightness = 0;  // -100 to 100
  int32_t saturation = 0;  // 0 to 100
  int32_t contrast = 0;    // -100 to 100
};
