// What a network of each kind of device can be asked for.
#pragma once

#include "nn/core/net.h"

struct kelp_options;

// Null slots answer 101, or do nothing where there is no result.

// About one input or output.
struct kelp_io_ops {
  void (*set_data)(kelp_net* net, uint32_t index, uint64_t data) = nullptr;
  void (*get_tensor)(kelp_net* net, uint32_t index, uint64_t* tensor) = nullptr;
  void (*set_dims)(kelp_net* net, uint32_t index, const int32_t* dims) = nullptr;
  void (*set_align)(kelp_net* net, uint32_t index, const int32_t* align) = nullptr;
  void (*set_type)(kelp_net* net, uint32_t index, uint32_t dtype) = nullptr;
  void (*set_layout)(kelp_net* net, uint32_t index, uint32_t layout) = nullptr;
  float (*get_scale)(kelp_net* net, uint32_t index) = nullptr;
  int32_t (*get_zero_point)(kelp_net* net, uint32_t index) = nullptr;
  uint32_t (*get_dims)(kelp_net* net, uint32_t index, int32_t* dims, uint32_t capacity) = nullptr;
  uint32_t (*get_type)(kelp_net* net, uint32_t index) = nullptr;
  uint32_t (*get_layout)(kelp_net* net, uint32_t index) = nullptr;
  uint32_t (*get_count)(kelp_net* net) = nullptr;
};

struct kelp_net_ops {
  // Both get a copy of the stored image. A handle that they set belongs to the caller, after
  // a failure too; `release` frees it with everything that it holds.
  uint32_t (*create)(kelp_net** handle, kelp_net* net, uint32_t graph_bytes, const void* weights,
                     uint32_t weights_bytes, void* workspace, uint32_t work_size,
                     const kelp_options* options) = nullptr;
  uint32_t (*create_own_workspace)(kelp_net** handle, kelp_net* net, uint32_t graph_bytes,
                                   const void* weights, uint32_t weights_bytes,
                                   const kelp_options* options) = nullptr;
  uint32_t (*forward)(kelp_net* net, const kelp_options* options) = nullptr;
  uint32_t (*release)(kelp_net* net) = nullptr;

  kelp_io_ops inputs = {}, outputs = {};

  uint32_t (*query)(const kelp_net* header, uint32_t key) = nullptr;
  void (*set_param)(kelp_net* net, uint32_t key, const void* value, uint32_t dtype) = nullptr;
  uint32_t (*get_version)(uint32_t version[4]) = nullptr;

  uint32_t (*context_setup)(kelp_net* net, void* context, uint64_t argument) = nullptr;
  uint32_t (*context_exchange)(kelp_net* net, void* context, uint64_t argument) = nullptr;
  uint32_t (*context_teardown)(kelp_net* net) = nullptr;
  uint32_t (*set_context_flag)(kelp_net* net, uint32_t value) = nullptr;
  uint32_t (*select_subgraph)(kelp_net* net, const uint32_t* inputs, uint32_t input_count,
                              const uint32_t* outputs, uint32_t output_count) = nullptr;
};

// For networks that the graph driver runs.
extern const kelp_net_ops QelN_CPU;
extern const kelp_net_ops QelN_GPU;

// Version of the runtime; its first two words are the model format's.
extern const uint32_t kelp_version[4];
