#include "nn/remote/vpu_net.h"

#include <algorithm>
#include <cstdlib>
#include <initializer_list>
#include <type_traits>

#include "nn/core/device.h"
#include "nn/cpu/environment.h"
#include "nn/remote/image_check.h"
#include "nn/remote/shared_memory.h"
#include "nn/remote/vpu_requests.h"

extern const kelp_back_end kelp_vpu_back_end;

namespace {

// What callers hold in place of a network. The addresses of the bound inputs and then
// outputs follow it.
struct vpu_net {
  uint64_t reserved;
  const kelp_net_ops* ops;
  kelp_net* image;
  uint32_t image_bytes;
  uint32_t input_count, output_count;
  uint64_t weights, workspace;

  uint64_t* inputs() { return reinterpret_cast<uint64_t*>(this + 1); }
  uint64_t* outputs() { return inputs() + input_count; }
};
static_assert(offsetof(vpu_net, ops) == offsetof(kelp_net, ops));

vpu_net* self(kelp_net* handle) { return reinterpret_cast<vpu_net*>(handle); }

uint64_t address(const void* data) { return reinterpret_cast<uint64_t>(data); }

// The VPU reads and writes the image in place. Without shared memory it gets none, and
// answers so.
void* allocate_image(uint32_t bytes) {
  const uint64_t shared = dsp_alloc(bytes);
  return shared ? reinterpret_cast<void*>(shared) : std::malloc(bytes);
}
void free_image(void* image) {
  if (dsp_mem_is_registered(address(image))) {
    dsp_free(address(image));
  } else {
    std::free(image);
  }
}

kelp_vpu_buffer_entry entry(uint64_t start) { return {0, 0, start, dsp_mem_size(start), 0}; }

uint32_t create(kelp_net** handle, kelp_net* image, uint32_t image_bytes, const void* weights,
                uint32_t weights_bytes, void* workspace, uint32_t work_size, const kelp_options*) {
  *handle = nullptr;
  if (!workspace || !image_span(image, image_bytes).holds_io()) return kelp_bad_argument;
  const size_t buffers = size_t{image->inputs.count} + image->outputs.count;
  auto* net = static_cast<vpu_net*>(std::calloc(1, sizeof(vpu_net) + buffers * sizeof(uint64_t)));
  if (!net) return kelp_no_memory;
  *net = {0,
          &QelN_VPU,
          image,
          image_bytes,
          image->inputs.count,
          image->outputs.count,
          address(weights),
          address(workspace)};
  *handle = reinterpret_cast<kelp_net*>(net);

  const auto shared = [](uint64_t start, uint32_t bytes) {
    return kelp_vpu_buffer_entry{dsp_mem_fd(start), 0, start, bytes, 0};
  };
  kelp_vpu_load_record record = {shared(address(image), image_bytes),
                                 shared(net->weights, weights_bytes),
                                 shared(net->workspace, work_size)};
  kelp_vpu_run_load(&record);
  return record.status;
}

uint32_t forward(kelp_net* handle, const kelp_options*) {
  vpu_net* net = self(handle);
  if (std::max(net->input_count, net->output_count) > kelp_vpu_max_buffers) {
    return kelp_vpu_not_done;
  }
  kelp_vpu_request request = {};
  request.image = entry(address(net->image));
  request.weights = entry(net->weights);
  request.workspace = entry(net->workspace);
  request.input_count = net->input_count;
  request.output_count = net->output_count;
  std::transform(net->inputs(), net->outputs(), request.inputs, entry);
  std::transform(net->outputs(), net->outputs() + net->output_count, request.outputs, entry);
  kelp_vpu_run_forward(&request);
  return request.status;
}

uint32_t release(kelp_net* handle) {
  free_image(self(handle)->image);
  std::free(handle);
  return kelp_ok;
}

template <kelp_side side>
void set_data(kelp_net* handle, uint32_t index, uint64_t data) {
  vpu_net* net = self(handle);
  const bool is_input = side == kelp_side::input;
  if (index >= (is_input ? net->input_count : net->output_count)) return;
  (is_input ? net->inputs() : net->outputs())[index] = data;
}

// The image, if its inputs and outputs can be read. The VPU may have rewritten it since
// the last look.
kelp_net* image_of(kelp_net* handle) {
  const vpu_net* net = self(handle);
  return image_span(net->image, net->image_bytes).holds_io() ? net->image : nullptr;
}

template <kelp_side side, auto set>
void setter(kelp_net* handle, uint32_t index, auto value) {
  if (kelp_net* image = image_of(handle)) set(image, side, index, value);
}

template <auto field, auto otherwise, typename Record>
auto field_of(const Record* record) {
  using value = std::decay_t<decltype(record->*field)>;
  return record ? record->*field : static_cast<value>(otherwise);
}

template <kelp_side side>
kelp_binding* find_binding(kelp_net* handle, uint32_t index) {
  kelp_net* image = image_of(handle);
  return image ? kelp_find_binding(image, side, index) : nullptr;
}

template <kelp_side side, auto field>
uint32_t get(kelp_net* handle, uint32_t index) {
  return field_of<field, UINT32_MAX>(find_binding<side>(handle, index));
}

// An input's scale and zero point are its layer's, an output's those of its tensor.
template <auto field, auto otherwise>
auto get_of_input(kelp_net* handle, uint32_t index) {
  kelp_net* image = image_of(handle);
  const kelp_ref layer = image ? kelp_net_input_layer(image, index) : 0;
  return field_of<field, otherwise>(layer ? object_at<kelp_input_layer>(image, layer) : nullptr);
}
template <auto field, auto otherwise>
auto get_of_output(kelp_net* handle, uint32_t index) {
  kelp_net* image = image_of(handle);
  return field_of<field, otherwise>(image ? kelp_find_io_tensor(image, kelp_side::output, index)
                                          : nullptr);
}

uint32_t get_input_dims(kelp_net* handle, uint32_t index, int32_t* dims, uint32_t capacity) {
  const kelp_binding* user = find_binding<kelp_side::input>(handle, index);
  return user ? kelp_get_dims(*user, dims, capacity) : 0;
}

void ask(kelp_vpu_query* query, std::initializer_list<uint8_t> command) {
  std::copy(command.begin(), command.end(), query->command);
  kelp_vpu_run_getinfo(query);
}

uint32_t get_output_dims(kelp_net* handle, uint32_t index, int32_t* dims, uint32_t capacity) {
  if (capacity < 2) return 0;
  const kelp_vpu_buffer_entry image = entry(address(self(handle)->image));
  kelp_vpu_query query = {};
  query.image = image.address;
  query.image_bytes = image.bytes;
  ask(&query, {28, 1, static_cast<uint8_t>(index)});
  const uint32_t rank = std::min({query.answer_word, capacity, uint32_t{std::size(query.answer)}});
  if (rank == 0 || !dims) return rank;
  std::copy_n(query.answer, rank, dims);
  if (rank < capacity) dims[rank] = 0;
  return rank;
}

template <auto count>
uint32_t get_count(kelp_net* handle) {
  return self(handle)->*count;
}

uint32_t query(const kelp_net* header, uint32_t key) { return QelN_CPU.query(header, key); }

void set_param(kelp_net* handle, uint32_t key, const void* value, uint32_t dtype) {
  kelp_net* image = self(handle)->image;
  const image_span span(image, self(handle)->image_bytes);
  if (!span.holds_array(image->param_keys) || !span.holds_array(image->param_values)) return;
  const kelp_ref place = kelp_net_param_ref(image, key);
  if (span.holds(place, sizeof(uint32_t))) kelp_net_set_param(image, key, value, dtype);
}

uint32_t get_version(uint32_t version[4]) {
  kelp_vpu_query query = {};
  query.answer_word = kelp_unsupported;
  ask(&query, {20, 2});
  std::copy_n(query.answer, 4, version);
  return kelp_ok;
}

constexpr kelp_side in = kelp_side::input, out = kelp_side::output;

constexpr kelp_net_ops make_ops() {
  kelp_net_ops ops = {};
  ops.create = create;
  ops.forward = forward;
  ops.release = release;
  ops.set_input_data = set_data<in>;
  ops.set_input_dims = setter<in, kelp_set_dims>;
  ops.set_input_align = setter<in, kelp_set_align>;
  ops.set_input_type = setter<in, kelp_set_type>;
  ops.set_input_layout = setter<in, kelp_set_layout>;
  ops.get_input_scale = get_of_input<&kelp_input_layer::scale, 1>;
  ops.get_input_zero_point = get_of_input<&kelp_input_layer::zero_point, 0>;
  ops.get_input_dims = get_input_dims;
  ops.get_input_type = get<in, &kelp_binding::dtype>;
  ops.get_input_layout = get<in, &kelp_binding::layout>;
  ops.get_input_count = get_count<&vpu_net::input_count>;
  ops.set_output_data = set_data<out>;
  ops.set_output_dims = setter<out, kelp_set_dims>;
  ops.set_output_align = setter<out, kelp_set_align>;
  ops.set_output_type = setter<out, kelp_set_type>;
  ops.set_output_layout = setter<out, kelp_set_layout>;
  ops.get_output_scale = get_of_output<&kelp_tensor::scale, 1>;
  ops.get_output_zero_point = get_of_output<&kelp_tensor::zero_point, 0>;
  ops.get_output_dims = get_output_dims;
  ops.get_output_type = get<out, &kelp_binding::dtype>;
  ops.get_output_layout = get<out, &kelp_binding::layout>;
  ops.get_output_count = get_count<&vpu_net::output_count>;
  ops.query = query;
  ops.set_param = set_param;
  ops.get_version = get_version;
  return ops;
}

}  // namespace

constexpr kelp_net_ops QelN_VPU = make_ops();

const kelp_back_end kelp_vpu_back_end = {
    .key = kelp_device_vpu,
    .net_ops = &QelN_VPU,
    .device_ops = nullptr,
    .types = {},
    .allocate_image = allocate_image,
    .free_image = free_image,
    .place_workspace = nullptr,
    .check = nullptr,
    .check_shapes = nullptr,
    .plan = kelp_cpu_plan,  // the device knows the operators by the processor's types
};
