// Builds networks for any device: for the tool that turns layer lists into models, and for
// the tests that need a small one.
//
//   net_builder net;
//   auto in = net.input({1, 3, 8, 8, 1});
//   const auto triple = [](layer_words words) { words.params<kelp_upsample_params>().factor = 3; };
//   net.output(net.add(kind_upsample, {in}, triple));
//   model m = net.build();
//
// Mistakes throw std::runtime_error.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "nn/core/catalogue.h"
#include "nn/core/layers.h"

// A model's two stored parts.
struct model {
  std::vector<uint64_t> graph;  // of 8-byte words, so that it is aligned
  std::vector<uint64_t> weights;
  uint32_t graph_bytes() const { return static_cast<uint32_t>(graph.size() * 8); }
  uint32_t weights_bytes() const { return static_cast<uint32_t>(weights.size() * 8); }
};

// The parameters of a new layer, by name or by word.
class layer_words {
 public:
  layer_words(kelp_net* net, kelp_ref layer) : net_(net), layer_(layer) {}
  template <typename Params>
  Params& params() {
    return layer_params<Params>(net_, layer_);
  }
  layer_words& set(int word, int32_t value);
  layer_words& set(int word, float value);
  layer_words& set(int first, std::initializer_list<int32_t> values);
  layer_words& set_byte(int offset, uint8_t value);
  kelp_net* net() const { return net_; }
  kelp_ref layer() const { return layer_; }

 private:
  kelp_net* net_;
  kelp_ref layer_;
};

class net_builder {
 public:
  using tensor = kelp_ref;

  struct constant {
    std::vector<uint8_t> data;
    uint32_t dtype = kelp_f32;
    kelp_dims dims = {1, 1, 1, 1, 1};
    uint32_t layout = 0;
    int32_t zero_point = 0;
  };
  static constant floats(const float* values, size_t count, kelp_dims dims, uint32_t layout = 0);

  explicit net_builder(uint32_t revision = 40, uint32_t device = kelp_device_cpu);

  tensor input(kelp_dims dims, uint32_t dtype = kelp_f32, uint32_t layout = kelp_planar);
  // A layer of any kind. Its outputs have the first input's element type unless
  // `configure` changes them through at().
  std::vector<tensor> add(uint32_t kind, const std::vector<tensor>& inputs, int output_count,
                          const std::vector<constant>& constants,
                          const std::function<void(layer_words)>& configure);
  tensor add(uint32_t kind, const std::vector<tensor>& inputs,
             const std::function<void(layer_words)>& configure = {},
             const std::vector<constant>& constants = {});
  void output(tensor result, uint32_t dtype = kelp_f32, uint32_t layout = kelp_planar);

  kelp_tensor& at(tensor t);

  // Gives the convolutions that the fast operator takes to it, with that much shared
  // scratch memory. Their weights must be packed.
  void use_fast_convolution(int scratch_bytes);

  // Infers shapes, chooses operators, plans the workspace and packs the result.
  // The builder is used up.
  model build();

 private:
  kelp_net* net() { return reinterpret_cast<kelp_net*>(arena_.data()); }
  kelp_ref check(kelp_ref ref) const;
  tensor new_tensor(uint32_t dtype, uint32_t role);
  kelp_ref new_layer(uint32_t kind, kelp_u32_array* list);
  void set_list(kelp_ref_list* list, const std::vector<kelp_ref>& refs);
  std::vector<kelp_ref> all_layers();  // in running order
  void plan();

  std::vector<uint64_t> arena_;
  std::vector<uint8_t> blob_;
};
