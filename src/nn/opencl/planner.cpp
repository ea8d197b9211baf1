// Makes a new network ready for OpenCL devices: operators, constants in the order of the
// kernels, and buffers in which tensors whose lives don't overlap share memory.
#include <algorithm>
#include <cfloat>
#include <cstdio>
#include <cstring>
#include <string>

#include "nn/core/arena.h"
#include "nn/core/building.h"
#include "nn/core/catalogue.h"
#include "nn/core/half.h"
#include "nn/core/layers.h"
#include "nn/core/pooling_pads.h"
#include "nn/opencl/environment.h"
#include "nn/opencl/kernel_registry.h"
#include "nn/opencl/ops/records.h"

namespace {

constexpr uint32_t constants_start = 136;
constexpr uint32_t environment_code = 0x82;
constexpr uint32_t max_planes = 2048;  // of a 3-D image

// What can't be planned ends the work at once; kelp_ocl_plan turns it into a status.
struct refusal {
  uint32_t status;
};

int32_t round_up4(int32_t extent) { return (extent + 3) & ~3; }

int64_t count(const kelp_dims& d) { return int64_t{d.n} * d.c * d.h * d.w * d.d; }

// Buffers that tensors share when their lives don't overlap. All fit in by each axis.
class buffer_plan {
 public:
  struct buffer {
    uint32_t dtype;
    uint32_t extents[3];
    uint32_t last_use;
  };

  // The number of a buffer that the tensor has for itself between two steps.
  int32_t place(const kelp_tensor& tensor, uint32_t first_use, uint32_t last_use) {
    const uint32_t wanted[3] = {tensor.align[0], tensor.align[1], tensor.align[2]};
    if (wanted[2] > max_planes) throw refusal{kelp_unsupported};
    const auto growth = [&](const buffer& b) {
      uint64_t now = 1, then = 1;
      for (int i = 0; i < 3; ++i) {
        now *= b.extents[i];
        then *= std::max(b.extents[i], wanted[i]);
      }
      return then - now;
    };
    buffer* best = nullptr;
    for (buffer& b : buffers_) {
      const bool usable = b.last_use < first_use && b.dtype == tensor.dtype;
      if (usable && (!best || growth(b) < growth(*best))) best = &b;
    }
    if (!best || growth(*best) >= uint64_t{wanted[0]} * wanted[1] * wanted[2]) {
      best = &buffers_.emplace_back(buffer{tensor.dtype, {}, 0});
    }
    for (int i = 0; i < 3; ++i) best->extents[i] = std::max(best->extents[i], wanted[i]);
    best->last_use = last_use;
    return static_cast<int32_t>(best - buffers_.data());
  }

  const std::vector<buffer>& buffers() const { return buffers_; }

 private:
  std::vector<buffer> buffers_;
};

class planner {
 public:
  explicit planner(kelp_net* net) : net_(net), lives_(net) {
    // The constants are laid out anew, in the same place.
    auto* free = object_at<kelp_free_block>(net, net->const_pool.entries);
    const auto* stored = reinterpret_cast<const uint8_t*>(net->const_base);
    stored_.assign(stored, stored + free->offset);
    *free = {constants_start, free->size + free->offset - constants_start};
  }

  void run() {
    for (step_ = 0; step_ < lives_.layers().size(); ++step_) {
      ref_ = lives_.layers()[step_];
      layer_ = object_at<kelp_layer>(net_, ref_);
      kind_ = type_of<kelp_layer_type>(net_, ref_)->kind;
      place_outputs();
      add_operator();
    }
    create_environment();
    net_->work_size = 0;
  }

 private:
  // ---- Memory

  static void set_extents(kelp_tensor* tensor) {
    const kelp_dims& d = tensor->dims;
    const bool frames = tensor->layout == 16 || tensor->layout == 17;
    tensor->align[0] = round_up4(d.w);
    tensor->align[1] = round_up4(d.h);
    tensor->align[2] = round_up4(frames ? 2 * d.n : d.n * d.c * d.d);
  }

