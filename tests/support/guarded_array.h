// Memory that ends at a page nobody may touch: reading or writing behind it faults.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <stdexcept>

// Maps whole pages plus one more without access rights, and places the elements so that the last
// one ends where that page begins; the mapping lives as long as the object.
template <typename T>
class GuardedArray {
 public:
  explicit GuardedArray(size_t count) : count_(count) {
    const size_t page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    // Rounded up to whole pages: with pages of 4096 bytes, 5000 bytes take 8192, and the elements
    // start at byte 3192.
    const size_t data = (count * sizeof(T) + page - 1) / page * page;
    bytes_ = data + page;
    void* block = mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (block == MAP_FAILED) throw std::runtime_error("no memory for a guarded array");
    block_ = static_cast<char*>(block);
    mprotect(block_ + data, page, PROT_NONE);
    data_ = reinterpret_cast<T*>(block_ + data - count * sizeof(T));
  }
  ~GuardedArray() { munmap(block_, bytes_); }
  GuardedArray(const GuardedArray&) = delete;
  GuardedArray& operator=(const GuardedArray&) = delete;

  T* data() const { return data_; }
  size_t size() const { return count_; }
  T& operator[](size_t i) const { return data_[i]; }

 private:
  size_t count_, bytes_;
  char* block_;
  T* data_;
};
