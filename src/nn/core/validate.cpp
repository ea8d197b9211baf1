#include "nn/core/validate.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <memory>

#include "nn/core/arena.h"
#include "nn/core/catalogue.h"
#include "nn/core/driver.h"
#include "nn/cpu/conv/layer.h"
#include "nn/cpu/environment.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/selector.h"

namespace {

enum class claim { fresh, repeated, refused };

constexpr uint32_t max_alignment = 64;  // in elements

bool are_alignments(const uint32_t align[4], uint32_t pack) {
  const auto valid = [](uint32_t a) { return std::has_single_bit(a) && a <= max_alignment; };
  return std::all_of(align, align + 4, valid) && valid(pack);
}

class validator {
 public:
  explicit validator(kelp_net* net)
      : net_(net),
        owners_(static_cast<kelp_ref*>(std::calloc(net->stored_size / 8 + 1, sizeof(kelp_ref)))),
        made_(static_cast<bool*>(std::calloc(net->stored_size / 8 + 1, sizeof(bool)))) {}

  uint32_t run() {
    if (!owners_ || !made_) return kelp_no_memory;
    const uint32_t header = net_->partial_level ? kelp_partial_header_bytes : sizeof(kelp_net);
    if (take(0, header) != claim::fresh) return kelp_bad_argument;
    return env() && pools() && tensors() && shared() && layers() && producers() && params()
               ? kelp_ok
               : kelp_bad_argument;
  }

 private:
  struct free_memory {
    void operator()(void* block) const { std::free(block); }
  };

  // Gives a span to the object at ref. A span that the same object holds already
  // is `repeated`.
  claim take(kelp_ref ref, uint64_t bytes) {
    if (ref % 8 != 0 || bytes == 0 || ref + bytes > net_->stored_size) return claim::refused;
    const uint64_t first = ref / 8, last = (ref + bytes - 1) / 8;
    const kelp_ref owner = ref + 1;  // 0 is free
    if (owners_[first] == owner) {
      return owners_[last] == owner && owners_[last + 1] != owner ? claim::repeated
                                                                  : claim::refused;
    }
    for (uint64_t i = first; i <= last; ++i) {
      if (owners_[i] != 0) return claim::refused;
    }
    for (uint64_t i = first; i <= last; ++i) owners_[i] = owner;
    return claim::fresh;
  }

  bool is_new(kelp_ref ref, uint64_t bytes) { return ref && take(ref, bytes) == claim::fresh; }

  bool array(const kelp_u32_array& array) {
    if (array.count > array.capacity) return false;
    return array.capacity == 0 || is_new(array.items, uint64_t{array.capacity} * 4);
  }
  bool list(const kelp_ref_list& list) {
    return list.count < 2 || is_new(list.first, uint64_t{list.count} * 4);
  }

  bool pool(const kelp_pool& pool) {
    if (pool.count > pool.capacity) return false;
    return pool.capacity == 0 || is_new(pool.entries, uint64_t{pool.capacity} * 8);
  }
  bool pools() { return pool(net_->const_pool) && pool(net_->work_pool); }

  template <typename Type>
  const Type* object(kelp_ref ref, kelp_family family) {
    if (!ref || ref % 8 != 0 || uint64_t{ref} + 4 > net_->stored_size) return nullptr;
    const kelp_type_word word = *object_at<kelp_type_word>(net_, ref);
    if (kelp_family_of(word) != family || !is_new(ref, kelp_object_size(word))) return nullptr;
    return type_of<Type>(net_, ref);
  }

  bool env() {
    if (!net_->env) return true;
    const auto* type = object<kelp_env_type>(net_->env, kelp_family::env);
    if (!type) return false;
    if (net_->device_key != kelp_device_cpu) return true;
    const auto* env = object_at<kelp_cpu_env>(net_, net_->env);
    return type == &kelp_cpu_env_type && !env->plan_pool && !env->plan_list &&
           list(env->tensor_offsets);
  }

  bool tensors() {
    if (!array(net_->tensors)) return false;
    for (uint32_t i = 0; i < net_->tensors.count; ++i) {
      const kelp_ref ref = element(net_, net_->tensors, i);
      if (!is_new(ref, sizeof(kelp_tensor))) return false;
      const auto* tensor = object_at<kelp_tensor>(net_, ref);
      if (tensor->ptr) return false;  // set only while a network is loaded
      if (net_->device_key != kelp_device_cpu) continue;
      if (!are_alignments(tensor->align, tensor->pack)) return false;
      if (tensor->data && net_->env && !kelp_cpu_plan_holds(net_, tensor->data, 1)) return false;
    }
    return true;
  }

  bool shared() {
    const kelp_ref scratch = net_->device_key == kelp_device_cpu ? net_->scratch_tensor : 0;
    return !scratch || take(scratch, sizeof(kelp_tensor)) == claim::repeated;
  }

