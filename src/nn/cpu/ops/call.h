// What the run of an operator with one input starts with.
#pragma once

#include "nn/core/shape.h"
#include "nn/cpu/elements.h"

struct op_call {
  kelp_net* net;
  kelp_ref op;
  const kelp_layer& layer;
  shape_rule_context s;  // the layer's words
  const kelp_tensor& in;
  const kelp_tensor& out;
};

// Calls body(op_call) when the first input and output have memory, else returns
// `missing`.
template <typename Body>
uint32_t call_op(kelp_net* net, kelp_ref op, kelp_ref ref, uint32_t missing, Body&& body) {
  const auto& layer = *object_at<kelp_layer>(net, ref);
  const kelp_tensor* in = bound_input(net, layer, 0);
  const kelp_tensor* out = bound_output(net, layer);
  if (!in || !out) return missing;
  return body(op_call{net, op, layer, shape_rule_context(net, ref), *in, *out});
}

inline bool same_dims(const kelp_dims& a, const kelp_dims& b) {
  return a.n == b.n && a.c == b.c && a.h == b.h && a.w == b.w && a.d == b.d;
}

// The run slot of an operator whose body takes an op_call.
template <uint32_t (*body)(const op_call&), uint32_t missing = kelp_bad_argument>
uint32_t run_op(kelp_net* net, kelp_ref op, kelp_ref layer) {
  return call_op(net, op, layer, missing, body);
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
