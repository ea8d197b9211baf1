// Memory operations, and scratch buffers on top of them.
#pragma once

#include <cstddef>
#include <cstdint>

// These come from memory.cpp or, where the build asks for it, from the phone's base library.
#pragma GCC visibility push(default)
extern "C" {
// Returns a block aligned for any vector type, or null. A null context is the
// process heap; any other comes from MMemMgrCreate.
void* MMemAlloc(void* context, int64_t size);
// Frees a block of that context; null does nothing.
void MMemFree(void* context, void* block);
void MMemSet(void* block, int32_t value, int64_t size);
void MMemCpy(void* to, const void* from, int64_t size);
// Makes a context that allocates from the caller's buffer, and from the heap
// once that is full. Null when the buffer is too small to manage.
void* MMemMgrCreate(void* buffer, int64_t size);
void MMemMgrDestroy(void* context);
}
#pragma GCC visibility pop

// A scratch array freed at the end of its scope. Its contents start undefined.
// Allocation can fail: test it before use.
template <typename T>
class Scratch {
 public:
  Scratch() = default;
  explicit Scratch(size_t count) { static_cast<void>(Allocate(count)); }
  ~Scratch() { Release(); }
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;

  // Replaces the array; false when there is no memory.
  [[nodiscard]] bool Allocate(size_t count) {
    Release();
    if (count > SIZE_MAX / 2 / sizeof(T)) return false;
    data_ = static_cast<T*>(MMemAlloc(nullptr, static_cast<int64_t>(count * sizeof(T))));
    return data_ != nullptr;
  }
  void Release() {
    MMemFree(nullptr, data_);
    data_ = nullptr;
  }
  explicit operator bool() const { return data_ != nullptr; }
  T* get() const { return data_; }
  T& operator[](size_t i) const { return data_[i]; }

 private:
  T* data_ = nullptr;
};
