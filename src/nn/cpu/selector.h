// Which operator runs a layer on the CPU. Used while networks are built; loaded
// ones name their operators themselves.
#pragma once

#include "nn/core/driver.h"

// Creates the layer's operator and gives its output tensors the alignment that
// CPU operators expect. Returns 0, 1 when no operator was made, or 2 when the
// layer is missing or has one.
uint32_t kelp_cpu_create_op(kelp_device* device, kelp_net* net, kelp_ref layer);
