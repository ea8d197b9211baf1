// The operators' objects as stored networks hold them: whoever builds a network writes
// these, and the operators add what they do. Reserved words are 0, as are kernels.
#pragma once

#include "nn/core/pooling_pads.h"
#include "nn/core/tensor.h"
#include "nn/opencl/kernel.h"

class ocl_memory;

// The activation that a kernel ends with: values below 0 are multiplied by their
// channel's slope, others limited.
struct ocl_activation {
  uint32_t active;
  float limit;
};

// Distances in pixels that a border adds.
struct ocl_pads {
  int32_t top, left, bottom, right;
};

// A tensor in an environment buffer that belongs to one operator.
struct ocl_own_tensor {
  unaligned<kelp_tensor> record;
  int32_t buffer;  // -1: none
};

// A tensor whose memory belongs to the operator itself.
class ocl_owned_tensor : public unaligned<kelp_tensor> {
 public:
  // Returns 0, or 1 when there is no memory to take.
  uint32_t take(ocl_memory* memory) {
    kelp_tensor tensor = get();
    tensor.ptr = reinterpret_cast<uint64_t>(memory);
    set(tensor);
    return memory ? kelp_ok : kelp_no_memory;
  }
  // For records fresh from a stored network.
  void forget() { static_cast<void>(take(nullptr)); }
  void release();  // frees the memory
};

// The copy of the input with a border around it.
struct ocl_padded_copy {
  kernel_handle kernel;
  ocl_own_tensor tensor;
  uint32_t used;  // else the input itself is read
};
static_assert(sizeof(ocl_padded_copy) == 192);

// Most operators: one kernel, and words that some of them read.
struct ocl_simple_record {
  uint32_t type;
  kernel_handle kernel;
  uint32_t words[32];
};
static_assert(sizeof(ocl_simple_record) == 204);

struct ocl_io_record {
  uint32_t type;
  kernel_handle kernel;
  ocl_owned_tensor staging;  // the caller's elements on the device; converted from there
  unaligned<char*> scratch;  // the caller's elements in planar order
  int32_t scratch_bytes;
  uint32_t is_converting;
  uint32_t reserved[30];
};
static_assert(sizeof(ocl_io_record) == 324);

struct ocl_convolution_record {
  uint32_t type;
  kernel_handle main;
  ocl_padded_copy padding;
  ocl_activation activation;
  uint32_t depthwise;  // use a kernel that has the pads inside
  uint32_t reserved[31];
};
static_assert(sizeof(ocl_convolution_record) == 404);

struct ocl_convolution3d_record {
  uint32_t type;
  kernel_handle main;
  ocl_padded_copy padding;
  ocl_activation activation;
  uint32_t reserved[32];
};
static_assert(sizeof(ocl_convolution3d_record) == 404);

// The weights are an input.
struct ocl_computed_weights_record {
  uint32_t type;
  kernel_handle main, padding, reorder;
  ocl_own_tensor padded;
  uint32_t is_padded;
  ocl_owned_tensor weights;  // in the order of stored ones
  uint32_t reserved0;
  uint32_t depthwise;
  ocl_activation activation;
  uint32_t reserved1[32];
};
static_assert(sizeof(ocl_computed_weights_record) == 596);

struct ocl_winograd_record {
  uint32_t type;
  kernel_handle transform_weights, transform_tiles, multiply, transform_back;
  ocl_padded_copy padding;
  ocl_owned_tensor weights;  // transformed
  unaligned<kelp_tensor> inputs, products;
  int32_t input_buffer, product_buffer;
  ocl_activation activation;
  uint32_t reserved[32];
};
static_assert(sizeof(ocl_winograd_record) == 964);

struct ocl_deconvolution_record {
  uint32_t type;
  kernel_handle main;
  ocl_padded_copy padding;
  ocl_pads input_pads;
  kernel_handle crop;
  ocl_own_tensor whole;  // what the crop cuts the output from
  uint32_t is_cropped;
  ocl_activation activation;
  uint32_t reserved0;
  ocl_pads output_pads;
  uint32_t reserved1[27];
};
static_assert(sizeof(ocl_deconvolution_record) == 612);

// Sums and the like: a launch for each input after the first.
struct ocl_eltwise_record {
  static constexpr uint32_t max_inputs = 8;

  uint32_t type;
  kernel_handle pairs[max_inputs - 1];
  unaligned<kelp_tensor> results[max_inputs - 2];  // between the pairs
  int32_t result_buffers[max_inputs - 2];
  uint32_t reserved0[7];
  ocl_activation activation;
  uint32_t reserved1[31];
};
static_assert(sizeof(ocl_eltwise_record) == 1364 &&
              offsetof(ocl_eltwise_record, activation) == 1232);

struct ocl_concatenation_record {
  static constexpr int max_sources = 17;

  uint32_t type;
  kernel_handle joins[max_sources - 1];
  uint32_t reserved0[12];
  ocl_activation activation;
  uint32_t has_constant;  // a constant is one of the sources
  int32_t sources;
  uint32_t axis;
  uint32_t reserved1[29];
};
static_assert(sizeof(ocl_concatenation_record) == 1340 &&
              offsetof(ocl_concatenation_record, activation) == 1204);

struct ocl_slice_record {
  static constexpr uint32_t max_outputs = 17;

  uint32_t type;
  kernel_handle cuts[max_outputs - 1];
  uint32_t reserved0[12];
  uint32_t axis;
  uint32_t reserved1[31];
};
static_assert(sizeof(ocl_slice_record) == 1332 && offsetof(ocl_slice_record, axis) == 1204);

