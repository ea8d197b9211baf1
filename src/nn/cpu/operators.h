// The CPU back end's descriptors, named by the registry.
#pragma once

#include "nn/core/objects.h"

extern const kelp_env_type kelp_cpu_env_type;

extern const kelp_op_type cpu_input;
extern const kelp_op_type cpu_output;
extern const kelp_op_type cpu_convolution;
extern const kelp_op_type cpu_eltwise;
extern const kelp_op_type cpu_upsample;
extern const kelp_op_type cpu_pooling;
extern const kelp_op_type cpu_innerproduct;
extern const kelp_op_type cpu_softmax;
extern const kelp_op_type cpu_concat;
extern const kelp_op_type cpu_resizeBilinear;
extern const kelp_op_type cpu_deconvolution;
extern const kelp_op_type cpu_relu;
extern const kelp_op_type cpu_relu6;
extern const kelp_op_type cpu_prelu;
extern const kelp_op_type cpu_hardswish;
extern const kelp_op_type cpu_elu;
extern const kelp_op_type cpu_sigmoid;
extern const kelp_op_type cpu_tanh;
extern const kelp_op_type cpu_kind14;
extern const kelp_op_type cpu_dequantize;
extern const kelp_op_type cpu_permute;
extern const kelp_op_type cpu_transpose;
extern const kelp_op_type cpu_transpose_5d;
extern const kelp_op_type cpu_reshape;
extern const kelp_op_type cpu_reshape_5d;
extern const kelp_op_type cpu_flatten;
extern const kelp_op_type cpu_space_to_depth;
extern const kelp_op_type cpu_depth_to_space;
extern const kelp_op_type cpu_shufflechannel;
extern const kelp_op_type cpu_tile;
extern const kelp_op_type cpu_tile_quant;
extern const kelp_op_type cpu_strided_slice;
extern const kelp_op_type cpu_kind50;
extern const kelp_op_type cpu_kind60;
extern const kelp_op_type cpu_kind70;
extern const kelp_op_type cpu_kind111;
