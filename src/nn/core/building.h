// What only the making of a new network needs. Loaded ones carry everything.
#pragma once

#include <vector>

#include "nn/core/driver.h"

// Puts a layer behind the other inner ones.
void kelp_net_append_layer(kelp_net* net, kelp_ref layer);

// Has a back end make an operator for every layer. Stops at the first that it can't serve;
// that layer has no operator then.
[[nodiscard]] uint32_t kelp_net_create_ops(kelp_net* net, const kelp_device_ops& ops);

// Destroys all layers with their constants, and all tensors.
void kelp_net_destroy_objects(kelp_net* net);

// Parameters: keys are added in ascending order, each with a reference to its value.
[[nodiscard]] uint32_t kelp_net_add_param_key(kelp_net* net, uint32_t key);
void kelp_net_append_param_value(kelp_net* net, kelp_ref value);

// How long each activation is needed, so that others can take its memory afterwards. Steps
// are positions of layers in running order.
class kelp_tensor_lives {
 public:
  // Also counts each tensor's users and notes who makes it.
  explicit kelp_tensor_lives(kelp_net* net);

  const std::vector<kelp_ref>& layers() const { return layers_; }  // by step
  // The last step at which the tensor is read, or made when nobody reads it.
  uint32_t& last_use(kelp_ref tensor);

  // Calls plan(layer) in running order, and after each give_back(tensor) for what nobody
  // reads behind it. Stops when plan returns a failure.
  template <typename Plan, typename GiveBack>
  uint32_t walk(Plan&& plan, GiveBack&& give_back) const {
    for (uint32_t step = 0; step < layers_.size(); ++step) {
      if (const uint32_t status = plan(layers_[step])) return status;
      for (const life& l : lives_) {
        if (l.last_use == step) give_back(l.tensor);
      }
    }
    return kelp_ok;
  }

 private:
  struct life {
    kelp_ref tensor;
    uint32_t last_use;
  };
  std::vector<kelp_ref> layers_;
  std::vector<life> lives_;
};
