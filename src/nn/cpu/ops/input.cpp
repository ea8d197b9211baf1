// The input operator: brings the caller's buffer into the network's first tensor,
// or lets the tensor take the buffer as it is.
#include "nn/core/image_layouts.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/io.h"

namespace {

// A picture that the tensor can take over: luma and chroma must lie alike.
bool can_adopt_picture(const kelp_binding& user, const kelp_tensor& tensor) {
  const int64_t row = round_up(user.dims.w, user.align[0]);
  const bool has_chroma_planes = user.layout >= picture_y_v_u && user.layout <= picture_y_u_v_422;
  return user.layout == tensor.layout && !has_chroma_planes && user.dims.n == 1 &&
         row == round_up(user.dims.w, tensor.align[3]) &&
         (user.dims.c == 1 || round_up(user.dims.h * row, user.align[1]) == user.dims.h * row);
}

// 0 when the pair of types and layouts is supported.
uint32_t check_pair(const kelp_binding& user, const kelp_tensor& tensor) {
  const uint32_t from = user.dtype, to = tensor.dtype;
  const bool plain = is_plain(user.layout, user.dims);
  if (from == 0 && to != kelp_f16) return kelp_bad_argument;
  if (from == kelp_u16) {
    return to == kelp_u16 && tensor.layout == kelp_planar && plain ? kelp_ok : kelp_unsupported;
  }
  if (from == kelp_u8 && (to == kelp_f16 || to == kelp_f32)) {
    return plain ? kelp_ok : kelp_bad_argument;
  }
  bool known = false;
  if (from == kelp_f32 && to == kelp_f32) {
    const bool five = has_five_axes(user.layout);
    known = plain || (five && tensor.layout == kelp_planar5);
  } else if (from == kelp_u8 && to == kelp_u8) {
    known = plain || user.layout == kelp_planar5;
  } else if (to == kelp_f16) {
    known = plain && (from == kelp_f16 || from == kelp_f32);
  }
  return known ? kelp_ok : kelp_unsupported;
}

uint32_t run(kelp_net* net, kelp_ref, kelp_ref layer_ref) {
  const auto* layer = object_at<kelp_input_layer>(net, layer_ref);
  const kelp_binding& user = layer->user;
  if (layer->layer.outputs.count == 0) return kelp_bad_argument;
  const kelp_ref tensor_ref = element(net, layer->layer.outputs, 0);
  auto* tensor = object_at<kelp_tensor>(net, tensor_ref);
  if (user.dtype == 0 && tensor->dtype == 0) return kelp_ok;

  // An earlier run may have left the tensor with the caller's buffer of then.
  restore_memory(net, tensor_ref);
  const bool picture =
      user.dtype == kelp_u8 && tensor->dtype == kelp_u8 && is_picture_layout(user.layout);
  if (const uint32_t status = picture ? uint32_t{kelp_ok} : check_pair(user, *tensor)) {
    return status;
  }
  if (!user.user_data) return kelp_not_ready;
  if (picture) {
    if (!can_adopt_picture(user, *tensor)) {
      return tensor->ptr ? copy_picture(user, tensor, kelp_direction::to_tensor)
                         : uint32_t{kelp_not_ready};
    }
    if (user.dims.c != (has_chroma_pairs(user.layout) ? 2 : 1)) return kelp_bad_argument;
    tensor->ptr = user.user_data;
    return kelp_ok;
  }
  const kelp_strides from = user_strides(user), to = tensor_strides(*tensor);
  if (user.dtype == tensor->dtype && user.dtype != kelp_u16 && user.layout == kelp_planar &&
      same_geometry(from, to)) {
    tensor->ptr = user.user_data;
    return kelp_ok;
  }
  if (!tensor->ptr) return kelp_not_ready;
  return copy_view(user.dims, {reinterpret_cast<void*>(tensor->ptr), tensor->dtype, to},
                   {reinterpret_cast<void*>(user.user_data), user.dtype, from});
}

}  // namespace

const kelp_op_type cpu_input = {
    .object_size = 36,
    .run = run,
};