  void place_outputs() {
    for (uint32_t i = 0; i < layer_->outputs.count; ++i) {
      const kelp_ref ref = element(net_, layer_->outputs, i);
      auto* tensor = object_at<kelp_tensor>(net_, ref);
      set_extents(tensor);
      tensor->data = buffers_.place(*tensor, step_, lives_.last_use(ref)) + 1;
    }
  }

  // A tensor that only the current operator uses.
  ocl_own_tensor own_tensor(const kelp_tensor& like, const kelp_dims& dims) {
    kelp_tensor tensor = like;
    tensor.dims = dims;
    tensor.ptr = 0;
    set_extents(&tensor);
    ocl_own_tensor own;
    own.record.set(tensor);
    own.buffer = buffers_.place(tensor, step_, step_);
    return own;
  }

  template <typename Record>
  Record* add_record(uint32_t bytes) {
    const kelp_ref ref = kelp_arena_alloc(net_, bytes);
    if (!ref) throw refusal{kelp_no_memory};
    std::memset(object_at<char>(net_, ref), 0, bytes);
    return object_at<Record>(net_, ref);
  }
  kelp_ref ref_of(const void* record) const {
    return static_cast<kelp_ref>(static_cast<const char*>(record) -
                                 reinterpret_cast<const char*>(net_));
  }

  void create_environment() {
    const auto& buffers = buffers_.buffers();
    const auto size = static_cast<uint32_t>(buffers.size());
    auto* env = add_record<kelp_ocl_env>(sizeof(kelp_ocl_env));
    env->type = kelp_stored_type | environment_code;
    kelp_u32_array_init(net_, &env->numbers, size);
    kelp_u32_array_init(net_, &env->buffers, size);
    for (uint32_t i = 0; i < size; ++i) {
      auto* number = add_record<kelp_ocl_env_number>(sizeof(kelp_ocl_env_number));
      number->buffer = i;
      auto* buffer = add_record<kelp_ocl_env_buffer>(sizeof(kelp_ocl_env_buffer));
      buffer->tensor.dtype = buffers[i].dtype;
      buffer->tensor.layout = kelp_planar;
      std::copy_n(buffers[i].extents, 3, buffer->tensor.align);
      kelp_u32_array_insert(net_, &env->numbers, i, ref_of(number));
      kelp_u32_array_insert(net_, &env->buffers, i, ref_of(buffer));
    }
    net_->env = ref_of(env);
  }

  // ---- Constants

  const kelp_tensor& input(uint32_t i = 0) const { return *tensor_at(net_, layer_->inputs, i); }
  const kelp_tensor& output(uint32_t i = 0) const { return *tensor_at(net_, layer_->outputs, i); }

  std::vector<float> values(uint32_t i) const {
    const kelp_tensor* tensor = tensor_at(net_, layer_->consts, i);
    if (!tensor) return {};
    if (tensor->dtype != kelp_f32) throw refusal{kelp_unsupported};
    std::vector<float> result(static_cast<size_t>(count(tensor->dims)));
    std::memcpy(result.data(), stored_.data() + tensor->data, result.size() * 4);
    return result;
  }

  // In the type that the layer computes in.
  kelp_ref add_constant(const std::vector<float>& data, const kelp_dims& dims, uint32_t layout) {
    const kelp_ref ref = kelp_tensor_create(net_);
    if (!ref) throw refusal{kelp_no_memory};
    auto* tensor = object_at<kelp_tensor>(net_, ref);
    tensor->dims = dims;
    tensor->layout = layout;
    const bool halves = output().dtype == kelp_f16;
    tensor->dtype = halves ? kelp_f16 : kelp_f32;
    const uint32_t bytes = element_bytes(tensor->dtype);
    tensor->data = kelp_pool_alloc(net_, offsetof(kelp_net, const_pool),
                                   static_cast<uint32_t>(data.size()) * bytes);
    if (!tensor->data) throw refusal{kelp_no_memory};
    auto* to = reinterpret_cast<uint8_t*>(net_->const_base + tensor->data);
    for (const float value : data) {
      const uint16_t half = kelp_f32_to_f16(value);
      std::memcpy(to, halves ? static_cast<const void*>(&half) : &value, bytes);
      to += bytes;
    }
    return ref;
  }
  kelp_ref add_vector(const std::vector<float>& data) {
    return add_constant(data, {static_cast<int32_t>(data.size()), 1, 1, 1, 1}, kelp_bias);
  }

