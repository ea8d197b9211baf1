// The Vulkan back end's operators, by the layer kinds that they serve.
#pragma once

#include "nn/vulkan/operator_call.h"

extern const kelp_op_type vk_input, vk_input_quant, vk_output, vk_output_quant;
