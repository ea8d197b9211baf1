#include "nn/remote/vpu_net.h"

#include <algorithm>
#include <cstdlib>
#include <initializer_list>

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
  image->ops = &QelN_VPU;  // the VPU gets the image as a network that is loaded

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
uint32_t get_count(kelp_net* handle) {
  return side == kelp_side::input ? self(handle)->input_count : self(handle)->output_count;
}

template <kelp_side side>
void set_data(kelp_net* handle, uint32_t index, uint64_t data) {
  if (index >= get_count<side>(handle)) return;
  vpu_net* net = self(handle);
  (side == kelp_side::input ? net->inputs() : net->outputs())[index] = data;
}

// The image, if its inputs and outputs can be read. The VPU may have rewritten it since
// the last look.
kelp_net* image_of(kelp_net* handle) {
  const vpu_net* net = self(handle);
  return image_span(net->image, net->image_bytes).holds_io() ? net->image : nullptr;
}

// What stands in the image is read and set as for the processor.
template <auto side, auto slot, typename... Arguments>
auto in_image(kelp_net* handle, uint32_t index, Arguments... arguments) {
  return (QelN_CPU.*side.*slot)(image_of(handle), index, arguments...);
}

void ask(kelp_vpu_query* query, std::initializer_list<uint8_t> command) {
  std::copy(command.begin(), command.end(), query->command);
  kelp_vpu_run_getinfo(query);
}

uint32_t get_output_dims(kelp_net* handle, uint32_t index, int32_t* dims, uint32_t capacity) {
  if (capacity < 2 || index >= self(handle)->output_count) return 0;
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

template <kelp_side side>
constexpr kelp_io_ops io_ops(decltype(kelp_io_ops::get_dims) get_dims) {
  using io = kelp_io_ops;
  constexpr auto of = side == kelp_side::input ? &kelp_net_ops::inputs : &kelp_net_ops::outputs;
  return {
      .set_data = set_data<side>,
      .set_dims = in_image<of, &io::set_dims>,
      .set_align = in_image<of, &io::set_align>,
      .set_type = in_image<of, &io::set_type>,
      .set_layout = in_image<of, &io::set_layout>,
      .get_scale = in_image<of, &io::get_scale>,
      .get_zero_point = in_image<of, &io::get_zero_point>,
      .get_dims = get_dims,
      .get_type = in_image<of, &io::get_type>,
      .get_layout = in_image<of, &io::get_layout>,
      .get_count = get_count<side>,
  };
}

}  // namespace

constexpr kelp_net_ops QelN_VPU = {
    .create = create,
    .forward = forward,
    .release = release,
    .inputs = io_ops<kelp_side::input>(in_image<&kelp_net_ops::inputs, &kelp_io_ops::get_dims>),
    .outputs = io_ops<kelp_side::output>(get_output_dims),
    .query = query,
    .set_param = set_param,
    .get_version = get_version,
};

const kelp_back_end kelp_vpu_back_end = {
    .key = kelp_device_vpu,
    .net_ops = &QelN_VPU,
    .allocate_image = allocate_image,
    .free_image = free_image,
    .plan = kelp_cpu_plan,  // the device knows the operators by the processor's types
};
