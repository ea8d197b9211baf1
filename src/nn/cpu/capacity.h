// Guards the planned buffers of CPU networks: a tensor may never need more than
// the bytes that the plan left for it.
#pragma once

#include "nn/core/tensor.h"

// Bytes that a tensor occupies in a CPU buffer, alignment included. 0 when an
// extent is below 1 or the size exceeds 2^32 - 1.
uint64_t kelp_tensor_bytes(const kelp_tensor& tensor);

// At load: notes for each buffer the largest need of its tensors with the stored
// shapes, and tests that the plan holds it. Returns 0, 2 or 5.
[[nodiscard]] uint32_t kelp_note_capacities(kelp_net* net);

// After each inference: 2 when a tensor outgrew its buffer.
[[nodiscard]] uint32_t kelp_check_capacities(kelp_net* net);
