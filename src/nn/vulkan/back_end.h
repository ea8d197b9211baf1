// The Vulkan back end as the runtime's core and the builder of networks see it.
#pragma once

#include "nn/core/device.h"

extern const kelp_back_end kelp_vk_back_end;

// The plan slot: makes the operators, gives activations their images and packs the weights.
[[nodiscard]] uint32_t kelp_vk_plan(kelp_net* net);

// Whether extents are still those, or smaller ones, that the operators were created for.
uint32_t kelp_vk_check_shapes(kelp_net* net);
