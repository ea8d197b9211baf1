#include "nn/core/arena.h"

#include <cstring>

namespace {

uint64_t round_up(uint64_t bytes, uint64_t unit) { return (bytes + unit - 1) / unit * unit; }

// The arena's free blocks lie at the end of the buffer and grow downward, the
// lowest block first. The last one touches the list, which grows and shrinks
// into it.
class free_list {
 public:
  explicit free_list(kelp_net* net)
      : net_(net), end_(object_at<kelp_free_block>(net, net->arena_size)) {}

  uint32_t count() const { return net_->free_count; }
  kelp_free_block& operator[](uint32_t i) const { return end_[-1 - static_cast<int64_t>(i)]; }

  void remove(uint32_t i) {
    for (; i + 1 < count(); ++i) (*this)[i] = (*this)[i + 1];
    --net_->free_count;
    (*this)[count() - 1].size += sizeof(kelp_free_block);
  }

  // Forgets the block when the list can't grow.
  void insert(uint32_t i, kelp_free_block block) {
    if (count() == 0 || (*this)[count() - 1].size <= sizeof(kelp_free_block)) return;
    (*this)[count() - 1].size -= sizeof(kelp_free_block);
    for (uint32_t k = count(); k > i; --k) (*this)[k] = (*this)[k - 1];
    (*this)[i] = block;
    ++net_->free_count;
  }

 private:
  kelp_net* net_;
  kelp_free_block* end_;
};

kelp_free_block* pool_entries(kelp_net* net, const kelp_pool& pool) {
  return object_at<kelp_free_block>(net, pool.entries);
}

uint32_t grown(uint32_t capacity) { return capacity + capacity / 2 + 1; }

// Moves an array's elements to storage for `capacity` of them.
bool resize(kelp_net* net, kelp_u32_array* array, uint32_t capacity) {
  kelp_ref items = 0;
  if (capacity > 0) {
    items = kelp_arena_alloc(net, capacity * sizeof(uint32_t));
    if (!items) return false;
    std::memcpy(object_at<uint32_t>(net, items), object_at<uint32_t>(net, array->items),
                array->count * sizeof(uint32_t));
  }
  kelp_arena_free(net, array->items, array->capacity * sizeof(uint32_t));
  array->capacity = capacity;
  array->items = items;
  return true;
}

}  // namespace

kelp_net* kelp_arena_init(void* buffer, uint32_t size) {
  if (!buffer || size < 17) return nullptr;
  auto* net = static_cast<kelp_net*>(buffer);
  net->arena_size = size & ~7u;
  kelp_arena_free_from(net, 8);
  return net;
}

void kelp_arena_free_from(kelp_net* net, kelp_ref start) {
  net->free_count = 1;
  const free_list blocks(net);
  blocks[0] = {start, net->arena_size - start - 8};
}

kelp_ref kelp_arena_alloc(kelp_net* net, uint32_t bytes) {
  const uint64_t need = round_up(bytes, 8);
  if (need == 0) return 0;
  free_list blocks(net);
  for (uint32_t i = 0; i < blocks.count(); ++i) {
    kelp_free_block& block = blocks[i];
    if (block.size < need) continue;
    const kelp_ref found = block.offset;
    if (block.size > need) {
      block.offset += static_cast<uint32_t>(need);
      block.size -= static_cast<uint32_t>(need);
      return found;
    }
    if (i + 1 == blocks.count()) return 0;  // the list always keeps its neighbour
    blocks.remove(i);
    return found;
  }
  return 0;
}

void kelp_arena_free(kelp_net* net, kelp_ref ref, uint32_t bytes) {
  const auto size = static_cast<uint32_t>(round_up(bytes, 8));
  if (ref == 0 || size == 0) return;
  free_list blocks(net);
  uint32_t i = 0;
  for (; i < blocks.count() && blocks[i].offset < ref; ++i) {
    kelp_free_block& block = blocks[i];
    if (block.offset + block.size != ref) continue;
    block.size += size;
    if (i + 1 < blocks.count() && blocks[i + 1].offset == ref + size) {
      block.size += blocks[i + 1].size;
      blocks.remove(i + 1);
    }
    return;
  }
  if (i < blocks.count() && ref + size == blocks[i].offset) {
    blocks[i].offset = ref;
    blocks[i].size += size;
  } else {
    blocks.insert(i, {ref, size});
  }
}

void kelp_pool_init(kelp_net* net, kelp_ref ref, uint32_t offset, uint32_t size) {
  const kelp_ref entries = kelp_arena_alloc(net, 2 * sizeof(kelp_free_block));
  auto* pool = object_at<kelp_pool>(net, ref);
  *pool = {};
  if (!entries) return;
  *pool = {2, 1, entries};
  *pool_entries(net, *pool) = {offset, size};
}

