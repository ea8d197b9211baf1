// The shape rules of the layer kinds, by family. Each returns a kelp_status.
#pragma once

#include "nn/core/shape.h"

// shape_convolution.cpp
uint32_t infer_convolution(shape_rule_context& s);
uint32_t infer_deconvolution(shape_rule_context& s);
uint32_t infer_conv3d(shape_rule_context& s);
uint32_t infer_innerproduct(shape_rule_context& s);
uint32_t infer_matmul(shape_rule_context& s);
uint32_t infer_unfold(shape_rule_context& s);

// shape_pooling.cpp
uint32_t infer_pooling(shape_rule_context& s);
uint32_t infer_pooling3d(shape_rule_context& s);

// shape_reshaping.cpp
uint32_t infer_reshape(shape_rule_context& s);
uint32_t infer_flatten(shape_rule_context& s);
uint32_t infer_permute(shape_rule_context& s);
uint32_t infer_transpose(shape_rule_context& s);
uint32_t infer_concat(shape_rule_context& s);
uint32_t infer_shufflechannel_concat(shape_rule_context& s);
uint32_t infer_slice(shape_rule_context& s);
uint32_t infer_strided_slice(shape_rule_context& s);
uint32_t infer_tile(shape_rule_context& s);
uint32_t infer_pad(shape_rule_context& s);
uint32_t infer_pad2(shape_rule_context& s);
uint32_t infer_pack(shape_rule_context& s);
uint32_t infer_unpack(shape_rule_context& s);
uint32_t infer_depth_to_space(shape_rule_context& s);
uint32_t infer_space_to_depth(shape_rule_context& s);
uint32_t infer_batch_to_space(shape_rule_context& s);
uint32_t infer_space_to_batch(shape_rule_context& s);
uint32_t infer_constexpand(shape_rule_context& s);
uint32_t infer_gather(shape_rule_context& s);
uint32_t infer_topk(shape_rule_context& s);
uint32_t infer_kind131(shape_rule_context& s);
uint32_t infer_lstm(shape_rule_context& s);
uint32_t infer_rotate(shape_rule_context& s);
uint32_t infer_kind133(shape_rule_context& s);

// shape_resampling.cpp
uint32_t infer_upsample(shape_rule_context& s);
uint32_t infer_upsample3d(shape_rule_context& s);
uint32_t infer_resize_bilinear(shape_rule_context& s);
uint32_t infer_resize_nearest(shape_rule_context& s);
uint32_t infer_unpool(shape_rule_context& s);
uint32_t infer_gridsample(shape_rule_context& s);
uint32_t infer_crop(shape_rule_context& s);

// shape_selection.cpp
uint32_t infer_softmax(shape_rule_context& s);
uint32_t infer_eltwise(shape_rule_context& s);
uint32_t infer_priorbox(shape_rule_context& s);
uint32_t infer_reduction(shape_rule_context& s);
uint32_t infer_arg_extremum(shape_rule_context& s);
uint32_t infer_where(shape_rule_context& s);
uint32_t infer_fft(shape_rule_context& s);
uint32_t infer_ifft(shape_rule_context& s);
uint32_t infer_channel_multiply_add(shape_rule_context& s);
uint32_t infer_detection(shape_rule_context& s);
uint32_t infer_bilateral_slice_apply(shape_rule_context& s);
uint32_t infer_kind103(shape_rule_context& s);
uint32_t infer_cost_volume(shape_rule_context& s);
uint32_t infer_kind114(shape_rule_context& s);
uint32_t infer_scatter_elements(shape_rule_context& s);

// Kinds that convert camera pictures and need more than infer_picture.
uint32_t infer_nv21_to_rgb(shape_rule_context& s);
uint32_t infer_limited_rgb(shape_rule_context& s);
uint32_t infer_half_width_rgb(shape_rule_context& s);
uint32_t infer_half_width_gray(shape_rule_context& s);
uint32_t infer_double_width_gray(shape_rule_context& s);
