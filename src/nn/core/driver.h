// The graph driver: walks a loaded network and calls its device and its objects.
// Everything runs on the calling thread. Lists are visited inputs first, outputs
// last. Results are kelp_status codes; the first failure ends a walk.
#pragma once

#include "nn/core/objects.h"

struct kelp_device_ops;

// A back end's process-wide record, constant since networks of several threads share
// it.
struct kelp_device {
  const kelp_device_ops* ops;
  uint32_t key;
};

// What the driver needs of a back end. Null slots have nothing to do. After a failure the
// slot's counterpart is called too, for what was half made.
struct kelp_device_ops {
  kelp_device* (*instance)();
  uint32_t (*runtime_init)(kelp_device* device) = nullptr;
  void (*runtime_deinit)(kelp_device* device) = nullptr;
  // For each constant of each layer.
  uint32_t (*const_prepare)(kelp_device* device, kelp_net* net, kelp_ref tensor) = nullptr;
  void (*const_release)(kelp_device* device, kelp_net* net, kelp_ref tensor) = nullptr;
  // For building a network: make the environment, and the operator that runs a layer.
  uint32_t (*create_env)(kelp_device* device, kelp_net* net, kelp_ref* env) = nullptr;
  uint32_t (*create_op)(kelp_device* device, kelp_net* net, kelp_ref layer) = nullptr;
  uint32_t (*context_setup)(kelp_device* device, kelp_net* net, uint64_t argument) = nullptr;
  uint32_t (*context_teardown)(kelp_device* device, kelp_net* net) = nullptr;
};

// Attaches the network's device, binds constants and tensors and creates the
// operators. After a failure everything done so far is undone.
[[nodiscard]] uint32_t kelp_net_attach(kelp_net* net);
// The reverse; also forgets the caller's buffers and frees an own workspace.
void kelp_net_detach(kelp_net* net);

// Gives every activation its memory, from an environment that stands.
void kelp_net_bind_tensors(kelp_net* net);

// Lets the network allocate its workspace itself, and free it; the latter does
// nothing to a caller's.
[[nodiscard]] uint32_t kelp_net_own_workspace(kelp_net* net);
void kelp_net_free_workspace(kelp_net* net);

// Infers every tensor's shape, and refuses shapes that outgrow their memory.
[[nodiscard]] uint32_t kelp_net_infer_shapes(kelp_net* net);
// The same without looking at memory.
[[nodiscard]] uint32_t kelp_run_shape_rules(kelp_net* net);

// Brings shapes and operators in line with what the caller changed since the last
// run; does nothing when that is nothing.
[[nodiscard]] uint32_t kelp_net_prepare(kelp_net* net);

// Position in a run that can be continued.
struct kelp_resume {
  uint32_t index;
  uint32_t list;
  uint32_t phase;  // 0 prepare, 1 run, 2 or more finished
  uint32_t stop;   // set by the callback to stop behind the current operator
};

// Prepares and runs every operator. With a record, a run that an operator or the
// callback stopped (6) goes on where it was; both may be null.
[[nodiscard]] uint32_t kelp_net_run_from(kelp_net* net, const void* options, kelp_resume* resume,
                                         void (*callback)(kelp_resume*));

// Parameters: values inside the network, found by key. Setting an unknown key
// does nothing; a change makes the operators prepare again.
void kelp_net_set_param(kelp_net* net, uint32_t key, const void* value, uint32_t dtype);
kelp_ref kelp_net_param_ref(const kelp_net* net, uint32_t key);
