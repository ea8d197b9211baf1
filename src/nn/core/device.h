// The device table. A back end is one kelp_back_end, defined in a folder of its own and
// named in back_ends.cpp; the rest of core knows no device.
#pragma once

#include <span>

#include "nn/core/driver.h"
#include "nn/core/interfaces.h"
#include "nn/core/validate.h"

// The tensors that an operator is chosen for when a network is built.
enum kelp_serves : uint32_t {
  kelp_serves_none = 0,  // the back end chooses it by rules of its own
  kelp_serves_floats = 1,
  kelp_serves_quantised = 2,
  kelp_serves_both = 3,
  kelp_serves_volumes = 4,  // tensors of five dimensions, of any element type
};

// A type of object that networks name by its code.
struct kelp_type_row {
  uint32_t code = 0;
  kelp_family family = kelp_family::none;
  const void* type = nullptr;
  uint32_t kind = 0;  // of the layers that an operator runs: its words are theirs
  uint32_t serves = kelp_serves_none;

  constexpr kelp_type_row() = default;
  constexpr kelp_type_row(uint32_t code, const kelp_layer_type* type)
      : code(code), family(kelp_family::layer), type(type) {}
  constexpr kelp_type_row(uint32_t code, const kelp_env_type* type)
      : code(code), family(kelp_family::env), type(type) {}
  constexpr kelp_type_row(uint32_t code, const kelp_op_type* type, uint32_t kind,
                          uint32_t serves = kelp_serves_none)
      : code(code), family(kelp_family::op), type(type), kind(kind), serves(serves) {}
};

// Slots may be null where a device has nothing to do.
struct kelp_back_end {
  uint32_t key;  // a kelp_device_key

  // What the caller of the runtime reaches. QelN_CPU and QelN_GPU serve every device that
  // the graph driver runs. Another interface makes a handle of its own in `create`, with
  // its table where kelp_net has `ops`, and frees it in `release`.
  const kelp_net_ops* net_ops = nullptr;

  // What the graph driver calls; null when the device runs whole networks by itself. The
  // loader then examines nothing behind the image's header, and `check` isn't called.
  const kelp_device_ops* device_ops = nullptr;

  // The device's environment and operators, by ascending code; networks of the device may
  // hold no others. An operator that runs layers of several kinds has a row for each. A row
  // may also name another device's type.
  std::span<const kelp_type_row> types = {};

  // Memory for the loader's copy of the graph image, on 8-byte boundaries; null: the heap.
  // The loader frees the copy after a failure, QelN_release at the end. Devices without
  // graph driver own it once `create` has set the handle, and give it to kelp_free_image.
  void* (*allocate_image)(uint32_t bytes) = nullptr;
  void (*free_image)(void* image) = nullptr;

  // Sets work_base for a caller's workspace; null: it starts where the caller says. A
  // workspace that the network allocates itself is on a 16-byte boundary and zero.
  uint32_t (*place_workspace)(kelp_net* net, void* workspace, uint32_t bytes) = nullptr;

  // The device's part of validation, once core has examined every object: what stands in
  // environment and operator objects, and the words of tensors whose meaning is the device's.
  // References in there are followed only after `objects` has accepted them.
  uint32_t (*check)(kelp_net* net, kelp_object_map& objects) = nullptr;

  // Operators go by their results' extents and would drop planes that these don't name: shape
  // inference then refuses such layers.
  bool trusts_depth = false;

  // After each shape inference: 2 when a tensor outgrew its memory.
  uint32_t (*check_shapes)(kelp_net* net) = nullptr;

  // For building a network whose shapes are known: makes its environment and operators,
  // finds places for its tensors and sets work_size. Constants lie at const_base already;
  // more fit behind them, from const_pool. See building.h.
  uint32_t (*plan)(kelp_net* net) = nullptr;
};

// All back ends of this library.
std::span<const kelp_back_end* const> kelp_back_ends();

// The back end of a device key, or null.
const kelp_back_end* kelp_find_back_end(uint32_t key);

// Code of the operator that runs such layers, by the back end's rows; 0 when there is none.
//   serves  one kelp_serves bit
uint32_t kelp_find_op(const kelp_back_end& back_end, uint32_t kind, uint32_t serves);

void kelp_free_image(const kelp_back_end& back_end, void* image);
