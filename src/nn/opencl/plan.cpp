/*
 * Rewrites a network in place for an OpenCL device, one layer after the other: outputs get places
 * in shared buffers, and constants are stored anew in the type the layer computes in. The
 * constructor saves the old constants and empties their pool. After that, each next_layer places
 * the outputs, and the caller adds what the layer's operator needs, reading old constants before
 * set_constants replaces them. create_environment comes last, when no buffer can grow any more.
 * Whatever can't be planned is thrown as an ocl_refusal.
 */
#include "nn/opencl/plan.h"

#include <algorithm>
#include <cstring>

#include "nn/core/arena.h"
#include "nn/core/device.h"
#include "nn/core/half.h"
#include "nn/core/image_layouts.h"

namespace {

constexpr uint32_t environment_code = 0x82;
constexpr uint32_t max_planes = 2048;  // of a 3-D image
// A kelp_ref counts bytes from the start of the network, so the offset of a member serves as one.
constexpr kelp_ref const_pool = offsetof(kelp_net, const_pool);

// As far apart as texels need it.
void set_extents(kelp_tensor* tensor) {
  const kelp_dims& d = tensor->dims;
  // An upper bound for the rounded extents, as w + 3 is never less than w rounded up to 4: 5 x 6
  // counts as 8 * 9 = 72 where 8 * 8 = 64 are used. The loop stops multiplying once the limit is
  // passed, so large extents don't overflow 64 bits either.
  int64_t elements = (int64_t{d.w} + 3) * (int64_t{d.h} + 3);
  for (const int32_t extent : {d.n, d.c, d.d}) {
    if (elements <= INT32_MAX) elements *= extent;
  }
  // Kernels count them in 32 bits.
  if (std::min({d.n, d.c, d.h, d.w, d.d}) < 1 || elements > INT32_MAX) {
    throw ocl_refusal{kelp_unsupported};
  }
  // Such layouts take two planes for each image, whatever c says.
  const bool frames = has_chroma_pairs(tensor->layout);
  tensor->align[0] = round_up4(d.w);
  tensor->align[1] = round_up4(d.h);
  tensor->align[2] = round_up4(frames ? 2 * d.n : d.n * d.c * d.d);
}

}  // namespace

// Picks the free buffer of the same type that has to grow least, or makes a new one. Calls must
// come in the order of the steps, since a buffer remembers only its latest use. The result is an
// index, because pointers into the vector end when it grows.
int32_t ocl_buffer_plan::place(const kelp_tensor& tensor, uint32_t first_use, uint32_t last_use) {
  const uint32_t wanted[3] = {tensor.align[0], tensor.align[1], tensor.align[2]};
  if (wanted[2] > max_planes) throw ocl_refusal{kelp_unsupported};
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
    // Strictly before: what a step still reads can't share with what it writes, nor can two
    // tensors used in the same step share with each other.
    const bool usable = b.last_use < first_use && b.dtype == tensor.dtype;
    if (usable && (!best || growth(b) < growth(*best))) best = &b;
  }
  // Growing must cost less than a new buffer. An 8 x 8 x 4 buffer would become 16 x 8 x 4 for a
  // tensor of 16 x 4 x 4; that adds 256 elements, as many as the tensor has, so it gets its own.
  if (!best || growth(*best) >= uint64_t{wanted[0]} * wanted[1] * wanted[2]) {
    best = &buffers_.emplace_back(buffer{tensor.dtype, {}, 0});
  }
  for (int i = 0; i < 3; ++i) best->extents[i] = std::max(best->extents[i], wanted[i]);
  best->last_use = last_use;
  return static_cast<int32_t>(best - buffers_.data());
}

ocl_plan::ocl_plan(kelp_net* net) : net_(net), lives_(net) {
  // The constants are laid out anew, in the same place.
  auto* free = object_at<kelp_free_block>(net, net->const_pool.entries);
  const auto* stored = reinterpret_cast<const uint8_t*>(net->const_base);
  stored_.resize(free->offset);
  // Positions stay the same, so the data offset of an old tensor finds its values in stored_ even
  // after the pool is overwritten. This takes all constants to lie before the free block.
  std::copy(stored + 8, stored + free->offset, stored_.begin() + 8);  // offsets start at 8
  *free = {constants_start, free->size + free->offset - constants_start};
}

