#include "nn/vulkan/image_pool.h"

#include <algorithm>
#include <vector>

#include "nn/core/arena.h"
#include "nn/vulkan/back_end.h"
#include "nn/vulkan/recording.h"

namespace {

constexpr kelp_type_word type_word = kelp_stored_type | 0x255;

kelp_vk_pool* pool_at(kelp_net* net, kelp_ref env) { return object_at<kelp_vk_pool>(net, env); }

kelp_vk_pool_image* image_at(kelp_net* net, const kelp_vk_pool* pool, uint32_t i) {
  return object_at<kelp_vk_pool_image>(net, element(net, pool->images, i));
}

template <typename Function>
void for_each_image(kelp_net* net, kelp_vk_pool* pool, Function&& visit) {
  for (uint32_t i = 0; i < pool->images.count; ++i) visit(image_at(net, pool, i));
}

void construct(kelp_net* net, void* object) {
  auto* pool = static_cast<kelp_vk_pool*>(object);
  pool->type = type_word;
  kelp_u32_array_init(net, &pool->images, 2);
}

void destroy(kelp_net* net, void* object) {
  auto* pool = static_cast<kelp_vk_pool*>(object);
  for (uint32_t i = 0; i < pool->images.count; ++i) {
    kelp_vk_pool_image* image = image_at(net, pool, i);
    if (image->tensor) kelp_vk_tensor_free(image->tensor);
    *image = {};
    kelp_arena_free(net, element(net, pool->images, i), sizeof(kelp_vk_pool_image));
  }
  kelp_u32_array_release(net, &pool->images);
}

void finalize(kelp_net* net, kelp_ref env) {
  kelp_u32_array_shrink(net, &pool_at(net, env)->images);
}

void release(kelp_net* net, kelp_ref env) {
  const uint32_t slot = kelp_vk_model_slot(net);
  if (slot == UINT32_MAX) return;
  kelp_vk_slot_at(slot).touched.clear();
  for_each_image(net, pool_at(net, env), [](kelp_vk_pool_image* image) {
    kelp_vk_tensor_free(image->tensor);
    image->tensor = nullptr;
  });
  kelp_vk_leave_slot(net);
}

// Records of flat tensors may have none.
int32_t depth_of(const kelp_vk_pool_image& image) { return std::max(image.d, 1); }

bool make_images(kelp_net* net, kelp_vk_pool* pool) {
  bool complete = true;
  std::vector<kelp_vk_tensor*> images;
  for_each_image(net, pool, [&](kelp_vk_pool_image* image) {
    const int64_t planes = int64_t{image->n} * depth_of(*image) * ((image->c + 3) / 4);
    if (!complete || planes > INT32_MAX / 4) {
      complete = false;
      return;
    }
    image->tensor =
        kelp_vk_tensor_new(3, image->w, image->h, static_cast<uint32_t>(4 * planes), image->dtype);
    complete = image->tensor != nullptr;
    if (complete && image->tensor->image) images.push_back(image->tensor);
  });
  if (!complete || images.empty()) return complete;
  return !kelp_vk_make_general(kelp_vk_model_slot(net), images.data(),
                               static_cast<uint32_t>(images.size()));
}

// What the operators are created for.
void note_extents(kelp_net* net) {
  std::vector<kelp_dims>& extents = kelp_vk_slot_at(kelp_vk_model_slot(net)).extents;
  extents.clear();
  for (uint32_t i = 0; i < net->tensors.count; ++i) {
    extents.push_back(object_at<kelp_tensor>(net, element(net, net->tensors, i))->dims);
  }
}

uint32_t init(kelp_net* net, kelp_ref env) {
  kelp_vk_pool* pool = pool_at(net, env);
  for_each_image(net, pool, [](kelp_vk_pool_image* image) { image->tensor = nullptr; });
  if (kelp_vk_acquire(net)) return kelp_unsupported;
  if (make_images(net, pool)) {
    note_extents(net);
    return kelp_ok;
  }
  release(net, env);
  return kelp_unsupported;
}

uint32_t bind(kelp_net* net, kelp_ref, kelp_ref ref) {
  auto* tensor = object_at<kelp_tensor>(net, ref);
  if (tensor->data == 0) return kelp_ok;
  tensor->ptr = reinterpret_cast<uint64_t>(kelp_vk_pool_tensor(net, tensor->data - 1));
  return tensor->ptr ? kelp_ok : kelp_bad_argument;
}

void unbind(kelp_net* net, kelp_ref, kelp_ref tensor) {
  object_at<kelp_tensor>(net, tensor)->ptr = 0;
}

uint32_t volume(int32_t w, int32_t h, int32_t c, int32_t d) {
  return static_cast<uint32_t>(w) * static_cast<uint32_t>(h) * static_cast<uint32_t>(c) *
         static_cast<uint32_t>(d);
}

// Takes the record over, which grows to the extents of both.
void share(kelp_vk_pool_image* image, const kelp_dims& d) {
  image->w = std::max(image->w, d.w);
  image->h = std::max(image->h, d.h);
  image->c = std::max(image->c, d.c);
  image->d = std::max(image->d, d.d);
  image->n = std::max(image->n, d.n);
  image->in_use = 1;
}

}  // namespace