  // Activations are records that the tensor list named before. Each has one layer that
  // makes it, and those that read it follow.
  bool activations(const kelp_ref_list& refs, bool makes) {
    if (!list(refs)) return false;
    for (uint32_t i = 0; i < refs.count; ++i) {
      const kelp_ref ref = element(net_, refs, i);
      if (!ref || take(ref, sizeof(kelp_tensor)) != claim::repeated) return false;
      if (made_[ref / 8] == makes) return false;
      made_[ref / 8] = true;
    }
    return true;
  }

  bool constants(const kelp_ref_list& refs) {
    if (!list(refs)) return false;
    for (uint32_t i = 0; i < refs.count; ++i) {
      const kelp_ref ref = element(net_, refs, i);
      if (!is_new(ref, sizeof(kelp_tensor))) return false;
      const auto* tensor = object_at<kelp_tensor>(net_, ref);
      if (tensor->data && (tensor->data < 8 || tensor->data - 8 >= net_->const_size)) return false;
      if (const uint32_t bytes = element_bytes(tensor->dtype); bytes && tensor->data % bytes != 0) {
        return false;
      }
    }
    return true;
  }

  // Tensors and scratch memory that only a convolution operator names.
  bool convolution(kelp_ref op) {
    const auto* self = object_at<convolution_op>(net_, op);
    if (self->scratch_offset &&
        !kelp_cpu_span_fits(net_, self->scratch_offset, self->scratch_bytes)) {
      return false;
    }
    for (const kelp_ref ref : {self->multiplier_tensor, self->shift_tensor}) {
      if (ref && take(ref, sizeof(kelp_tensor)) == claim::refused) return false;
    }
    return true;
  }

  bool layers() {
    for (const kelp_u32_array* array_of : layer_lists(net_)) {
      if (!array(*array_of)) return false;
      for (uint32_t i = 0; i < array_of->count; ++i) {
        const kelp_ref ref = element(net_, *array_of, i);
        const auto* type = object<kelp_layer_type>(ref, kelp_family::layer);
        if (!type) return false;
        const bool is_io = array_of != &net_->layers;
        const auto* io = &kelp_layer_types[array_of == &net_->inputs ? kind_input : kind_output];
        if (is_io ? type != io : type->kind <= kind_input) return false;
        const auto* layer = object_at<kelp_layer>(net_, ref);
        if (!activations(layer->inputs, false) || !activations(layer->outputs, true) ||
            !constants(layer->consts)) {
          return false;
        }
        if (is_io && layer->inputs.count + layer->outputs.count != 1) return false;
        if (is_io) {
          const kelp_binding& user = object_at<kelp_output_layer>(net_, ref)->user;
          if (!are_alignments(user.align, user.pack)) return false;
        }
        if (!net_->env) continue;  // without environment no operator is ever touched
        const auto* op = object<kelp_op_type>(layer->op, kelp_family::op);
        if (!op || is_io != (op->reset != nullptr)) return false;
        // Operators read their layer's words: those must be of the right kind.
        const kelp_type_word word = kelp_stored_word(*object_at<kelp_type_word>(net_, layer->op));
        if (net_->device_key == kelp_device_cpu &&
            !kelp_cpu_op_serves(word & ~kelp_stored_type, type->kind)) {
          return false;
        }
        if (op == &cpu_convolution && !convolution(layer->op)) return false;
      }
    }
    return true;
  }

  bool producers() {
    for (uint32_t i = 0; i < net_->tensors.count; ++i) {
      const kelp_ref ref = object_at<kelp_tensor>(net_, element(net_, net_->tensors, i))->producer;
      const kelp_layer_lists lists = layer_lists(net_);
      if (ref && std::none_of(lists.begin(), lists.end(), [&](const kelp_u32_array* list) {
            return kelp_u32_array_contains(net_, *list, ref);
          })) {
        return false;
      }
    }
    return true;
  }

  bool params() {
    if (!array(net_->param_keys) || !array(net_->param_values)) return false;
    for (uint32_t i = 0; i < net_->param_values.count; ++i) {
      const uint64_t ref = element(net_, net_->param_values, i);
      if (ref && (ref < sizeof(kelp_net) || ref + 4 > net_->stored_size)) return false;
    }
    if (!net_->partial_level) return true;
    auto* partial = reinterpret_cast<kelp_partial_net*>(net_);
    return array(partial->inputs) && array(partial->layers) && array(partial->outputs);
  }

  kelp_net* net_;
  // For every 8 bytes of the network:
  std::unique_ptr<kelp_ref[], free_memory> owners_;
  std::unique_ptr<bool[], free_memory> made_;  // first bytes of tensors that have a maker
};

}  // namespace

uint32_t kelp_validate(kelp_net* net) { return validator(net).run(); }