  void set_constants(const std::vector<kelp_ref>& refs) {
    for (uint32_t i = 0; i < layer_->consts.count; ++i) {
      kelp_tensor_destroy(net_, element(net_, layer_->consts, i));
    }
    kelp_ref_list_release(net_, &layer_->consts);
    kelp_ref_list_init(net_, &layer_->consts, static_cast<uint32_t>(refs.size()));
    for (uint32_t i = 0; i < refs.size(); ++i) kelp_ref_list_set(net_, &layer_->consts, i, refs[i]);
  }

  // ---- Operators

  template <typename Params>
  Params& params() {
    return layer_params<Params>(net_, ref_);
  }

  template <typename Record>
  Record* add_operator(uint32_t code) {
    auto* record = add_record<Record>(sizeof(Record));
    record->type = kelp_stored_type | code;
    layer_->op = ref_of(record);
    return record;
  }

  static ocl_activation activation(uint32_t code) {
    return {code != kelp_no_activation, code == kelp_fused_relu6 ? 6 : FLT_MAX};
  }

  std::vector<float> slopes(uint32_t code, int32_t channels) const {
    std::vector<float> result =
        code == kelp_fused_prelu ? values(layer_->consts.count - 1) : std::vector<float>();
    result.resize(channels);
    return result;
  }

  static bool has_kernel(const std::string& name) {
    return find_kernel_binary(name + "_image", "_arm64") != nullptr;
  }

  void add_operator() {
    switch (kind_) {
      case kind_input:
        return add_io(0x7c, output());
      case kind_output:
        return add_io(0x7d, input());
      case kind_convolution:
        return add_convolution();
      case kind_deconvolution:
        return add_deconvolution();
      case kind_eltwise:
        return add_eltwise();
      case kind_concat:
        return add_concatenation();
      case kind_resize_bilinear:
        add_operator<ocl_larger_record>(0x11e);
        return;
      default:
        throw refusal{kelp_unsupported};
    }
  }

  void add_io(uint32_t code, const kelp_tensor& tensor) {
    kelp_tensor staging = tensor;
    staging.data = 0;
    add_operator<ocl_io_record>(code)->staging.set(staging);
  }

  // Weights lie in rows of an output channel, those of 1 x 1 kernels in rows of an input
  // channel.
  kelp_ref add_weights(int32_t inputs, int32_t outputs, int32_t kernel_h, int32_t kernel_w,
                       bool by_input) {
    std::vector<float> data = values(0);
    if (!by_input)
      return add_constant(data, {outputs, inputs, kernel_h, kernel_w, 1}, kelp_weights);
    std::vector<float> turned(data.size());
    for (int32_t o = 0; o < outputs; ++o) {
      for (int32_t i = 0; i < inputs; ++i) turned[i * outputs + o] = data[o * inputs + i];
    }
    return add_constant(turned, {inputs, outputs, 1, 1, 1}, kelp_weights);
  }

  void set_window_constants(const kelp_window_params& w, uint32_t activation_code, bool by_input) {
    const int32_t outputs = output().dims.c;
    std::vector<float> bias = w.bias_term ? values(1) : std::vector<float>();
    bias.resize(outputs);
    const std::vector<float> slope = slopes(activation_code, outputs);
    const kelp_ref weights =
        add_weights(input().dims.c / w.group, outputs, w.kernel_h, w.kernel_w, by_input);
    set_constants({weights, add_vector(bias), add_vector(slope)});
  }