const kelp_env_type kelp_vk_env_type = {
    .object_size = sizeof(kelp_vk_pool),
    .ctor = construct,
    .dtor = destroy,
    .finalize = finalize,
    .init = init,
    .bind = bind,
    .unbind = unbind,
    .release = release,
};

kelp_vk_tensor* kelp_vk_pool_tensor(kelp_net* net, uint32_t index) {
  const kelp_vk_pool* pool = pool_at(net, net->env);
  return index < pool->images.count ? image_at(net, pool, index)->tensor : nullptr;
}

void kelp_vk_pool_take(kelp_net* net, kelp_ref env, kelp_tensor* tensor) {
  kelp_vk_pool* pool = pool_at(net, env);
  const kelp_dims& d = tensor->dims;
  const uint32_t threshold = volume(d.w, d.h, d.c, d.d);
  uint32_t chosen = UINT32_MAX;
  for (uint32_t i = 0; i < pool->images.count; ++i) {
    const kelp_vk_pool_image* image = image_at(net, pool, i);
    if (image->in_use || image->dtype != tensor->dtype) continue;
    const uint32_t growth = volume(std::max(image->w, d.w), std::max(image->h, d.h),
                                   std::max(image->c, d.c), std::max(image->d, d.d)) -
                            volume(image->w, image->h, image->c, image->d);
    if (growth < threshold) chosen = i;
  }
  if (chosen == UINT32_MAX) {
    tensor->data = 0;
    const kelp_ref record = kelp_arena_alloc(net, sizeof(kelp_vk_pool_image));
    if (!record) return;
    *object_at<kelp_vk_pool_image>(net, record) = {nullptr, 0, 0, 0, 0, 0, 0, tensor->dtype};
    chosen = pool->images.count;
    kelp_u32_array_insert(net, &pool->images, chosen, record);
    if (pool->images.count == chosen) {
      kelp_arena_free(net, record, sizeof(kelp_vk_pool_image));
      return;
    }
  }
  share(image_at(net, pool, chosen), d);
  tensor->data = chosen + 1;
}

void kelp_vk_pool_give(kelp_net* net, kelp_ref env, uint32_t index) {
  const kelp_vk_pool* pool = pool_at(net, env);
  if (index < pool->images.count) image_at(net, pool, index)->in_use = 0;
}

namespace {

constexpr int32_t most_elements = 1 << 28;  // in one tensor

bool is_extent(int32_t value) { return value >= 1 && value <= 1 << 20; }

bool is_sound(const kelp_vk_pool_image& image) {
  if (!is_extent(image.w) || !is_extent(image.h) || !is_extent(image.c) || !is_extent(image.n) ||
      !is_extent(depth_of(image)) || kelp_vk_format(image.dtype) == VK_FORMAT_UNDEFINED) {
    return false;
  }
  double elements = 1;
  for (const int32_t extent : {image.w, image.h, image.c + 3, image.n, depth_of(image)}) {
    elements *= extent;
  }
  return elements <= most_elements;
}

bool holds(const kelp_vk_pool_image& image, const kelp_tensor& t) {
  const kelp_dims& d = t.dims;
  return is_extent(d.w) && is_extent(d.h) && is_extent(d.c) && is_extent(d.n) && is_extent(d.d) &&
         t.dtype == image.dtype && d.w <= image.w && d.h <= image.h &&
         int64_t{d.n} * d.d * ((d.c + 3) / 4) <=
             int64_t{image.n} * depth_of(image) * ((image.c + 3) / 4);
}

}  // namespace

bool kelp_vk_check_pool(kelp_net* net, kelp_object_map& objects) {
  const kelp_vk_pool* pool = pool_at(net, net->env);
  if (!objects.add_array(pool->images)) return false;
  for (uint32_t i = 0; i < pool->images.count; ++i) {
    const kelp_ref ref = element(net, pool->images, i);
    if (!objects.add(ref, sizeof(kelp_vk_pool_image)) || !is_sound(*image_at(net, pool, i))) {
      return false;
    }
  }
  for (uint32_t i = 0; i < net->tensors.count; ++i) {
    const auto* t = object_at<kelp_tensor>(net, element(net, net->tensors, i));
    if (t->data == 0) continue;
    if (t->data > pool->images.count || !holds(*image_at(net, pool, t->data - 1), *t)) return false;
  }
  return true;
}

uint32_t kelp_vk_check_shapes(kelp_net* net) {
  const uint32_t slot = kelp_vk_model_slot(net);
  if (slot == UINT32_MAX) return kelp_ok;  // not yet created
  const std::vector<kelp_dims>& extents = kelp_vk_slot_at(slot).extents;
  for (uint32_t i = 0; i < extents.size(); ++i) {
    const kelp_dims& now = object_at<kelp_tensor>(net, element(net, net->tensors, i))->dims;
    const kelp_dims& most = extents[i];
    if (std::min({now.n, now.h, now.w, now.d}) < 1 || now.c != most.c || now.n > most.n ||
        now.h > most.h || now.w > most.w || now.d > most.d) {
      return kelp_bad_argument;
    }
  }
  return kelp_ok;
}
