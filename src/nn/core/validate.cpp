#include "nn/core/validate.h"

#include <algorithm>
#include <cstdlib>

#include "nn/core/catalogue.h"
#include "nn/core/device.h"

void kelp_object_map::free_memory::operator()(void* block) const { std::free(block); }

kelp_object_map::kelp_object_map(const kelp_net* net)
    : size_(net->stored_size),
      owners_(static_cast<kelp_ref*>(std::calloc(size_ / 8 + 1, sizeof(kelp_ref)))),
      marks_(static_cast<uint8_t*>(std::calloc(size_ / 8 + 1, 1))) {}

bool kelp_object_map::add(kelp_ref ref, uint64_t bytes) {
  if (ref % 8 != 0 || bytes == 0 || ref + bytes > size_) return false;
  kelp_ref* first = owners_.get() + ref / 8;
  kelp_ref* end = owners_.get() + (ref + bytes + 7) / 8;
  if (std::any_of(first, end, [](kelp_ref owner) { return owner != 0; })) return false;
  std::fill(first, end, ref + 1);
  return true;
}

bool kelp_object_map::add_array(const kelp_u32_array& array) {
  return array.count <= array.capacity &&
         (array.capacity == 0 || add(array.items, uint64_t{array.capacity} * 4));
}

bool kelp_object_map::add_list(const kelp_ref_list& list) {
  return list.count < 2 || add(list.first, uint64_t{list.count} * 4);
}

bool kelp_object_map::add_pool(const kelp_pool& pool) {
  return pool.count <= pool.capacity &&
         (pool.capacity == 0 || add(pool.entries, uint64_t{pool.capacity} * 8));
}

kelp_ref kelp_object_map::holder(uint64_t place) const {
  if (place + 4 > size_) return UINT32_MAX;
  const kelp_ref owner = owners_[place / 8];
  if (owners_[(place + 3) / 8] != owner) return UINT32_MAX;
  if (owner == 1) return UINT32_MAX;  // the header
  return owner ? owner - 1 : 0;
}

namespace {

class validator {
 public:
  explicit validator(kelp_net* net)
      : net_(net), back_end_(*kelp_find_back_end(net->device_key)), objects_(net) {}

  uint32_t run() {
    if (!objects_.has_memory()) return kelp_no_memory;
    const uint32_t header = net_->partial_level ? kelp_partial_header_bytes : sizeof(kelp_net);
    const bool sound = objects_.add(0, header) && env() && objects_.add_pool(net_->const_pool) &&
                       objects_.add_pool(net_->work_pool) && tensors() && layers() && producers() &&
                       params();
    if (!sound) return kelp_bad_argument;
    return back_end_.check ? back_end_.check(net_, objects_) : uint32_t{kelp_ok};
  }

 private:
  // The type of a new object, null when that can't be one of the family.
  template <typename Type>
  const Type* object(kelp_ref ref, kelp_family family) {
    if (!ref || ref % 8 != 0 || uint64_t{ref} + 4 > net_->stored_size) return nullptr;
    const kelp_type_word word = *object_at<kelp_type_word>(net_, ref);
    if (kelp_family_of(word) != family || !objects_.add(ref, kelp_object_size(word))) {
      return nullptr;
    }
    return type_of<Type>(net_, ref);
  }

  // Whether the device has a type, and uses it for layers of that kind.
  bool is_own(kelp_ref ref, kelp_family family, uint32_t kind = 0) const {
    const kelp_type_word word = kelp_stored_word(*object_at<kelp_type_word>(net_, ref));
    return std::any_of(
        back_end_.types.begin(), back_end_.types.end(), [&](const kelp_type_row& row) {
          return (kelp_stored_type | row.code) == word && row.family == family && row.kind == kind;
        });
  }

  bool env() {
    return !net_->env || (object<kelp_env_type>(net_->env, kelp_family::env) &&
                          is_own(net_->env, kelp_family::env));
  }

  // A new record without traces of an earlier run.
  bool tensor(kelp_ref ref, kelp_object_map::mark role) {
    if (!ref || !objects_.add(ref, sizeof(kelp_tensor))) return false;
    objects_.set_mark(ref, role);
    return object_at<kelp_tensor>(net_, ref)->ptr == 0;
  }

