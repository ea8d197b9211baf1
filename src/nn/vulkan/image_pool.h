// A network's share of the Vulkan environment: the object that holds its activations in a
// pool of device tensors. Tensors whose lives don't overlap share one.
#pragma once

#include "nn/core/objects.h"
#include "nn/core/validate.h"
#include "nn/vulkan/tensors.h"

extern const kelp_env_type kelp_vk_env_type;

struct kelp_vk_pool {
  uint32_t type;
  kelp_u32_array images;  // references of the records below
};
static_assert(sizeof(kelp_vk_pool) == 16);

// Stored with 64-bit fields on 4-byte boundaries.
#pragma pack(push, 4)
struct kelp_vk_pool_image {
  kelp_vk_tensor* tensor;  // set while the network is loaded
  int32_t w, h, c, n;
  uint32_t in_use;  // planning only
  int32_t d;
  uint32_t dtype;
};
#pragma pack(pop)
static_assert(sizeof(kelp_vk_pool_image) == 36);

// The tensor of a record, by its 0-based number; null when there is none.
kelp_vk_tensor* kelp_vk_pool_tensor(kelp_net* net, uint32_t index);

// Planning. Finds or makes a record that the tensor can use, and writes its 1-based number
// into the tensor's data word; 0 when the arena is full. Giving a record back lets later
// tensors have it.
void kelp_vk_pool_take(kelp_net* net, kelp_ref env, kelp_tensor* tensor);
void kelp_vk_pool_give(kelp_net* net, kelp_ref env, uint32_t index);

// Whether a stored network's pool can be trusted: it holds every activation.
bool kelp_vk_check_pool(kelp_net* net, kelp_object_map& objects);
