// The output operator: brings the result tensor into the caller's buffer.
#include <cstring>

#include "nn/core/catalogue.h"
#include "nn/core/layers.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/io.h"
#include "nn/cpu/ops/packing.h"

namespace {

kelp_tensor* result_of(kelp_net* net, kelp_ref layer) {
  return tensor_at(net, object_at<kelp_layer>(net, layer)->inputs, 0);
}

bool same_arrangement(const kelp_binding& user, const kelp_tensor& tensor) {
  return std::memcmp(user.align, tensor.align, sizeof user.align) == 0 &&
         user.pack == tensor.pack && user.layout == tensor.layout;
}

bool same_geometry(const kelp_binding& user, const kelp_tensor& tensor) {
  return user.dtype == tensor.dtype && same_geometry(user_strides(user), tensor_strides(tensor));
}

bool is_made_by(kelp_net* net, const kelp_tensor& tensor, uint32_t kind) {
  return tensor.producer && type_of<kelp_layer_type>(net, tensor.producer)->kind == kind;
}

// Lets a layer that only rearranges write straight into the caller's buffer.
uint32_t prepare(kelp_net* net, kelp_ref, kelp_ref layer_ref) {
  const kelp_binding& user = object_at<kelp_output_layer>(net, layer_ref)->user;
  kelp_tensor* tensor = result_of(net, layer_ref);
  if (!tensor) return kelp_bad_argument;
  if (!is_made_by(net, *tensor, kind_unpack)) return kelp_ok;
  restore_memory(net, element(net, object_at<kelp_layer>(net, layer_ref)->inputs, 0));
  if (may_share(layer_params<kelp_packing_params>(net, tensor->producer).mode)) {
    const kelp_ref_list& sources = object_at<kelp_layer>(net, tensor->producer)->inputs;
    kelp_tensor* source = tensor_at(net, sources, 0);
    if (!source) return kelp_bad_argument;
    restore_memory(net, element(net, sources, 0));
    if (!retype(source, user.dtype) || !retype(tensor, user.dtype)) return kelp_bad_argument;
    if (user.user_data && same_arrangement(user, *tensor) && same_geometry(user, *tensor)) {
      source->ptr = tensor->ptr = user.user_data;
    }
    return kelp_ok;
  }
  if (user.layout == kelp_planar && user.user_data && same_geometry(user, *tensor)) {
    tensor->ptr = user.user_data;
  }
  return tensor->ptr ? kelp_ok : kelp_bad_argument;
}

// 0 when the pair of types and layouts is supported.
uint32_t check_pair(const kelp_binding& user, const kelp_tensor& tensor, bool unpacked) {
  const uint32_t to = user.dtype, from = tensor.dtype;
  const bool plain = is_plain(user.layout, tensor.dims);
  const bool from_planar = tensor.layout == kelp_planar;
  bool known;
  if (user.layout == kelp_planar5) {
    known = to == from && ((to == kelp_f32 && from_planar) || tensor.layout == kelp_planar5) &&
            (to == kelp_f32 || to == kelp_u8);
  } else if (to == kelp_i32) {
    known = plain && user.layout == kelp_planar && from_planar && element_bytes(from) == 4;
  } else if (to == kelp_u16) {
    known = plain && (from_planar || unpacked) && from == kelp_u16;
  } else {
    known = plain && (to == from || (to == kelp_f32 && from == kelp_f16) ||
                      (to == kelp_u8 && from_planar && (from == kelp_f16 || from == kelp_f32)));
  }
  return known ? kelp_ok : kelp_unsupported;
}

uint32_t run(kelp_net* net, kelp_ref, kelp_ref layer_ref) {
  kelp_binding& user = object_at<kelp_output_layer>(net, layer_ref)->user;
  kelp_tensor* tensor = result_of(net, layer_ref);
  if (!tensor) return kelp_bad_argument;
  if (!tensor->ptr) return kelp_not_ready;
  if (user.user_data == tensor->ptr) return kelp_ok;

  const bool unpacked = is_made_by(net, *tensor, kind_unpack);
  if (!user.user_data) {
    // A caller without a buffer may read the tensor where it lies.
    if (!unpacked || !same_arrangement(user, *tensor)) return kelp_not_ready;
    user.user_data = tensor->ptr;
    return kelp_ok;
  }
  if (is_made_by(net, *tensor, kind_device_pack) && user.dtype == tensor->dtype) {
    const kelp_dims& d = tensor->dims;
    const int64_t bytes = int64_t{d.c} * d.h * d.w * element_bytes(tensor->dtype);
    std::memcpy(reinterpret_cast<void*>(user.user_data), reinterpret_cast<void*>(tensor->ptr),
                bytes);
    return kelp_ok;
  }
  if (user.dtype == kelp_u8 && tensor->dtype == kelp_u8 && is_picture_layout(user.layout)) {
    return copy_picture(user, tensor, kelp_direction::from_tensor);
  }
  if (const uint32_t status = check_pair(user, *tensor, unpacked)) return status;
  kelp_view from = {reinterpret_cast<void*>(tensor->ptr), tensor->dtype, tensor_strides(*tensor)};
  if (user.dtype == kelp_i32) from.dtype = kelp_i32;
  return copy_view(user.dims,
                   {reinterpret_cast<void*>(user.user_data), user.dtype, user_strides(user)}, from);
}

}  // namespace

const kelp_op_type cpu_output = {
    .object_size = 36,
    .prepare = prepare,
    .run = run,
};