struct ocl_shuffled_concatenation_record {
  static constexpr uint32_t max_inputs = 8;

  uint32_t type;
  kernel_handle joins[max_inputs - 1];
  unaligned<kelp_tensor> results[max_inputs - 2];
  int32_t result_buffers[max_inputs - 2];
  ocl_activation activation;
  uint32_t reserved[32];
};
static_assert(sizeof(ocl_shuffled_concatenation_record) == 1340 &&
              offsetof(ocl_shuffled_concatenation_record, activation) == 1204);

struct ocl_pooling_record {
  uint32_t type;
  kernel_handle main;
  ocl_padded_copy padding;
  kelp_pads counted;  // by an average
  kelp_pads whole;    // with what the last window needs
  uint32_t along_width;
  uint32_t reserved[32];
};
static_assert(offsetof(ocl_pooling_record, along_width) == 300);

struct ocl_pooling3d_record {
  uint32_t type;
  kernel_handle main;
  ocl_padded_copy padding;
  struct pads {
    int32_t left, right, top, bottom, front, back;
  };
  pads counted, whole;
  uint32_t reserved[32];
};
static_assert(offsetof(ocl_pooling3d_record, whole) == 292);

struct ocl_reduction_record {
  uint32_t type;
  kernel_handle kernel;
  enum : uint32_t { plane = 0, channels = 1, width = 2 } axis;
  float factor;
  uint32_t reserved[32];
};

// Scale, bias and slope, each there or not, and as large as the output or a value for each
// channel. Extents are N, C, D, H and W; 0 is filled in when the network runs.
struct ocl_scale_record {
  uint32_t type;
  kernel_handle kernel;
  ocl_activation activation;
  uint32_t broadcast;  // 1: whole tensors
  int32_t scale[5], bias[5];
  uint32_t reserved[19];
};
static_assert(sizeof(ocl_scale_record) == 204);

struct ocl_channel_scale_record {
  uint32_t type;
  kernel_handle kernel;
  ocl_activation activation;
  int32_t scale[5], bias[5];
  uint32_t reserved[22];
};
static_assert(sizeof(ocl_channel_scale_record) == 212);

// Partial networks may keep mean and deviation in the caller's block, at the offsets.
struct ocl_instance_norm_record {
  uint32_t type;
  kernel_handle step0, step1;
  uint32_t reserved0[36];
  ocl_owned_tensor mean;
  uint32_t reserved1[56];
  ocl_owned_tensor deviation;
  uint32_t reserved2[2];
  ocl_activation activation;
  uint32_t mean_offset, deviation_offset;
};
static_assert(offsetof(ocl_instance_norm_record, mean) == 292 &&
              offsetof(ocl_instance_norm_record, deviation) == 628 &&
              offsetof(ocl_instance_norm_record, activation) == 748 &&
              offsetof(ocl_instance_norm_record, mean_offset) == 756);

struct ocl_instance_norm_mad_record {
  uint32_t type;
  kernel_handle step0, step1;
  ocl_owned_tensor mean, deviation;
  uint32_t mean_offset, deviation_offset;
  ocl_activation activation;
  uint32_t reserved[32];
};
static_assert(offsetof(ocl_instance_norm_mad_record, mean_offset) == 372 &&
              offsetof(ocl_instance_norm_mad_record, activation) == 380);

struct ocl_layer_norm_record {
  uint32_t type;
  kernel_handle step0, step1;
  ocl_owned_tensor mean, deviation;
  ocl_activation activation;
  int32_t groups;
  uint32_t reserved[32];
};
static_assert(offsetof(ocl_layer_norm_record, activation) == 372 &&
              offsetof(ocl_layer_norm_record, groups) == 380);

struct ocl_max_select_norm_record {
  uint32_t type;
  kernel_handle step0, step1;
  ocl_own_tensor strong;
  uint32_t reserved[32];
};
static_assert(offsetof(ocl_max_select_norm_record, strong) == 148);

struct ocl_inner_product_record {
  uint32_t type;
  kernel_handle kernel;
  enum : uint32_t { everything = 0, channels = 1, width = 2 } axis;
  ocl_activation activation;
  uint32_t reserved[32];
};

struct ocl_matmul_record {
  uint32_t type;
  kernel_handle kernel;
  uint32_t reserved0[48];
  uint32_t form;  // must be 0
  ocl_activation activation;
  uint32_t reserved1[32];
};
static_assert(offsetof(ocl_matmul_record, form) == 268);

struct ocl_lstm_record {
  uint32_t type;
  kernel_handle project, step, update;
  unaligned<kelp_tensor> gates;  // of all steps, from the input alone
  ocl_owned_tensor sums, state;  // of one step
  int32_t gates_buffer;
  uint32_t reserved[32];
};
static_assert(offsetof(ocl_lstm_record, gates) == 220 && offsetof(ocl_lstm_record, sums) == 332 &&
              offsetof(ocl_lstm_record, state) == 444 &&
              offsetof(ocl_lstm_record, gates_buffer) == 556);

struct ocl_transform_record {
  uint32_t type;
  kernel_handle rows, columns;
  ocl_own_tensor between;  // the passes
  float scale;
  uint32_t reserved[32];
};
static_assert(offsetof(ocl_transform_record, between) == 148 &&
              offsetof(ocl_transform_record, scale) == 264);

// Larger than most for no reason that is left.
struct ocl_larger_record {
  uint32_t type;
  kernel_handle kernel;
  uint32_t words[34];
};
static_assert(sizeof(ocl_larger_record) == 212);
