/*
 * Assembles a network graph inside one fixed arena of 8-byte words, with the `kelp_net` at its
 * start and refs resolved against it, while the bytes of constants gather in a separate blob.
 * `input`, `add` and `output` append layers and tensors, so call order sets list order. `build`
 * comes last: it infers shapes, lets the device plan, then cuts arena and blob down to the two
 * stored parts. Errors found on the way are thrown through `fail`.
 */
#include "net_builder.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>

#include "nn/core/arena.h"
#include "nn/core/building.h"
#include "nn/core/device.h"

namespace {

constexpr uint32_t arena_bytes = 4u << 20;
// These leading bytes stay zero in the blob until `build` copies 24 bytes of the net over the
// start of the finished weights.
constexpr uint32_t constants_start = 128;  // in the weights
constexpr uint32_t whole_workspace = 0xC0000000;

[[noreturn]] void fail(const std::string& what) {
  throw std::runtime_error("net_builder: " + what);
}

std::string name_of(kelp_net* net, kelp_ref layer) {
  return type_of<kelp_layer_type>(net, layer)->name;
}

}  // namespace

// Words are counted from the start of the layer object, not from its parameters: word 3 covers
// bytes 12 to 15. The caller must keep the index inside the layer.
layer_words& layer_words::set(int word, int32_t value) {
  std::memcpy(object_at<char>(net_, layer_) + 4 * word, &value, sizeof value);
  return *this;
}

// Stores the bit pattern, not a converted number: 1.0f becomes 0x3F800000.
layer_words& layer_words::set(int word, float value) {
  return set(word, std::bit_cast<int32_t>(value));
}

layer_words& layer_words::set(int first, std::initializer_list<int32_t> values) {
  for (const int32_t value : values) set(first++, value);
  return *this;
}

// Unlike `set`, the offset is in bytes: 13 is the second byte of word 3.
layer_words& layer_words::set_byte(int offset, uint8_t value) {
  object_at<uint8_t>(net_, layer_)[offset] = value;
  return *this;
}

net_builder::constant net_builder::floats(const float* values, size_t count, kelp_dims dims,
                                          uint32_t layout) {
  constant c;
  c.data.resize(count * sizeof(float));
  std::memcpy(c.data.data(), values, c.data.size());
  c.dims = dims;
  c.layout = layout;
  return c;
}

net_builder::net_builder(uint32_t revision, uint32_t device)
    : arena_(arena_bytes / 8), blob_(constants_start) {
  kelp_net* n = net();
  n->arena_size = arena_bytes;
  kelp_arena_free_from(n, sizeof(kelp_partial_net));  // parts may be run, too
  std::copy_n(kelp_version, 2, n->version);
  n->patch = 1;
  n->revision = revision;
  n->device_key = device;
  n->flags = kelp_accepts_options | kelp_inputs_changed | kelp_outputs_changed | kelp_must_prepare;
  kelp_pool_init(n, offsetof(kelp_net, const_pool), 0, 8);
  kelp_pool_init(n, offsetof(kelp_net, work_pool), 8, whole_workspace);
}

// Ref 0 means that creation failed. Objects made here pass through this check before use, since 0
// would otherwise resolve to the net itself.
kelp_ref net_builder::check(kelp_ref ref) const {
  if (!ref) fail("the network is too large, or a type isn't built");
  return ref;
}

kelp_tensor& net_builder::at(tensor t) { return *object_at<kelp_tensor>(net(), t); }

net_builder::tensor net_builder::new_tensor(uint32_t dtype, uint32_t role) {
  const tensor t = check(kelp_tensor_create(net()));
  at(t).dtype = dtype;
  at(t).role = role;
  // Constants come with role 0 and stay out of the net's tensor list; only their layer's `consts`
  // refers to them.
  if (role) kelp_u32_array_insert(net(), &net()->tensors, net()->tensors.count, t);
  return t;
}

