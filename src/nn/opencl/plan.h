// A new network on its way to an OpenCL device: its layers one by one, and what each of them
// needs there. planner.cpp tells what that is.
#pragma once

#include <vector>

#include "nn/core/building.h"
#include "nn/core/layers.h"
#include "nn/core/pooling_pads.h"
#include "nn/opencl/environment.h"
#include "nn/opencl/ops/records.h"

// What can't be planned ends the work at once; kelp_ocl_plan turns it into a status.
struct ocl_refusal {
  uint32_t status;
};

// Buffers that tensors share when their lives don't overlap. Every axis is as long as the
// longest that was in there.
class ocl_buffer_plan {
 public:
  struct buffer {
    uint32_t dtype;
    uint32_t extents[3];
    uint32_t last_use;
  };

  // The number of a buffer that the tensor has for itself between two steps.
  int32_t place(const kelp_tensor& tensor, uint32_t first_use, uint32_t last_use);
  const std::vector<buffer>& buffers() const { return buffers_; }

 private:
  std::vector<buffer> buffers_;
};

class ocl_plan {
 public:
  explicit ocl_plan(kelp_net* net);

  // Goes to the next layer, and finds places for its outputs. False behind the last one.
  bool next_layer();
  // After a refusal: whoever builds the network takes the first layer without operator for the
  // cause.
  void drop_operator();
  // Once all layers have their operators.
  void create_environment();

  // The layer at work.
  uint32_t kind() const { return kind_; }
  template <typename Params>
  Params& params() {
    return layer_params<Params>(net_, ref_);
  }
  uint32_t input_count() const { return layer_->inputs.count; }
  uint32_t output_count() const { return layer_->outputs.count; }
  uint32_t constant_count() const { return layer_->consts.count; }
  const kelp_tensor& input(uint32_t i = 0) const { return find(layer_->inputs, i); }
  const kelp_tensor& output(uint32_t i = 0) const { return find(layer_->outputs, i); }
  const kelp_dims& in() const { return input().dims; }
  const kelp_dims& out() const { return output().dims; }

  // Makes the layer's operator; all it holds is 0. The back end's table tells which it is,
  // unless the kind has several.
  template <typename Record>
  Record* add_operator() {
    return add_operator<Record>(operator_code());
  }
  template <typename Record>
  Record* add_operator(uint32_t code) {
    const kelp_ref ref = add_record(sizeof(Record));
    auto* record = object_at<Record>(net_, ref);
    record->type = kelp_stored_type | code;
    layer_->op = ref;
    return record;
  }

  // What kelp_pooling_pads finds for the layer.
  void pooling_pads(kelp_pads* whole, kelp_pads* counted) {
    kelp_pooling_pads(net_, ref_, whole, counted);
  }

  // A tensor that only this operator uses, while it runs.
  ocl_own_tensor own_tensor(const kelp_dims& dims);
  // A tensor whose memory the operator makes itself.
  kelp_tensor private_tensor(const kelp_dims& dims, uint32_t layout) const;

  // The layer's i-th constant, as it was given; empty when there are not that many.
  std::vector<float> values(uint32_t i) const;
  const kelp_dims& constant_dims(uint32_t i) const { return find(layer_->consts, i).dims; }

  // New constants, in the type that the layer computes in. Weights have a row for each N,
  // packed ones lie as activations do.
  kelp_ref add_weights(const std::vector<float>& data, const kelp_dims& dims);
  kelp_ref add_vector(const std::vector<float>& data);
  kelp_ref add_list(const std::vector<float>& data);  // a vector whose length counts
  kelp_ref add_packed(const std::vector<float>& data, const kelp_dims& dims);
  // Elements as far apart as in a packed tensor.
  static std::vector<float> spread(const std::vector<float>& data, const kelp_dims& dims);
  // Replaces the layer's constants.
  void set_constants(const std::vector<kelp_ref>& refs);

 private:
  uint32_t operator_code() const;
  const kelp_tensor& find(const kelp_ref_list& list, uint32_t i) const;
  kelp_ref add_record(uint32_t bytes);
  kelp_tensor* add_constant(const std::vector<float>& data, const kelp_dims& dims, uint32_t layout);
  kelp_ref ref_of(const void* record) const;

  kelp_net* net_;
  std::vector<uint8_t> stored_;  // constants as the layers had them
  kelp_tensor_lives lives_;
  ocl_buffer_plan buffers_;

  uint32_t step_ = UINT32_MAX;
  kelp_ref ref_ = 0;
  kelp_layer* layer_ = nullptr;
  uint32_t kind_ = 0;
};
