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
