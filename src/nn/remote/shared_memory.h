// Buffers that a DSP or VPU reaches without a copy. The phone's driver is chosen once,
// while this library loads. Any thread may call; addresses are passed as numbers, and
// 0 says that something failed or isn't known.
#pragma once

#include <cstdint>

// What a buffer was allocated with.
enum dsp_mem_kinds : uint32_t { dsp_kind_malloc = 0, dsp_kind_alloc = 1 };

uint64_t dsp_malloc(uint32_t size);
uint64_t dsp_alloc(uint32_t size);
// Ignores what isn't the start of a buffer.
void dsp_free(uint64_t address);

// About the buffer that starts there: the size asked for, and the descriptor that
// shares it with the co-processor.
uint32_t dsp_mem_size(uint64_t address);
uint32_t dsp_mem_fd(uint64_t address);
uint32_t dsp_mem_is_registered(uint64_t address);

// About the buffer around a pointer. The co-processor's name for a place in an ION
// buffer is the descriptor plus the offset; other buffers have one address for both.
uint32_t dsp_mem_kind(uint64_t pointer);
uint64_t dsp_mem_to_device(uint64_t pointer);
uint64_t dsp_mem_from_device(uint64_t value);

// Before a device reads a buffer, and after it wrote one. They know a buffer by its
// start and take all of it, whatever the size passed.
void dsp_cache_flush(uint64_t address, uint32_t size);
void dsp_cache_invalidate(uint64_t address, uint32_t size);

// Returns once no allocation, release or cache operation is running.
void dsp_mem_wait_idle();

// Prints a line; null does nothing. Returns 0.
int dsp_log(const char* text);
