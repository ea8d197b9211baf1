// One strict pass over a stored network, so that everything behind it can trust
// the references it follows.
#pragma once

#include "nn/core/net.h"

// Tests a copied image whose sizes were tested already: every object lies inside
// the stored part and overlaps no other, types are known, constants lie inside
// the weights, buffer numbers are planned. Returns 0, 1 (no memory for the
// check) or 2.
[[nodiscard]] uint32_t kelp_validate(kelp_net* net);
