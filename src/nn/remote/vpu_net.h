// Networks that run on a MediaTek VPU as a whole. Weights, workspace and every bound
// buffer must come from dsp_alloc or dsp_malloc: the VPU reads and writes them in place.
#pragma once

#include "nn/core/interfaces.h"

extern const kelp_net_ops QelN_VPU;
