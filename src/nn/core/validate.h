// One strict pass over a stored network, so that everything behind it can trust
// the references it follows.
#pragma once

#include <memory>

#include "nn/core/net.h"

// Which object holds each part of a stored network. Every part has one owner at most, and
// all owners lie inside the stored part, on 8-byte boundaries.
class kelp_object_map {
 public:
  explicit kelp_object_map(const kelp_net* net);
  bool has_memory() const { return owners_ && marks_; }

  // Each takes a part that nothing held before, and answers whether it could.
  bool add(kelp_ref ref, uint64_t bytes);
  bool add_array(const kelp_u32_array& array);  // an empty one needs no memory
  bool add_list(const kelp_ref_list& list);
  bool add_pool(const kelp_pool& pool);

  // What a reference of the network names.
  enum mark : uint8_t { activation = 1, constant = 2, made = 4, layer = 8 };
  void set_mark(kelp_ref ref, mark m) { marks_[ref / 8] |= m; }
  bool has_mark(kelp_ref ref, mark m) const {
    return ref % 8 == 0 && ref < size_ && (marks_[ref / 8] & m);
  }
  bool is_tensor(kelp_ref ref) const {
    return has_mark(ref, activation) || has_mark(ref, constant);
  }

  // The object that holds four bytes; 0 when they are free. UINT32_MAX when they lie in the
  // header, outside the network, or across two owners.
  kelp_ref holder(uint64_t place) const;

 private:
  struct free_memory {
    void operator()(void* block) const;
  };

  uint32_t size_;
  // For every 8 bytes of the network:
  std::unique_ptr<kelp_ref[], free_memory> owners_;  // reference + 1; 0 is free
  std::unique_ptr<uint8_t[], free_memory> marks_;
};

// Tests a copied image whose sizes were tested already: every object lies inside
// the stored part and overlaps no other, types are known and the device's own,
// constants lie inside the weights; then whatever the device checks. Returns 0,
// 1 (no memory for the check), 2, or the device's refusal.
[[nodiscard]] uint32_t kelp_validate(kelp_net* net);
