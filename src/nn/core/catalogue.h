// The layer kinds.
#pragma once

#include <array>

#include "nn/core/objects.h"

constexpr int kelp_kind_count = 138;

enum kelp_kind : uint32_t {
  kind_output = 0,
  kind_input = 1,
  kind_convolution = 2,
  kind_pooling = 3,
  kind_relu = 4,
  kind_innerproduct = 5,
  kind_softmax = 6,
  kind_concat = 9,
  kind_reshape = 10,
  kind_eltwise = 15,
  kind_upsample = 19,
  kind_deconvolution = 21,
  kind_resize_bilinear = 23,
  kind_instancenorm = 35,
  kind_detection = 51,
};

// By kind; kind 22 has no type and an object size of 0.
extern const std::array<kelp_layer_type, kelp_kind_count> kelp_layer_types;

// Registry code of a kind's layer type.
uint32_t kelp_layer_code(uint32_t kind);

// Whether a layer that moves or maps elements has a place for all of a volume's planes. Shape
// rules leave the depth of many results as the network has it stored.
bool kelp_keeps_planes(kelp_net* net, kelp_ref layer);

// The kind's name: "convolution", or "kind24" where it has none.
const char* kelp_kind_name(uint32_t kind);
