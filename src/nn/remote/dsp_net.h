// Networks that run on a Hexagon DSP as a whole. The host sends the image once and
// keeps a description of every input and output.
#pragma once

#include <atomic>
#include <span>

#include "nn/core/interfaces.h"
#include "nn/remote/environment/hvx/src/kelp_1_2_stub.h"

extern const kelp_net_ops QelN_RPC_HVX;

// What callers hold in place of a network.
struct kelp_rpc_net {
  uint64_t reserved;
  const kelp_net_ops* ops;
  uint64_t remote_net;
  uint32_t input_count, output_count;
  kelp_rpc_tensor_desc* descs;         // inputs first; the caller and the DSP change them
  kelp_rpc_tensor_desc* native_descs;  // as the image has them, in the same block
  uint8_t* context;                    // the caller's, null before it is set up
  uint32_t context_bytes;
  std::atomic<uint32_t> busy;

  std::span<kelp_rpc_tensor_desc> all_descs() const { return {descs, input_count + output_count}; }
};
static_assert(offsetof(kelp_rpc_net, ops) == offsetof(kelp_net, ops));

// Bytes that a tensor's buffer holds; 0 for a layout that the DSP doesn't know.
uint32_t kelp_rpc_tensor_bytes(const kelp_rpc_tensor_desc& desc);
// Elements of one batch item, padding included.
int32_t kelp_rpc_item_elems(const kelp_rpc_tensor_desc& desc);

// Fetches the context from the DSP and writes it to the caller's block, converted to
// the element types which that asks for.
uint32_t QelN_RPC_HVX_context_exchange(kelp_net* handle, void* block, uint64_t);
