// Memory inside a network: the arena hands out blocks of the buffer itself,
// pools hand out offsets in areas beside it, arrays and lists hold references.
// Nothing here uses the process heap. Sizes given back must be those asked for.
#pragma once

#include "nn/core/net.h"

// Makes an empty arena of a raw buffer aligned to 8 bytes; null below 17 bytes.
kelp_net* kelp_arena_init(void* buffer, uint32_t size);
// Makes everything from `start` on one free block, whatever the free list was.
void kelp_arena_free_from(kelp_net* net, kelp_ref start);

// The lowest block that fits, 0 when none does. Its contents are undefined.
kelp_ref kelp_arena_alloc(kelp_net* net, uint32_t bytes);
void kelp_arena_free(kelp_net* net, kelp_ref block, uint32_t bytes);

// A pool record lies in the network at `pool`. An offset of 0 means that nothing
// fits; no pool hands out offset 0, as areas start at 8.
void kelp_pool_init(kelp_net* net, kelp_ref pool, uint32_t offset, uint32_t size);
uint32_t kelp_pool_alloc(kelp_net* net, kelp_ref pool, uint32_t bytes);
void kelp_pool_free(kelp_net* net, kelp_ref pool, uint32_t offset, uint32_t bytes);
void kelp_pool_release(kelp_net* net, kelp_ref pool);

void kelp_u32_array_init(kelp_net* net, kelp_u32_array* array, uint32_t capacity);
void kelp_u32_array_release(kelp_net* net, kelp_u32_array* array);
// Does nothing when the arena is full. The value 0 only makes room for one more.
void kelp_u32_array_insert(kelp_net* net, kelp_u32_array* array, uint32_t position, uint32_t value);
void kelp_u32_array_remove(kelp_net* net, kelp_u32_array* array, uint32_t position);
void kelp_u32_array_shrink(kelp_net* net, kelp_u32_array* array);
bool kelp_u32_array_contains(const kelp_net* net, const kelp_u32_array& array, uint32_t value);

// A list of `count` zero references; empty when the arena is full.
void kelp_ref_list_init(kelp_net* net, kelp_ref_list* list, uint32_t count);
void kelp_ref_list_release(kelp_net* net, kelp_ref_list* list);
// Changes one entry.
void kelp_ref_list_set(kelp_net* net, kelp_ref_list* list, uint32_t i, kelp_ref value);