// `list` points into the arena, which is never resized while building, so the pointer survives
// creating the layer.
kelp_ref net_builder::new_layer(uint32_t kind, kelp_u32_array* list) {
  const kelp_ref layer = check(kelp_object_create(net(), kelp_layer_types.at(kind).code));
  kelp_u32_array_insert(net(), list, list->count, layer);
  return layer;
}

void net_builder::set_list(kelp_ref_list* list, const std::vector<kelp_ref>& refs) {
  kelp_ref_list_init(net(), list, static_cast<uint32_t>(refs.size()));
  for (uint32_t i = 0; i < refs.size(); ++i) kelp_ref_list_set(net(), list, i, refs[i]);
}

net_builder::tensor net_builder::input(kelp_dims dims, uint32_t dtype, uint32_t layout) {
  const kelp_ref ref = new_layer(kind_input, &net()->inputs);
  const tensor t = new_tensor(dtype, kelp_activation | kelp_net_input);
  auto* layer = object_at<kelp_input_layer>(net(), ref);
  layer->user.dims = dims;
  layer->user.dtype = dtype;
  layer->user.layout = layout;
  set_list(&layer->layer.outputs, {t});
  at(t).dims = dims;
  // Tensors are planar; only pictures keep the caller's order.
  at(t).layout = layout == kelp_interleaved    ? uint32_t{kelp_planar}
                 : layout == kelp_interleaved5 ? uint32_t{kelp_planar5}
                                               : layout;
  return t;
}

std::vector<net_builder::tensor> net_builder::add(
    uint32_t kind, const std::vector<tensor>& inputs, int output_count,
    const std::vector<constant>& constants, const std::function<void(layer_words)>& configure) {
  const kelp_ref ref = new_layer(kind, &net()->layers);
  std::vector<tensor> outputs, consts;
  for (int i = 0; i < output_count; ++i) {
    // A layer without inputs has no type to inherit and gets floats.
    outputs.push_back(new_tensor(inputs.empty() ? kelp_f32 : at(inputs[0]).dtype, kelp_activation));
  }
  for (const constant& c : constants) {
    const tensor t = new_tensor(c.dtype, 0);
    at(t).dims = c.dims;
    at(t).layout = c.layout;
    at(t).zero_point = c.zero_point;
    // Offsets are 8 more than the blob index: the first constant sits at byte 128 and gets 136.
    at(t).data = static_cast<uint32_t>(blob_.size()) + 8;
    blob_.insert(blob_.end(), c.data.begin(), c.data.end());
    // Pads with zeros to a multiple of 4, so the next constant starts aligned: a 5-byte first
    // constant ends at 133, and the blob grows to 136.
    blob_.resize((blob_.size() + 3) / 4 * 4);
    consts.push_back(t);
  }
  auto* layer = object_at<kelp_layer>(net(), ref);
  set_list(&layer->inputs, inputs);
  set_list(&layer->outputs, outputs);
  set_list(&layer->consts, consts);
  // Runs last, so that `configure` finds the tensor lists filled and can override the defaults set
  // above.
  if (configure) configure(layer_words(net(), ref));
  return outputs;
}

net_builder::tensor net_builder::add(uint32_t kind, const std::vector<tensor>& inputs,
                                     const std::function<void(layer_words)>& configure,
                                     const std::vector<constant>& constants) {
  return add(kind, inputs, 1, constants, configure)[0];
}

void net_builder::output(tensor result, uint32_t dtype, uint32_t layout) {
  const kelp_ref ref = new_layer(kind_output, &net()->outputs);
  auto* layer = object_at<kelp_output_layer>(net(), ref);
  layer->user.dtype = dtype;
  layer->user.layout = layout;
  set_list(&layer->layer.inputs, {result});
  // Adds to the role instead of replacing it, because the tensor is still an activation and may
  // also be a network input.
  at(result).role |= kelp_net_output;
}

void net_builder::use_fast_convolution(int scratch_bytes) {
  const tensor t = new_tensor(kelp_u8, kelp_activation);
  at(t).dims = {1, 1, 1, scratch_bytes, 1};
  // No layer lists this tensor here, so its use is counted by hand.
  at(t).ref_count = 1;
  net()->scratch_tensor = t;
}

