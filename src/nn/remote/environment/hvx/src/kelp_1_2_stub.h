// Calls to the DSP's half of the runtime: numbered methods, each with a record of
// plain values and buffers that FastRPC carries there and back. The process has one
// session for all its networks; the first call opens it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "nn/core/tensor.h"
#include "nn/remote/fastrpc.h"

// A network's input or output, as the DSP is told of it.
struct kelp_rpc_tensor_desc {
  uint64_t data;    // host address; the contents travel in buffers of their own
  int32_t dims[5];  // N, C, H, W, D
  uint32_t align[4];
  uint32_t dtype;
  uint32_t layout;
  float scale;
  int32_t zero_point;
  uint32_t reserved;
};
static_assert(offsetof(kelp_rpc_tensor_desc, dims) == 8 &&
              offsetof(kelp_rpc_tensor_desc, align) == 28 &&
              offsetof(kelp_rpc_tensor_desc, scale) == 52 && sizeof(kelp_rpc_tensor_desc) == 64);

// The DSP also knows methods 2 and 13 to 16, which serve nothing here.
enum kelp_rpc_method_id : uint32_t {
  rpc_no_method = 0,
  rpc_create = 3,
  rpc_forward_1_1 = 4,  // up to so many inputs and outputs
  rpc_forward_4_4 = 5,
  rpc_forward_8_8 = 6,
  rpc_release = 7,
  rpc_shapes = 8,
  rpc_context_setup = 9,
  rpc_context_exchange = 10,
  rpc_set_context_flag = 11,
  rpc_set_param = 12,
  rpc_forward_4_12 = 17,
};

// Records of the methods. Zero the padding: the DSP sees it.
struct kelp_rpc_create_record {
  uint32_t image_bytes;
  uint32_t const_bytes;
  uint32_t work_bytes;
};
struct kelp_rpc_create_answer {
  uint64_t remote_net;
  uint32_t status;
  uint32_t reserved;
};
// Of release, shapes, the context's methods and set_context_flag.
struct kelp_rpc_net_record {
  uint64_t remote_net;
  uint32_t values[2];
};
struct kelp_rpc_param_record {
  uint64_t remote_net;
  uint32_t key;
  uint32_t reserved0;
  uint64_t value;
  uint32_t length_word;
  uint32_t reserved1;
};
static_assert(sizeof(kelp_rpc_create_record) == 12 && sizeof(kelp_rpc_create_answer) == 16 &&
              sizeof(kelp_rpc_net_record) == 16 && sizeof(kelp_rpc_param_record) == 32);

// Calls a method with a record of the size that the method has. Buffers left out travel
// as empty ones; `answer` gets the method's answer when the call succeeds, null drops it.
// Returns the transport's result: 0, or any other value after a failure. What the DSP
// itself makes of a call isn't told.
int kelp_rpc_call(kelp_rpc_method_id method, const void* record,
                  std::span<const remote_buffer> inputs = {},
                  std::span<const remote_buffer> outputs = {}, void* answer = nullptr);
// Runs a network. There is one descriptor for each input and then each output.
int kelp_rpc_forward(kelp_rpc_method_id method, uint64_t remote_net,
                     std::span<const kelp_rpc_tensor_desc> descs,
                     std::span<const remote_buffer> inputs, std::span<const remote_buffer> outputs);

// -1 after a call that failed with a negative result, 0 after one that succeeded; a
// positive result leaves it.
int kelp_rpc_last_status();

// 0, or the code with which the DSP's library couldn't be closed; the session then
// stays open. Does nothing without a session.
int kelp_rpc_close_session();