  void add_convolution() {
    const kelp_conv_params& p = params<kelp_conv_params>();
    const kelp_window_params& w = p.window;
    const kelp_dims in = input().dims;
    const auto code = static_cast<uint32_t>(p.fused_activation);
    auto* op = add_operator<ocl_convolution_record>(0x7b);
    op->activation = activation(code);
    set_window_constants(w, code, w.kernel_h == 1 && w.kernel_w == 1);
    if (w.group > 1 && w.group == in.c && w.group == output().dims.c) {
      char name[128];
      std::snprintf(name, sizeof name, "depthwise_conv_k%dx%d_s%dx%d_d%dx%d_p%dx%dx%dx%d",
                    w.kernel_h, w.kernel_w, w.stride_h, w.stride_w, w.dilation_h, w.dilation_w,
                    w.pad_left, w.pad_right, w.pad_top, w.pad_bottom);
      op->depthwise = has_kernel(name);
    }
    const bool padded = w.pad_top || w.pad_left || w.pad_bottom || w.pad_right;
    op->padding.tensor.buffer = -1;
    if (!padded || op->depthwise) return;
    op->padding.used = 1;
    op->padding.tensor = own_tensor(input(), {in.n, in.c, w.pad_top + in.h + w.pad_bottom,
                                              w.pad_left + in.w + w.pad_right, in.d});
  }

  void add_deconvolution() {
    const kelp_deconv_params& p = params<kelp_deconv_params>();
    const kelp_window_params& w = p.window;
    const kelp_dims in = input().dims, out = output().dims;
    auto* op = add_operator<ocl_deconvolution_record>(0x114);
    op->activation = activation(p.activation);
    set_window_constants(w, p.activation, false);
    op->padding.tensor.buffer = op->whole.buffer = -1;
    const int32_t whole_h = (in.h - 1) * w.stride_h + (w.kernel_h - 1) * w.dilation_h + 1;
    const int32_t whole_w = (in.w - 1) * w.stride_w + (w.kernel_w - 1) * w.dilation_w + 1;
    ocl_pads& pads = op->output_pads;
    pads = {w.pad_top, w.pad_left, whole_h - w.pad_top - out.h, whole_w - w.pad_left - out.w};
    if (!pads.top && !pads.left) return;  // kernels stop where the output does
    const bool square = w.group == 1 && w.stride_h == 2 && w.stride_w == 2 && w.dilation_h == 1 &&
                        w.dilation_w == 1 && w.kernel_h == w.kernel_w;
    const bool all_ones = pads.top == 1 && pads.left == 1 && pads.bottom == 1 && pads.right == 1;
    if (square && w.kernel_h == 4 && all_ones) return;  // kernels that leave out the border
    if (square && w.kernel_h == 3 && pads.top == 1 && pads.left == 1) return;
    op->is_cropped = 1;
    op->whole = own_tensor(output(), {out.n, out.c, whole_h, whole_w, out.d});
  }

  void add_eltwise() {
    const auto code = static_cast<uint32_t>(params<kelp_eltwise_params>().activation);
    auto* op = add_operator<ocl_eltwise_record>(0x109);
    op->activation = activation(code);
    for (uint32_t i = 0; i < std::size(op->result_buffers); ++i) {
      op->result_buffers[i] =
          i + 2 < layer_->inputs.count ? own_tensor(output(), output().dims).buffer : -1;
    }
    set_constants({add_vector(slopes(code, output().dims.c))});
  }

  void add_concatenation() {
    const auto code = static_cast<uint32_t>(params<kelp_concat_params>().activation);
    auto* op = add_operator<ocl_concatenation_record>(0xc2);
    op->activation = activation(code);
    set_constants({add_vector(slopes(code, output().dims.c))});
  }

  kelp_net* net_;
  std::vector<uint8_t> stored_;  // constants as the layers hold them
  kelp_tensor_lives lives_;
  buffer_plan buffers_;

  // The layer at work:
  uint32_t step_ = 0;
  kelp_ref ref_ = 0;
  kelp_layer* layer_ = nullptr;
  uint32_t kind_ = 0;
};

}  // namespace

uint32_t kelp_ocl_plan(kelp_net* net) {
  try {
    planner(net).run();
    return kelp_ok;
  } catch (const refusal& r) {
    return r.status;
  }
}