std::vector<kelp_ref> net_builder::all_layers() {
  std::vector<kelp_ref> layers;
  static_cast<void>(for_each_layer(net(), [&](kelp_ref layer) -> uint32_t {
    layers.push_back(layer);
    return kelp_ok;
  }));
  return layers;
}

// Has the device plan the network, with room for constants that it adds.
void net_builder::plan() {
  kelp_net* n = net();
  const auto* device = kelp_find_back_end(n->device_key);
  if (!device || !device->plan) fail("no such device");
  // Offsets count from 8 bytes before the first constant.
  const auto used = static_cast<uint32_t>(blob_.size() + 8);
  // A blob of 136 bytes gives `used` 144 and room for 6976 more.
  const uint32_t room = 20 * used + 4096;
  blob_.resize(used + room);
  *object_at<kelp_free_block>(n, n->const_pool.entries) = {used, room};
  // Taken only after the resize, which may move the blob. The address holds just while planning
  // and is cleared below.
  n->const_base = reinterpret_cast<uint64_t>(blob_.data()) - 8;
  if (const uint32_t status = device->plan(n)) {
    // A layer left without an operator explains the failure better than the bare status does.
    for (const kelp_ref ref : all_layers()) {
      if (!object_at<kelp_layer>(n, ref)->op) fail("no operator for " + name_of(n, ref));
    }
    fail("the network can't be planned, status " + std::to_string(status));
  }
  const auto* blocks = object_at<kelp_free_block>(n, n->const_pool.entries);
  // The last free block starts where the constants end. If the device added none, that is still
  // 144 in the example, and the blob returns to 136 bytes.
  blob_.resize(blocks[n->const_pool.count - 1].offset - 8);
  n->const_pool.count = 1;
  n->const_base = 0;
}

model net_builder::build() {
  kelp_net* n = net();
  if (const uint32_t status = kelp_run_shape_rules(n)) {
    fail("the layers' shapes don't fit, status " + std::to_string(status));
  }
  plan();

  // The blob ends 8 bytes behind its last constant: offsets count from 8 before it.
  n->const_size = static_cast<uint32_t>(blob_.size() + 15) / 8 * 8;
  *object_at<kelp_free_block>(n, n->const_pool.entries) = {n->const_size, 8};
  uint64_t id = 0xCBF29CE484222325;  // told from the contents, the same in every build
  // This is 64-bit FNV-1a over the blob alone, including constants added by the device. The
  // product wraps at 64 bits by design.
  for (const uint8_t byte : blob_) id = (id ^ byte) * 0x100000001B3;
  n->model_id = id;
  // The free blocks' table ends at the arena's end, so this must be read before `arena_size` and
  // `free_count` change below.
  n->stored_size = object_at<kelp_free_block>(n, n->arena_size - 8 * n->free_count)->offset;
  n->arena_size = n->stored_size + 16;
  n->free_count = 1;

  // Type words go back to their codes, which don't depend on the registry's order.
  std::vector<kelp_ref> typed = all_layers();
  // Counts down from the original size, so the operators appended on the way aren't visited as
  // layers: three layers give six entries.
  for (size_t i = typed.size(); i-- > 0;) typed.push_back(object_at<kelp_layer>(n, typed[i])->op);
  typed.push_back(n->env);
  for (const kelp_ref object : typed) {
    auto* word = object_at<kelp_type_word>(n, object);
    *word = kelp_stored_word(*word);
  }

  model result;
  result.graph.assign(arena_.begin(), arena_.begin() + n->arena_size / 8);
  // A blob of 136 bytes gives a `const_size` of 144, thus 18 words; the bytes behind the blob stay
  // zero.
  result.weights.resize(n->const_size / 8);
  std::memcpy(result.weights.data(), blob_.data(), blob_.size());
  // Has to follow the blob's copy, which would overwrite these 24 bytes, and needs the net's
  // fields to be final.
  std::memcpy(result.weights.data(), n->version, 24);
  return result;
}
