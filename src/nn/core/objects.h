// Types of the objects in a network: how each is found from its type word, made
// and destroyed.
#pragma once

#include "nn/core/tensor.h"

// First word of every layer, operator and environment. Stored as 0x80000000 plus
// the type's code; the first lookup replaces it by the type's place in the
// registry, so that later ones are one table read.
using kelp_type_word = uint32_t;
constexpr kelp_type_word kelp_stored_type = 0x80000000;

// Slots may be null where a type has nothing to do; the caller then goes on as if
// the slot had returned 0.
struct kelp_layer_type {
  uint32_t object_size;
  uint32_t kind = 0;
  uint32_t code = 0;
  const char* name = nullptr;
  void (*ctor)(kelp_net* net, void* object) = nullptr;
  uint32_t (*infer_shape)(kelp_net* net, kelp_ref layer) = nullptr;
  // For whoever builds networks: the output's elements are the input's, one for one.
  bool maps_elements = false;
};

struct kelp_op_type {
  uint32_t object_size;
  uint32_t (*create)(kelp_net* net, kelp_ref op, kelp_ref layer, kelp_ref env) = nullptr;
  uint32_t (*destroy)(kelp_net* net, kelp_ref op, kelp_ref layer, kelp_ref env) = nullptr;
  uint32_t (*prepare)(kelp_net* net, kelp_ref op, kelp_ref layer) = nullptr;
  uint32_t (*run)(kelp_net* net, kelp_ref op, kelp_ref layer) = nullptr;
  uint32_t (*extra)(kelp_net* net, kelp_ref op, kelp_ref layer) = nullptr;
  // Input and output operators: the caller's binding changed.
  void (*reset)(kelp_net* net, kelp_ref op, kelp_ref layer) = nullptr;
};

struct kelp_env_type {
  uint32_t object_size;
  void (*ctor)(kelp_net* net, void* object) = nullptr;
  void (*dtor)(kelp_net* net, void* object) = nullptr;
  void (*finalize)(kelp_net* net, kelp_ref env) = nullptr;  // closes the planning of a new network
  uint32_t (*init)(kelp_net* net, kelp_ref env) = nullptr;
  uint32_t (*bind)(kelp_net* net, kelp_ref env, kelp_ref tensor) = nullptr;
  void (*unbind)(kelp_net* net, kelp_ref env, kelp_ref tensor) = nullptr;
  void (*release)(kelp_net* net, kelp_ref env) = nullptr;
};

enum class kelp_family { none, layer, op, env };

// Descriptor of an object, of the struct that its family has; null when the type
// is unknown or not built.
const void* kelp_type_of(kelp_net* net, kelp_ref object);

template <typename Type>
const Type* type_of(kelp_net* net, kelp_ref object) {
  return static_cast<const Type*>(kelp_type_of(net, object));
}

// What a type word of either form names; `none` where there is no descriptor.
kelp_family kelp_family_of(kelp_type_word word);

// Bytes of an object of that type; 0 without descriptor.
uint32_t kelp_object_size(kelp_type_word word);

// A new object of the type, with its defaults; 0 when the type has no descriptor
// or the arena is full.
kelp_ref kelp_object_create(kelp_net* net, uint32_t code);
void kelp_object_destroy(kelp_net* net, kelp_ref object);

// Index of the key in ascending keys, or 0xFFFFFFFF.
uint32_t kelp_bsearch_u32(const uint32_t* keys, int32_t count, uint32_t key);

// A type word of either form as images store it.
kelp_type_word kelp_stored_word(kelp_type_word word);