  bool tensors() {
    if (!objects_.add_array(net_->tensors)) return false;
    for (uint32_t i = 0; i < net_->tensors.count; ++i) {
      if (!tensor(element(net_, net_->tensors, i), kelp_object_map::activation)) return false;
    }
    return true;
  }

  // Activations are records that the tensor list named before. Each has one layer that
  // makes it, and those that read it follow.
  bool activations(const kelp_ref_list& refs, bool makes) {
    if (!objects_.add_list(refs)) return false;
    for (uint32_t i = 0; i < refs.count; ++i) {
      const kelp_ref ref = element(net_, refs, i);
      if (!objects_.has_mark(ref, kelp_object_map::activation)) return false;
      if (objects_.has_mark(ref, kelp_object_map::made) == makes) return false;
      objects_.set_mark(ref, kelp_object_map::made);
    }
    return true;
  }

  bool constants(const kelp_ref_list& refs) {
    if (!objects_.add_list(refs)) return false;
    for (uint32_t i = 0; i < refs.count; ++i) {
      const kelp_ref ref = element(net_, refs, i);
      if (!tensor(ref, kelp_object_map::constant)) return false;
      const auto* constant = object_at<kelp_tensor>(net_, ref);
      const uint32_t bytes = element_bytes(constant->dtype);
      if (constant->data && !kelp_constant_data(net_, *constant, 1)) return false;
      if (bytes && constant->data % bytes != 0) return false;
    }
    return true;
  }

  bool layers() {
    for (const kelp_u32_array* list : layer_lists(net_)) {
      if (!objects_.add_array(*list)) return false;
      for (uint32_t i = 0; i < list->count; ++i) {
        const kelp_ref ref = element(net_, *list, i);
        const auto* type = object<kelp_layer_type>(ref, kelp_family::layer);
        if (!type) return false;
        objects_.set_mark(ref, kelp_object_map::layer);
        const bool is_io = list != &net_->layers;
        const auto* io = &kelp_layer_types[list == &net_->inputs ? kind_input : kind_output];
        if (is_io ? type != io : type->kind <= kind_input) return false;
        const auto* layer = object_at<kelp_layer>(net_, ref);
        if (!activations(layer->inputs, false) || !activations(layer->outputs, true) ||
            !constants(layer->consts)) {
          return false;
        }
        if (is_io && layer->inputs.count + layer->outputs.count != 1) return false;
        if (!net_->env) continue;  // without environment no operator is ever touched
        if (!object<kelp_op_type>(layer->op, kelp_family::op) ||
            !is_own(layer->op, kelp_family::op, type->kind)) {
          return false;
        }
      }
    }
    return true;
  }

  bool producers() {
    for (uint32_t i = 0; i < net_->tensors.count; ++i) {
      const kelp_ref ref = object_at<kelp_tensor>(net_, element(net_, net_->tensors, i))->producer;
      if (ref && !objects_.has_mark(ref, kelp_object_map::layer)) return false;
    }
    return true;
  }

  // A parameter's value is one of an inner layer's words, or memory that no object holds.
  bool is_value(uint64_t ref) const {
    const kelp_ref holder = objects_.holder(ref);
    if (holder == 0) return true;
    return objects_.has_mark(holder, kelp_object_map::layer) &&
           type_of<kelp_layer_type>(net_, holder)->kind > kind_input &&
           ref - holder >= sizeof(kelp_layer);
  }

  bool params() {
    if (!objects_.add_array(net_->param_keys) || !objects_.add_array(net_->param_values)) {
      return false;
    }
    if (net_->partial_level) {
      const auto* partial = reinterpret_cast<const kelp_partial_net*>(net_);
      if (!objects_.add_array(partial->inputs) || !objects_.add_array(partial->layers) ||
          !objects_.add_array(partial->outputs)) {
        return false;
      }
    }
    for (uint32_t i = 0; i < net_->param_values.count; ++i) {
      const kelp_ref ref = element(net_, net_->param_values, i);
      if (ref && !is_value(ref)) return false;
    }
    return true;
  }

  kelp_net* net_;
  const kelp_back_end& back_end_;
  kelp_object_map objects_;
};

}  // namespace

uint32_t kelp_validate(kelp_net* net) { return validator(net).run(); }
