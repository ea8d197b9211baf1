#include "nn/cpu/environment.h"

#include <algorithm>

#include "nn/core/arena.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/selector.h"
#include "nn/cpu/support.h"

namespace {

constexpr uint32_t span_unit = 16;
constexpr uint32_t plan_bytes = 0xDFFFFFF8;

struct plan_record {
  uint32_t reserved0;
  uint32_t offset;
  uint32_t reserved1;
};

kelp_cpu_env* env_at(kelp_net* net, kelp_ref ref) { return object_at<kelp_cpu_env>(net, ref); }

constexpr kelp_ref work_pool = offsetof(kelp_net, work_pool);

// From this revision on, offset 8 of the plan is the workspace's first byte.
uint32_t offset_bias(const kelp_net* net) { return net->revision >= kelp_aligned_revision ? 8 : 0; }

kelp_device* instance() {
  static kelp_device device = {&kelp_cpu_device_ops, kelp_device_cpu};
  return &device;
}

uint32_t create_env(kelp_device*, kelp_net* net, kelp_ref* env) {
  *env = kelp_object_create(net, 0x6a);
  if (*env && env_at(net, *env)->plan_pool && env_at(net, *env)->plan_list) return kelp_ok;
  *env = 0;
  return kelp_no_memory;
}

void construct(kelp_net* net, void* object) {
  auto* env = static_cast<kelp_cpu_env*>(object);
  env->plan_pool = kelp_arena_alloc(net, sizeof(kelp_pool));
  env->plan_list = kelp_arena_alloc(net, sizeof(kelp_u32_array));
  if (env->plan_pool) kelp_pool_init(net, env->plan_pool, 8, plan_bytes);
  if (env->plan_list) {
    kelp_u32_array_init(net, object_at<kelp_u32_array>(net, env->plan_list), 4);
  }
}

void destroy(kelp_net* net, void* object) {
  kelp_ref_list_release(net, &static_cast<kelp_cpu_env*>(object)->tensor_offsets);
}

void finalize(kelp_net* net, kelp_ref ref) {
  kelp_cpu_env* env = env_at(net, ref);
  if (env->plan_pool) {
    kelp_pool_release(net, env->plan_pool);
    kelp_arena_free(net, env->plan_pool, sizeof(kelp_pool));
    env->plan_pool = 0;
  }
  auto* records = object_at<kelp_u32_array>(net, env->plan_list);
  kelp_ref_list_init(net, &env->tensor_offsets, records->count);
  for (uint32_t i = 0; i < records->count; ++i) {
    const kelp_ref record = element(net, *records, i);
    kelp_ref_list_set(net, &env->tensor_offsets, i, object_at<plan_record>(net, record)->offset);
    kelp_arena_free(net, record, sizeof(plan_record));
  }
  env->work_bytes -= 8;
  kelp_u32_array_release(net, records);
  kelp_arena_free(net, env->plan_list, sizeof(kelp_u32_array));
  env->plan_list = 0;
}

uint32_t init(kelp_net* net, kelp_ref ref) {
  kelp_cpu_env* env = env_at(net, ref);
  const uint32_t reserved =
      env->work_bytes <= net->work_size ? kelp_pool_alloc(net, work_pool, env->work_bytes) : 0;
  // The planned places are known to fit when the span starts with the workspace.
  if (env->work_bytes && reserved != 8) {
    env->work_bytes = 0;  // there is nothing to give back
    return kelp_mismatch;
  }
  env->work_offset = reserved ? reserved - offset_bias(net) : 0;
  return kelp_ok;
}

uint32_t bind(kelp_net* net, kelp_ref ref, kelp_ref tensor_ref) {
  const kelp_cpu_env* env = env_at(net, ref);
  auto* tensor = object_at<kelp_tensor>(net, tensor_ref);
  if (tensor->data == 0) return kelp_ok;
  const uint32_t planned = element(net, env->tensor_offsets, tensor->data - 1);
  tensor->ptr = net->work_base + env->work_offset + planned;
  return kelp_ok;
}

void unbind(kelp_net* net, kelp_ref, kelp_ref tensor) {
  object_at<kelp_tensor>(net, tensor)->ptr = 0;
}

void release(kelp_net* net, kelp_ref ref) {
  kelp_cpu_env* env = env_at(net, ref);
  const uint32_t reserved = env->work_offset + offset_bias(net);
  if (reserved && env->work_bytes) kelp_pool_free(net, work_pool, reserved, env->work_bytes);
  env->work_offset = 0;
}

}  // namespace

const kelp_device_ops kelp_cpu_device_ops = {
    .instance = instance,
    .const_prepare = nullptr,  // operators read constants where they lie
    .create_env = create_env,
    .create_op = kelp_cpu_create_op,
};

const kelp_env_type kelp_cpu_env_type = {
    .object_size = sizeof(kelp_cpu_env),
    .ctor = construct,
    .dtor = destroy,
    .finalize = finalize,
    .init = init,
    .bind = bind,
    .unbind = unbind,
    .release = release,
};

bool kelp_cpu_span_fits(const kelp_net* net, uint32_t offset, uint64_t bytes) {
  return offset >= 8 && offset % 8 == 0 && offset - offset_bias(net) + bytes <= net->work_size;
}

bool kelp_cpu_plan_holds(const kelp_net* net, uint32_t buffer, uint64_t bytes) {
  const auto* env = object_at<kelp_cpu_env>(net, net->env);
  return buffer != 0 && buffer <= env->tensor_offsets.count &&
         kelp_cpu_span_fits(net, element(net, env->tensor_offsets, buffer - 1), bytes);
}

uint32_t kelp_cpu_env_reserve(kelp_net* net, kelp_ref ref, uint32_t bytes) {
  kelp_cpu_env* env = env_at(net, ref);
  const int64_t size = round_up(bytes, span_unit);
  if (size > plan_bytes) return 0;
  const uint32_t offset = kelp_pool_alloc(net, env->plan_pool, static_cast<uint32_t>(size));
  if (offset) env->work_bytes = std::max(env->work_bytes, offset + static_cast<uint32_t>(size));
  return offset;
}

void kelp_cpu_env_return(kelp_net* net, kelp_ref ref, uint32_t offset, uint32_t bytes) {
  const auto size = static_cast<uint32_t>(round_up(bytes, span_unit));
  kelp_pool_free(net, env_at(net, ref)->plan_pool, offset, size);
}

uint32_t kelp_cpu_env_add_buffer(kelp_net* net, kelp_ref ref, uint32_t offset) {
  const kelp_ref record = kelp_arena_alloc(net, sizeof(plan_record));
  if (!record) return 0;
  *object_at<plan_record>(net, record) = {0, offset, 0};
  auto* records = object_at<kelp_u32_array>(net, env_at(net, ref)->plan_list);
  const uint32_t before = records->count;
  kelp_u32_array_insert(net, records, before, record);
  return records->count > before ? records->count : 0;
}
