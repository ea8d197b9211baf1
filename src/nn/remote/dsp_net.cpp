/*
 * Runs a whole network on the DSP behind the runtime's table of network operations. create takes
 * two copies of the descriptors out of the image, sends the image and weights over and keeps the
 * DSP's number for the network. Setters edit the first copy on the host, and the DSP sees the
 * edits when a shape exchange or forward sends the descriptors. The second copy keeps what the
 * image said, plus the caller's data addresses: exchange_shapes restores addresses from it, and
 * run reads there which outputs can be widened. release ends both halves.
 */
#include "nn/remote/dsp_net.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <type_traits>

#include "nn/core/device.h"
#include "nn/core/options.h"
#include "nn/cpu/environment.h"
#include "nn/remote/image_check.h"

// create names the back end before its definition at the end. A const object also stays private to
// its file unless a declaration with extern comes first.
extern const kelp_back_end kelp_dsp_back_end;

namespace {

// Holds only for handles that create made. Code that knows just kelp_net still finds ops, since
// both structs have it at the same offset.
kelp_rpc_net* self(kelp_net* handle) { return reinterpret_cast<kelp_rpc_net*>(handle); }

// The descriptor of an input or output; null when there is none of that index.
template <kelp_side side>
kelp_rpc_tensor_desc* find_desc(kelp_net* handle, uint32_t index) {
  const kelp_rpc_net* net = self(handle);
  if constexpr (side == kelp_side::input) {
    return index < net->input_count ? &net->descs[index] : nullptr;
  } else {
    // Outputs follow the inputs in one array: with 2 inputs, output 1 is descs[3].
    return index < net->output_count ? &net->descs[net->input_count + index] : nullptr;
  }
}

// Up to `count` values, until the first below 1.
template <typename From, typename To>
void copy_positive(const From* from, int count, To* to) {
  // Values behind the stop keep what the target held: {2, 8, 0, 4} changes the first two and
  // leaves the rest. So a zero can't be written this way, neither as a size nor as an alignment.
  for (int i = 0; i < count && static_cast<int32_t>(from[i]) >= 1; ++i) {
    to[i] = static_cast<To>(from[i]);
  }
}

kelp_rpc_tensor_desc describe(const kelp_binding& user, float scale, int32_t zero_point) {
  // Starts from zero, so axes and alignments that the image leaves open stay 0.
  kelp_rpc_tensor_desc desc = {};
  copy_positive(std::bit_cast<std::array<int32_t, 5>>(user.dims).data(), 5, desc.dims);
  copy_positive(user.align, 4, desc.align);
  desc.dtype = user.dtype;
  desc.layout = user.layout;
  desc.scale = scale;
  desc.zero_point = zero_point;
  return desc;
}

// Must run while the image is still there, as layers and tensors are looked up inside it. The
// order, inputs and then outputs, is the one that find_desc counts on.
void describe_all(kelp_net* image, kelp_rpc_net* net) {
  kelp_rpc_tensor_desc* next = net->descs;
  for (uint32_t i = 0; i < net->input_count; ++i) {
    const auto* layer = object_at<kelp_input_layer>(image, element(image, image->inputs, i));
    *next++ = describe(layer->user, layer->scale, layer->zero_point);
  }
  for (uint32_t i = 0; i < net->output_count; ++i) {
    const auto* layer = object_at<kelp_output_layer>(image, element(image, image->outputs, i));
    // An output's scale and zero point are those of the tensor that its layer reads.
    const kelp_tensor* tensor = tensor_at(image, layer->layer.inputs, 0);
    *next++ = describe(layer->user, tensor->scale, tensor->zero_point);
  }
  std::copy(net->descs, next, net->native_descs);
}

// Frees both copies of the descriptors, which share one block. The context stays, as it is the
// caller's.
void destroy(kelp_rpc_net* net) {
  std::free(net->descs);
  delete net;
}

// On success the image is freed here and the caller must not touch it again; after any failure it
// remains the caller's. The weights aren't freed in either case.
uint32_t create(kelp_net** handle, kelp_net* image, uint32_t image_bytes, const void* weights,
                uint32_t weights_bytes, void* workspace, uint32_t work_size, const kelp_options*) {
  *handle = nullptr;
  // The DSP has a workspace of its own.
  if (workspace || !image_span(image, image_bytes).holds_io()) return kelp_bad_argument;

  // The braces zero every field, so destroy can run before descs has a block, and the network
  // starts idle and without a context.
  auto* net = new (std::nothrow) kelp_rpc_net{};
  if (!net) return kelp_no_memory;
  net->ops = &QelN_RPC_HVX;
  net->input_count = image->inputs.count;
  net->output_count = image->outputs.count;
  // The DSP wants them on a 128-byte boundary.
  const size_t count = size_t{net->input_count} + net->output_count;
  // Two descriptors of 64 bytes for each input or output make the size a multiple of 128, as
  // aligned_alloc wants: 3 of them take 384 bytes. At least one pair is allocated, so that a size
  // of 0 doesn't come up.
  const size_t bytes = std::max<size_t>(count, 1) * 2 * sizeof(kelp_rpc_tensor_desc);
  net->descs = static_cast<kelp_rpc_tensor_desc*>(std::aligned_alloc(128, bytes));
  if (!net->descs) {
    destroy(net);
    return kelp_no_memory;
  }
  net->native_descs = net->descs + count;
  describe_all(image, net);

  const kelp_rpc_create_record record = {image_bytes, weights_bytes, work_size};
  const remote_buffer buffers[] = {{image, image_bytes},
                                   {const_cast<void*>(weights), weights_bytes}};
  kelp_rpc_create_answer answer = {};
  const int result = kelp_rpc_call(rpc_create, &record, buffers, {}, &answer);
  if (result) {
    destroy(net);
    return static_cast<uint32_t>(result);
  }
  net->remote_net = answer.remote_net;
  *handle = reinterpret_cast<kelp_net*>(net);
  kelp_free_image(kelp_dsp_back_end, image);  // the DSP has it
  return kelp_ok;
}

// The host's half goes even when the DSP reports a failure, so the handle is dead after this call
// whatever it returns.
uint32_t release(kelp_net* handle) {
  if (!handle) return kelp_ok;
  kelp_rpc_net* net = self(handle);
  const kelp_rpc_net_record record = {net->remote_net, {}};
  const int result = kelp_rpc_call(rpc_release, &record);
  destroy(net);
  return static_cast<uint32_t>(result);
}

// The smallest method that has room for a network's buffers.
kelp_rpc_method_id forward_method(uint32_t inputs, uint32_t outputs) {
  // Tried from small to large: 2 inputs with 1 output take 4_4, 3 with 10 take 4_12, and 5 with 9
  // find nothing. None of the methods takes more than 16 buffers in total, which run relies on.
  if (inputs == 1 && outputs == 1) return rpc_forward_1_1;
  if (inputs <= 4 && outputs <= 4) return rpc_forward_4_4;
  if (inputs <= 8 && outputs <= 8) return rpc_forward_8_8;
  if (inputs <= 4 && outputs <= 12) return rpc_forward_4_12;
  return rpc_no_method;
}

// Turns an output's quantised bytes into floats. The DSP has left them in the last
// quarter of each row, so that reading stays ahead of writing.
void widen(const kelp_rpc_tensor_desc& desc) {
  // Works in blocks of 16 that are copied out before anything is written. With 20 elements the row
  // has 80 bytes and the codes sit in 60 to 79. The first block reads 60 to 75 and writes 0 to 63;
  // the second reads 76 to 79 and writes 64 to 79.
  constexpr int64_t step = 16;
  const int64_t count = kelp_rpc_item_elems(desc);
  // Multiplied out once for scale * (code - zero_point): with scale 0.5 and zero point 128, code
  // 130 becomes 65 - 64 = 1.
  const float offset = desc.scale * static_cast<float>(desc.zero_point);
  auto* row = reinterpret_cast<uint8_t*>(desc.data);
  for (int32_t r = 0; r < desc.dims[0]; ++r, row += 4 * count) {
    for (int64_t k = 0; k < count; k += step) {
      const auto taken = static_cast<size_t>(std::min(step, count - k));
      // Zeros fill a short last block, because the loop below converts 16 values regardless. Only
      // the taken ones are written back.
      uint8_t codes[step] = {};
      float values[step];
      std::memcpy(codes, row + 3 * count + k, taken);
      for (int i = 0; i < step; ++i) values[i] = desc.scale * codes[i] - offset;
      std::memcpy(row + 4 * k, values, 4 * taken);
    }
  }
}

uint32_t run(const kelp_rpc_net* net) {
  const kelp_rpc_method_id method = forward_method(net->input_count, net->output_count);
  if (method == rpc_no_method) return kelp_unsupported;
  const std::span<const kelp_rpc_tensor_desc> descs = net->all_descs();
  // Enough for 8 and 8 or 4 and 12, the most that forward_method lets through.
  remote_buffer buffers[16];
  // A tensor without an address travels as an empty buffer, whatever its dims say.
  std::transform(descs.begin(), descs.end(), buffers, [](const kelp_rpc_tensor_desc& desc) {
    return remote_buffer{reinterpret_cast<void*>(desc.data),
                         desc.data ? kelp_rpc_tensor_bytes(desc) : 0};
  });
  const int result = kelp_rpc_forward(method, net->remote_net, descs, {buffers, net->input_count},
                                      {buffers + net->input_count, net->output_count});
  if (result) return static_cast<uint32_t>(result);
  for (size_t i = net->input_count; i < descs.size(); ++i) {
    // The caller asked for floats where the image may have bytes. The buffer was sized for floats
    // by the changed type, so there is room to widen in place. Other types of the image can't be
    // converted, which shows only after the DSP has run.
    if (descs[i].dtype != kelp_f32) continue;
    if (net->native_descs[i].dtype != kelp_u8) return kelp_unsupported;
    if (descs[i].data) widen(descs[i]);
  }
  return kelp_ok;
}

uint32_t forward(kelp_net* handle, const kelp_options* options) {
  if (options && options->mode != 0) return kelp_unsupported;
  kelp_rpc_net* net = self(handle);
  // The exchange reads and sets the flag in one step, so two threads can't both find it 0. The
  // loser returns at once and leaves the flag to the thread that runs.
  if (net->busy.exchange(1)) {
    std::puts("QelN_RPC_HVX_forward: net is used in another thread");
    return kelp_busy;
  }
  const uint32_t status = run(net);
  net->busy = 0;
  return status;
}

// Lets the DSP bring all shapes in line with each other. It fills in addresses of its own,
// which are of no use here.
int exchange_shapes(const kelp_rpc_net* net) {
  const std::span<kelp_rpc_tensor_desc> descs = net->all_descs();
  const auto count = static_cast<uint32_t>(descs.size());
  // The same block goes in and comes back, so the DSP's shapes replace the host's in place and
  // pointers into descs stay good.
  const remote_buffer buffer[] = {{descs.data(), descs.size_bytes()}};
  const kelp_rpc_net_record record = {net->remote_net, {count, count}};
  const int result = kelp_rpc_call(rpc_shapes, &record, buffer, buffer);
  // Runs after a failed call too. The addresses come from the second copy, which set_data keeps up
  // to date.
  for (uint32_t i = 0; i < count; ++i) descs[i].data = net->native_descs[i].data;
  return result;
}

// Writes the address to both copies; with the first alone, the next shape exchange would bring the
// old one back.
template <kelp_side side>
void set_data(kelp_net* handle, uint32_t index, uint64_t data) {
  kelp_rpc_tensor_desc* desc = find_desc<side>(handle, index);
  if (!desc) return;
  desc->data = data;
  const kelp_rpc_net* net = self(handle);
  net->native_descs[desc - net->descs].data = data;
}

template <kelp_side side>
void set_dims(kelp_net* handle, uint32_t index, const int32_t* dims) {
  if (kelp_rpc_tensor_desc* desc = find_desc<side>(handle, index)) {
    // The layout in force now decides how many values are read, so a change to a layout with five
    // axes has to come before its dims.
    copy_positive(dims, has_five_axes(desc->layout) ? 5 : 4, desc->dims);
  }
  // The interface has no result for this; kelp_rpc_last_status tells.
  if (side == kelp_side::input) exchange_shapes(self(handle));
}

template <kelp_side side>
void set_align(kelp_net* handle, uint32_t index, const int32_t* align) {
  if (kelp_rpc_tensor_desc* desc = find_desc<side>(handle, index)) {
    copy_positive(align, 4, desc->align);
  }
}

template <kelp_side side, auto field>
void set(kelp_net* handle, uint32_t index, uint32_t value) {
  if (kelp_rpc_tensor_desc* desc = find_desc<side>(handle, index)) desc->*field = value;
}

// The member pointer picks the field, so one template makes all these getters. For a missing index
// `otherwise` is cast to the field's type: scale gives 1.0, the type UINT32_MAX.
template <kelp_side side, auto field, auto otherwise>
auto get(kelp_net* handle, uint32_t index) {
  const kelp_rpc_tensor_desc* desc = find_desc<side>(handle, index);
  using value = std::decay_t<decltype(desc->*field)>;
  return desc ? desc->*field : static_cast<value>(otherwise);
}

template <kelp_side side>
uint32_t get_dims(kelp_net* handle, uint32_t index, int32_t* dims, uint32_t capacity) {
  const kelp_rpc_tensor_desc* desc = find_desc<side>(handle, index);
  // Output shapes follow from the inputs, so the DSP is asked each time; input shapes are read
  // from the host's copy. A failed exchange gives 0, just like a missing index.
  if (!desc || (side == kelp_side::output && exchange_shapes(self(handle)))) return 0;
  kelp_binding binding = {};
  binding.dims = std::bit_cast<kelp_dims>(desc->dims);
  return kelp_get_dims(binding, dims, capacity);
}

template <kelp_side side>
uint32_t get_count(kelp_net* handle) {
  return side == kelp_side::input ? self(handle)->input_count : self(handle)->output_count;
}

// `length_word` is an element type: its low four bits are the value's bytes.
void set_param(kelp_net* handle, uint32_t key, const void* value, uint32_t length_word) {
  kelp_rpc_param_record record = {self(handle)->remote_net, key, 0, 0, length_word, 0};
  // Copies at most the 8 bytes that the record has. A shorter value, say of 4 bytes, leaves the
  // others 0.
  std::memcpy(&record.value, value, std::min(element_bytes(length_word), 8u));
  kelp_rpc_call(rpc_set_param, &record);
}

uint32_t context_setup(kelp_net* handle, void* context, uint64_t bytes) {
  kelp_rpc_net* net = self(handle);
  const auto length = static_cast<uint32_t>(bytes);
  const remote_buffer buffer[] = {{context, length}};
  const kelp_rpc_net_record record = {net->remote_net, {length}};
  const int result = kelp_rpc_call(rpc_context_setup, &record, buffer);
  // Remembered only once the DSP has accepted it; after a failure the network keeps the block it
  // had before.
  if (result == 0) {
    net->context = static_cast<uint8_t*>(context);
    net->context_bytes = length;
  }
  return static_cast<uint32_t>(result);
}

uint32_t set_context_flag(kelp_net* handle, uint32_t value) {
  const kelp_rpc_net_record record = {self(handle)->remote_net, {value}};
  return static_cast<uint32_t>(kelp_rpc_call(rpc_set_context_flag, &record));
}

uint32_t query(const kelp_net*, uint32_t) { return kelp_unsupported; }

template <kelp_side side>
constexpr kelp_io_ops io_ops() {
  using desc = kelp_rpc_tensor_desc;
  return {
      .set_data = set_data<side>,
      .set_dims = set_dims<side>,
      .set_align = set_align<side>,
      .set_type = set<side, &desc::dtype>,
      .set_layout = set<side, &desc::layout>,
      .get_scale = get<side, &desc::scale, 1>,
      .get_zero_point = get<side, &desc::zero_point, 0>,
      .get_dims = get_dims<side>,
      .get_type = get<side, &desc::dtype, UINT32_MAX>,
      .get_layout = get<side, &desc::layout, UINT32_MAX>,
      .get_count = get_count<side>,
  };
}

}  // namespace

// create puts the address of this table into each network, and calls through a handle find the
// functions above by it.
constexpr kelp_net_ops QelN_RPC_HVX = {
    .create = create,
    .forward = forward,
    .release = release,
    .inputs = io_ops<kelp_side::input>(),
    .outputs = io_ops<kelp_side::output>(),
    .query = query,
    .set_param = set_param,
    .context_setup = context_setup,
    .context_exchange = QelN_RPC_HVX_context_exchange,
    .set_context_flag = set_context_flag,
};

const kelp_back_end kelp_dsp_back_end = {
    .key = kelp_device_dsp,
    .net_ops = &QelN_RPC_HVX,
    .plan = kelp_cpu_plan,  // the device knows the operators by the processor's types
};