bool ocl_plan::next_layer() {
  // step_ starts at UINT32_MAX and wraps to 0 for the first layer.
  if (++step_ == lives_.layers().size()) {
    layer_ = nullptr;
    return false;
  }
  ref_ = lives_.layers()[step_];
  layer_ = object_at<kelp_layer>(net_, ref_);
  kind_ = type_of<kelp_layer_type>(net_, ref_)->kind;
  for (uint32_t i = 0; i < layer_->outputs.count; ++i) {
    const kelp_ref ref = element(net_, layer_->outputs, i);
    auto* tensor = object_at<kelp_tensor>(net_, ref);
    set_extents(tensor);
    // One more than the buffer's number, which keeps 0 for tensors without a place.
    tensor->data = buffers_.place(*tensor, step_, lives_.last_use(ref)) + 1;
  }
  return true;
}

void ocl_plan::drop_operator() {
  // No layer is at work before the first or behind the last, and then no operator is dropped.
  if (layer_) layer_->op = 0;
}

uint32_t ocl_plan::operator_code() const {
  const uint32_t code = kelp_find_op(kelp_ocl_back_end, kind_, kelp_serves_floats);
  if (!code) throw ocl_refusal{kelp_unsupported};
  return code;
}

const kelp_tensor& ocl_plan::find(const kelp_ref_list& list, uint32_t i) const {
  const kelp_tensor* tensor = tensor_at(net_, list, i);
  if (!tensor) throw ocl_refusal{kelp_bad_argument};
  return *tensor;
}

kelp_ref ocl_plan::add_record(uint32_t bytes) {
  const kelp_ref ref = kelp_arena_alloc(net_, bytes);
  if (!ref) throw ocl_refusal{kelp_no_memory};
  // Arena memory isn't taken to be clear; fields that a caller leaves alone must read as 0.
  std::memset(object_at<char>(net_, ref), 0, bytes);
  return ref;
}

// The record must lie inside the network's own block, or the distance means nothing.
kelp_ref ocl_plan::ref_of(const void* record) const {
  return static_cast<kelp_ref>(static_cast<const char*>(record) -
                               reinterpret_cast<const char*>(net_));
}

void ocl_plan::create_environment() {
  const auto& buffers = buffers_.buffers();
  const auto size = static_cast<uint32_t>(buffers.size());
  net_->env = add_record(sizeof(kelp_ocl_env));
  auto* env = object_at<kelp_ocl_env>(net_, net_->env);
  env->type = kelp_stored_type | environment_code;
  kelp_u32_array_init(net_, &env->numbers, size);
  kelp_u32_array_init(net_, &env->buffers, size);
  // Index i is the number that place gave out, so the order must not change here.
  for (uint32_t i = 0; i < size; ++i) {
    const kelp_ref number = add_record(sizeof(kelp_ocl_env_number));
    object_at<kelp_ocl_env_number>(net_, number)->buffer = i;
    const kelp_ref buffer = add_record(sizeof(kelp_ocl_env_buffer));
    kelp_tensor& tensor = object_at<kelp_ocl_env_buffer>(net_, buffer)->tensor;
    tensor.dtype = buffers[i].dtype;
    tensor.layout = kelp_planar;
    std::copy_n(buffers[i].extents, 3, tensor.align);
    kelp_u32_array_insert(net_, &env->numbers, i, number);
    kelp_u32_array_insert(net_, &env->buffers, i, buffer);
  }
  net_->work_size = 0;
}

kelp_tensor ocl_plan::private_tensor(const kelp_dims& dims, uint32_t layout) const {
  kelp_tensor tensor = output();
  // The copy of the output brings its type along, but its place in the buffers must not come too.
  tensor.data = 0;
  tensor.layout = layout;
  tensor.dims = dims;
  set_extents(&tensor);
  return tensor;
}

ocl_own_tensor ocl_plan::own_tensor(const kelp_dims& dims) {
  const kelp_tensor tensor = private_tensor(dims, output().layout);
  ocl_own_tensor own;
  own.record.set(tensor);
  // Lives for this step alone: later layers may reuse the buffer, but the outputs of this one, if
  // they live on, and its other own tensors may not.
  own.buffer = buffers_.place(tensor, step_, step_);
  return own;
}

