// Whether what a back end reads of an image lies inside it. The graph driver's checks
// don't cover the images of co-processors, whose objects only those know.
#pragma once

#include "nn/core/tensor.h"

class image_span {
 public:
  image_span(const kelp_net* net, uint32_t bytes) : net_(net), bytes_(bytes) {}

  // Input and output lists, their layers, and the tensors that outputs deliver.
  bool holds_io() const {
    return holds_layers(net_->inputs, sizeof(kelp_input_layer)) &&
           holds_layers(net_->outputs, sizeof(kelp_output_layer)) && holds_results();
  }
  bool holds_array(const kelp_u32_array& array) const {
    return array.count == 0 || holds(array.items, uint64_t{array.count} * 4);
  }
  // Behind the header, where objects lie.
  bool holds(kelp_ref ref, uint64_t bytes) const {
    return ref >= sizeof(kelp_net) && ref % 4 == 0 && ref + bytes <= bytes_;
  }

 private:
  bool holds_layers(const kelp_u32_array& layers, uint32_t layer_bytes) const {
    if (!holds_array(layers)) return false;
    for (uint32_t i = 0; i < layers.count; ++i) {
      const kelp_ref layer = element(net_, layers, i);
      if (layer % 8 != 0 || !holds(layer, layer_bytes)) return false;
    }
    return true;
  }

  bool holds_results() const {
    for (uint32_t i = 0; i < net_->outputs.count; ++i) {
      const auto* layer = object_at<kelp_layer>(net_, element(net_, net_->outputs, i));
      const kelp_ref_list& results = layer->inputs;
      if (results.count == 0 || (results.count > 1 && !holds(results.first, 4))) return false;
      const kelp_ref tensor = element(net_, results, 0);
      if (tensor % 8 != 0 || !holds(tensor, sizeof(kelp_tensor))) return false;
    }
    return true;
  }

  const kelp_net* net_;
  uint32_t bytes_;
};
