// The library's own memory operations.
#include "platform/memory.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>

#include "platform/memory_testing.h"
#include "platform/system.h"

namespace {

constexpr int64_t kAlignment = 64;
constexpr int64_t kHugePage = int64_t{2} << 20;

std::atomic<int64_t> liveBlocks{0};
std::atomic<int64_t> allocationsToFailure{0};

// Counts down to the failure: after a request for 3, successive calls see 3, 2 and 1, and the one
// that sees 1 fails. The atomic fetch_sub lets a single thread see it.
bool MustFail() {
  if (allocationsToFailure.load(std::memory_order_relaxed) <= 0) return false;
  return allocationsToFailure.fetch_sub(1) == 1;
}

int64_t RoundUp(int64_t value, int64_t unit) { return (value + unit - 1) / unit * unit; }

void* HeapAlloc(int64_t size) {
  const bool large = size >= 2 * kHugePage;
  const int64_t alignment = large ? kHugePage : kAlignment;
  void* block = nullptr;  // std::aligned_alloc is missing on older phones
  // 5 MiB are aligned to 2 MiB and rounded up to 6 MiB; 100 bytes are aligned to 64 and take 128.
  if (posix_memalign(&block, alignment, RoundUp(size, alignment)) != 0) return nullptr;
  PreferLargePages(block, RoundUp(size, alignment));
  return block;
}

// A context over a caller's buffer: blocks are taken one behind the other, and
// the buffer starts over once all of them are back.
struct BufferContext {
  std::mutex lock;
  char* begin;
  char* end;
  char* next;
  int64_t blocks = 0;

  bool Owns(const void* block) const { return block >= begin && block < end; }

  void* Allocate(int64_t size) {
    std::lock_guard guard(lock);
    if (end - next < size) return nullptr;
    void* block = next;
    // The step ends at the buffer's end: 100 bytes taken from the last 110 move next by 110, not
    // by 128.
    next += RoundUp(size, kAlignment) < end - next ? RoundUp(size, kAlignment) : end - next;
    ++blocks;
    return block;
  }

  void Free() {
    std::lock_guard guard(lock);
    // Single blocks are not reused, so one that stays out keeps the space of the others taken.
    if (--blocks == 0) next = begin;
  }
};

}  // namespace

void* MMemAlloc(void* context, int64_t size) {
  // The upper limit leaves room for the rounding in HeapAlloc, which would overflow close to
  // INT64_MAX.
  if (size < 0 || size > INT64_MAX - 2 * kHugePage || MustFail()) return nullptr;
  // An empty block in a full buffer would start at its end, where Owns denies it and MMemFree
  // would pass it to std::free.
  if (size == 0) size = 1;
  void* block = context ? static_cast<BufferContext*>(context)->Allocate(size) : nullptr;
  if (!block) block = HeapAlloc(size);
  if (block) ++liveBlocks;
  return block;
}

void MMemFree(void* context, void* block) {
  if (!block) return;
  --liveBlocks;
  auto* buffer = static_cast<BufferContext*>(context);
  // Blocks of a full buffer came from the heap, and their address tells them apart. This needs the
  // context that they were allocated with.
  if (buffer && buffer->Owns(block)) {
    buffer->Free();
  } else {
    std::free(block);
  }
}

void MMemSet(void* block, int32_t value, int64_t size) {
  if (size > 0) std::memset(block, value, static_cast<size_t>(size));
}

void MMemCpy(void* to, const void* from, int64_t size) {
  if (size > 0) std::memcpy(to, from, static_cast<size_t>(size));
}

void* MMemMgrCreate(void* buffer, int64_t size) {
  if (!buffer) return nullptr;
  const auto start = reinterpret_cast<uintptr_t>(buffer);
  // For an address 16 past a multiple of 64 this is 64 - 16 = 48; for a multiple it is 0.
  const int64_t skipped = RoundUp(static_cast<int64_t>(start % kAlignment), kAlignment) -
                          static_cast<int64_t>(start % kAlignment);
  const int64_t head = skipped + RoundUp(sizeof(BufferContext), kAlignment);
  if (size < head) return nullptr;
  char* first = static_cast<char*>(buffer);
  auto* context = new (first + skipped) BufferContext;
  context->begin = context->next = first + head;
  context->end = first + size;
  return context;
}

void MMemMgrDestroy(void* context) {
  // The context lies inside the caller's buffer, so its destructor runs but no memory is freed.
  if (context) static_cast<BufferContext*>(context)->~BufferContext();
}

int64_t LiveBlockCount() { return liveBlocks; }

bool FailAllocation(int64_t n) { return allocationsToFailure.exchange(n) > 0; }