std::vector<float> ocl_plan::values(uint32_t i) const {
  const kelp_tensor* tensor = tensor_at(net_, layer_->consts, i);
  if (!tensor) return {};
  if (tensor->dtype != kelp_f32) throw ocl_refusal{kelp_unsupported};
  const kelp_dims& d = tensor->dims;
  std::vector<float> result(size_t(d.n) * d.c * d.h * d.w * d.d);
  // Reads the saved bytes and not the pool, where new constants may lie by now. Call it before
  // set_constants, whose tensors have offsets that mean the new pool.
  std::memcpy(result.data(), stored_.data() + tensor->data, result.size() * sizeof(float));
  return result;
}

kelp_tensor* ocl_plan::add_constant(const std::vector<float>& data, const kelp_dims& dims,
                                    uint32_t layout) {
  const kelp_ref ref = kelp_tensor_create(net_);
  if (!ref) throw ocl_refusal{kelp_no_memory};
  auto* tensor = object_at<kelp_tensor>(net_, ref);
  // The output's type decides for all constants of the layer; 3 values take 6 bytes as halves and
  // 12 as floats.
  const bool halves = output().dtype == kelp_f16;
  const uint32_t bytes = halves ? sizeof(uint16_t) : sizeof(float);
  tensor->dims = dims;
  tensor->layout = layout;
  tensor->dtype = halves ? kelp_f16 : kelp_f32;
  tensor->data = kelp_pool_alloc(net_, const_pool, static_cast<uint32_t>(data.size()) * bytes);
  if (!tensor->data) throw ocl_refusal{kelp_no_memory};
  auto* to = reinterpret_cast<uint8_t*>(net_->const_base + tensor->data);
  for (const float value : data) {
    const uint16_t half = kelp_f32_to_f16(value);
    std::memcpy(to, halves ? static_cast<const void*>(&half) : &value, bytes);
    to += bytes;
  }
  return tensor;
}

kelp_ref ocl_plan::add_weights(const std::vector<float>& data, const kelp_dims& dims) {
  return ref_of(add_constant(data, dims, kelp_weights));
}

kelp_ref ocl_plan::add_list(const std::vector<float>& data) {
  return ref_of(add_constant(data, {static_cast<int32_t>(data.size()), 1, 1, 1, 1}, kelp_bias));
}

// Kernels may read whole texels of them.
kelp_ref ocl_plan::add_vector(const std::vector<float>& data) {
  // Fills up with zeros, and the stored length is the padded one: 5 values become 8. Where the
  // true count matters, add_list keeps it.
  std::vector<float> padded = data;
  padded.resize(round_up4(static_cast<int32_t>(data.size())));
  return add_list(padded);
}

// Copies row by row and leaves zeros in the gaps. A plane of 5 x 2 becomes rows of 8 and 4 of
// them, so element 5, the start of the second row, moves to 8, and the next plane starts at 32
// instead of 10.
std::vector<float> ocl_plan::spread(const std::vector<float>& data, const kelp_dims& dims) {
  const int32_t row = round_up4(dims.w), rows = round_up4(dims.h);
  const int32_t planes = dims.n * dims.c * dims.d;
  std::vector<float> result(size_t(planes) * rows * row);
  for (int32_t plane = 0; plane < planes; ++plane) {
    for (int32_t y = 0; y < dims.h; ++y) {
      std::copy_n(data.begin() + (int64_t{plane} * dims.h + y) * dims.w, dims.w,
                  result.begin() + (int64_t{plane} * rows + y) * row);
    }
  }
  return result;
}

kelp_ref ocl_plan::add_packed(const std::vector<float>& data, const kelp_dims& dims) {
  kelp_tensor* tensor = add_constant(spread(data, dims), dims, kelp_planar);
  // Rounds width and height just as spread did, so the tensor's extents match the data, while its
  // dims still tell the true size.
  set_extents(tensor);
  return ref_of(tensor);
}

// Destroys the old tensors first, so refs must hold new ones and none that the layer already has.
void ocl_plan::set_constants(const std::vector<kelp_ref>& refs) {
  for (uint32_t i = 0; i < layer_->consts.count; ++i) {
    kelp_tensor_destroy(net_, element(net_, layer_->consts, i));
  }
  kelp_ref_list_release(net_, &layer_->consts);
  kelp_ref_list_init(net_, &layer_->consts, static_cast<uint32_t>(refs.size()));
  for (uint32_t i = 0; i < refs.size(); ++i) kelp_ref_list_set(net_, &layer_->consts, i, refs[i]);
}
