// The Vulkan back end's operators. Each function describes one; the table in back_end.cpp
// makes them types.
#pragma once

#include "nn/vulkan/operator_call.h"

using vk_function = uint32_t(vk_call& call);

// input_output.cpp
vk_function vk_input, vk_input_quant, vk_output, vk_output_quant;
uint32_t vk_prepare_input(kelp_net* net, kelp_ref op, kelp_ref layer);
uint32_t vk_prepare_output(kelp_net* net, kelp_ref op, kelp_ref layer);
uint32_t vk_run_input(kelp_net* net, kelp_ref op, kelp_ref layer);
uint32_t vk_run_output(kelp_net* net, kelp_ref op, kelp_ref layer);

// activations.cpp
vk_function vk_relu, vk_relu_quant, vk_relu6, vk_sigmoid, vk_sigmoid_quant, vk_tanh, vk_tanh_quant,
    vk_hardswish, vk_elu, vk_math;

// convolution.cpp
vk_function vk_convolution;
