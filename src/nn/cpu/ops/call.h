// What the run of an operator with one input starts with.
#pragma once

#include "nn/core/shape.h"
#include "nn/cpu/elements.h"

struct op_call {
  template <typename Params>
  const Params& params() const {
    return layer_params<Params>(net, layer_ref);
  }

  kelp_net* net;
  kelp_ref op;
  kelp_ref layer_ref;
  const kelp_layer& layer;
  const kelp_tensor& in;
  const kelp_tensor& out;
};

// What an operator can take besides one output and tensors of four dimensions.
enum op_reach : uint32_t { reach_plain = 0, reach_depth = 1, reach_outputs = 2 };

inline bool has_depth(kelp_net* net, const kelp_ref_list& tensors) {
  for (uint32_t i = 0; i < tensors.count; ++i) {
    if (tensor_at(net, tensors, i)->dims.d > 1) return true;
  }
  return false;
}

// Calls body(op_call) when the first input and output have memory, else returns
// `missing`. 101 for a layer beyond the operator's reach, which would leave results
// unwritten.
template <typename Body>
uint32_t call_op(kelp_net* net, kelp_ref op, kelp_ref ref, uint32_t missing, uint32_t reach,
                 Body&& body) {
  const auto& layer = *object_at<kelp_layer>(net, ref);
  const kelp_tensor* in = bound_input(net, layer, 0);
  const kelp_tensor* out = bound_output(net, layer);
  if (!in || !out) return missing;
  if (!(reach & reach_outputs) && layer.outputs.count > 1) return kelp_unsupported;
  if (!(reach & reach_depth) && (has_depth(net, layer.inputs) || has_depth(net, layer.outputs))) {
    return kelp_unsupported;
  }
  return body(op_call{net, op, ref, layer, *in, *out});
}

// The run slot of an operator whose body takes an op_call.
template <uint32_t (*body)(const op_call&), uint32_t reach = reach_plain,
          uint32_t missing = kelp_bad_argument>
uint32_t run_op(kelp_net* net, kelp_ref op, kelp_ref layer) {
  return call_op(net, op, layer, missing, reach, body);
}

// Calls row(n, c, h) for every row of a tensor.
template <typename Function>
void for_each_row(const kelp_dims& d, Function&& row) {
  for (int n = 0; n < d.n; ++n) {
    for (int c = 0; c < d.c; ++c) {
      for (int h = 0; h < d.h; ++h) row(n, c, h);
    }
  }
}