uint32_t kelp_pool_alloc(kelp_net* net, kelp_ref ref, uint32_t bytes) {
  auto* pool = object_at<kelp_pool>(net, ref);
  kelp_free_block* entries = pool_entries(net, *pool);
  const uint64_t need = round_up(bytes, 4);
  if (need == 0) return 0;
  for (uint32_t i = 0; i < pool->count; ++i) {
    if (entries[i].size < need) continue;
    const uint32_t found = entries[i].offset;
    entries[i].offset += static_cast<uint32_t>(need);
    entries[i].size -= static_cast<uint32_t>(need);
    if (entries[i].size == 0) {
      --pool->count;
      std::memmove(entries + i, entries + i + 1, (pool->count - i) * sizeof *entries);
    }
    return found;
  }
  return 0;
}

void kelp_pool_free(kelp_net* net, kelp_ref ref, uint32_t offset, uint32_t bytes) {
  auto* pool = object_at<kelp_pool>(net, ref);
  kelp_free_block* entries = pool_entries(net, *pool);
  const auto size = static_cast<uint32_t>(round_up(bytes, 4));
  uint32_t i = 0;
  for (; i < pool->count && entries[i].offset < offset; ++i) {
    if (entries[i].offset + entries[i].size != offset) continue;
    entries[i].size += size;
    if (i + 1 < pool->count && entries[i + 1].offset == offset + size) {
      entries[i].size += entries[i + 1].size;
      --pool->count;
      std::memmove(entries + i + 1, entries + i + 2, (pool->count - i - 1) * sizeof *entries);
    }
    return;
  }
  if (i < pool->count && offset + size == entries[i].offset) {
    entries[i].offset = offset;
    entries[i].size += size;
    return;
  }
  if (pool->count == pool->capacity) {
    const uint32_t capacity = grown(pool->capacity);
    const kelp_ref storage = kelp_arena_alloc(net, capacity * sizeof *entries);
    if (!storage) return;
    auto* larger = object_at<kelp_free_block>(net, storage);
    std::memcpy(larger, entries, pool->count * sizeof *entries);
    kelp_arena_free(net, pool->entries, pool->capacity * sizeof *entries);
    pool->capacity = capacity;
    pool->entries = storage;
    entries = larger;
  }
  std::memmove(entries + i + 1, entries + i, (pool->count - i) * sizeof *entries);
  entries[i] = {offset, size};
  ++pool->count;
}

void kelp_pool_release(kelp_net* net, kelp_ref ref) {
  if (!ref) return;
  auto* pool = object_at<kelp_pool>(net, ref);
  kelp_arena_free(net, pool->entries, pool->capacity * sizeof(kelp_free_block));
  pool->entries = 0;
}

void kelp_u32_array_init(kelp_net* net, kelp_u32_array* array, uint32_t capacity) {
  *array = {};
  if (capacity == 0) return;
  array->items = kelp_arena_alloc(net, capacity * sizeof(uint32_t));
  if (array->items) array->capacity = capacity;
}

void kelp_u32_array_release(kelp_net* net, kelp_u32_array* array) {
  kelp_arena_free(net, array->items, array->capacity * sizeof(uint32_t));
  *array = {};
}

void kelp_u32_array_insert(kelp_net* net, kelp_u32_array* array, uint32_t position,
                           uint32_t value) {
  if (position > array->count) return;
  if (array->count == array->capacity &&
      (array->capacity > UINT32_MAX / 8 || !resize(net, array, grown(array->capacity)))) {
    return;
  }
  if (value == 0) return;
  auto* items = object_at<uint32_t>(net, array->items);
  std::memmove(items + position + 1, items + position, (array->count - position) * sizeof *items);
  items[position] = value;
  ++array->count;
}

void kelp_u32_array_remove(kelp_net* net, kelp_u32_array* array, uint32_t position) {
  if (position >= array->count) return;
  auto* items = object_at<uint32_t>(net, array->items);
  --array->count;
  std::memmove(items + position, items + position + 1, (array->count - position) * sizeof *items);
}

void kelp_u32_array_shrink(kelp_net* net, kelp_u32_array* array) {
  // Without room for the smaller storage the array keeps the larger one.
  if (array->count < array->capacity) static_cast<void>(resize(net, array, array->count));
}

bool kelp_u32_array_contains(const kelp_net* net, const kelp_u32_array& array, uint32_t value) {
  for (uint32_t i = 0; i < array.count; ++i) {
    if (element(net, array, i) == value) return true;
  }
  return false;
}

void kelp_ref_list_init(kelp_net* net, kelp_ref_list* list, uint32_t count) {
  *list = {0, count};
  if (count < 2) return;
  list->first = kelp_arena_alloc(net, count * sizeof(uint32_t));
  if (list->first) {
    std::memset(object_at<uint32_t>(net, list->first), 0, count * sizeof(uint32_t));
  } else {
    list->count = 0;
  }
}

void kelp_ref_list_release(kelp_net* net, kelp_ref_list* list) {
  if (list->count < 2) return;
  kelp_arena_free(net, list->first, list->count * sizeof(uint32_t));
  *list = {};
}

void kelp_ref_list_set(kelp_net* net, kelp_ref_list* list, uint32_t i, kelp_ref value) {
  if (list->count == 1) {
    list->first = value;
  } else if (i < list->count) {
    object_at<uint32_t>(net, list->first)[i] = value;
  }
}
