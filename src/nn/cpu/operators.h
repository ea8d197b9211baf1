// The CPU back end's descriptors, named by the registry.
#pragma once

#include "nn/core/objects.h"

extern const kelp_env_type kelp_cpu_env_type;

extern const kelp_op_type cpu_input;
extern const kelp_op_type cpu_output;
extern const kelp_op_type cpu_convolution;
