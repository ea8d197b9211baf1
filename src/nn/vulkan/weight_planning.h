// Weights of a new network in the order that shaders read, in place of the plain one.
#pragma once

#include "nn/core/tensor.h"

// Packs a constant of `n` output and `c` input channels into a new block of the pool of
// constants and gives the old one back. Weights of a 16-bit float layer become such floats.
// Those of 8 bits prepare the bias, if there is one: it becomes whole numbers of the
// product's scale and takes in what the zero points add for every input alike.
//   in     the layer's input
//   dtype  of its result
//   whole  whether each result sees all weights; else the zero points add differently
[[nodiscard]] uint32_t kelp_vk_pack(kelp_net* net, kelp_tensor* weights, kelp_tensor* bias,
                                    const kelp_tensor& in, uint32_t dtype, int32_t groups,
                                    bool whole);

// Makes 16-bit floats of a constant of 32-bit ones; leaves others alone.
[[nodiscard]] uint32_t kelp_vk_halve(kelp_net* net, kelp_tensor* t);
