// Partial runs: a caller's context block, and runs restricted to the layers
// between chosen inputs and outputs. Networks that don't enable them answer 101.
#pragma once

#include "nn/core/net.h"

[[nodiscard]] uint32_t kelp_net_context_setup(kelp_net* net, void* context, uint64_t argument);
[[nodiscard]] uint32_t kelp_net_context_teardown(kelp_net* net);
[[nodiscard]] uint32_t kelp_net_set_context_flag(kelp_net* net, uint32_t value);

// From now on shapes and runs cover only what the named outputs need of the named
// inputs. 8 when an output depends on an input that isn't named: select again
// before the next run.
[[nodiscard]] uint32_t kelp_net_select_subgraph(kelp_net* net, const uint32_t* inputs,
                                                uint32_t input_count, const uint32_t* outputs,
                                                uint32_t output_count);

// For building a network: makes room in the three partial lists.
[[nodiscard]] uint32_t kelp_net_init_partial_lists(kelp_net* net);
