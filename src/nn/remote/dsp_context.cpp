// What the DSP keeps between runs, converted for the caller. Two blocks of one layout
// are walked side by side: the DSP's, which is checked, and the caller's, whose length
// isn't known.
#include <algorithm>
#include <cstring>

#include "nn/core/half.h"
#include "nn/remote/dsp_net.h"

namespace {

constexpr uint32_t caller_kind = 3;
constexpr int group = 32;  // elements that the DSP handles at once

struct block_header {
  uint8_t reserved0[44];
  uint32_t kind;
  uint8_t reserved1[16];
  uint32_t entry_count;
  uint32_t entries;  // offset of the entries' offsets
};
static_assert(offsetof(block_header, entry_count) == 64 && sizeof(block_header) == 72);

struct entry_record {
  int32_t elements;
  uint32_t reserved;
  uint32_t tensors[2];  // offsets of their records
};
static_assert(sizeof(entry_record) == 16);

struct dsp_tensor {
  uint8_t reserved0[8];
  uint32_t data;
  uint8_t reserved1[36];
  uint32_t dtype;
  uint8_t reserved2[12];
  float scale;
  int32_t zero_point;
};
static_assert(offsetof(dsp_tensor, dtype) == 48 && sizeof(dsp_tensor) == 72);

struct caller_tensor {
  uint8_t reserved0[8];
  uint32_t data;
  uint32_t reserved1;
  uint32_t dtype;
};
static_assert(sizeof(caller_tensor) == 20);

uint64_t round_up(uint64_t value) { return (value + 127) & ~uint64_t{127}; }

template <typename T>
T load(const uint8_t* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

// The block that the DSP rewrote: reads outside it fail.
class dsp_block {
 public:
  dsp_block(const uint8_t* start, uint32_t bytes) : start_(start), bytes_(bytes) {}

  template <typename T>
  bool read(uint64_t offset, T* value) const {
    if (offset + sizeof(T) > bytes_) return false;
    *value = load<T>(start_ + offset);
    return true;
  }
  // A tensor's data, which start at the next multiple of 128 in memory; null when not
  // all of its `bytes` are there.
  const uint8_t* data(const dsp_tensor& tensor, uint64_t bytes) const {
    const auto start = reinterpret_cast<uint64_t>(start_);
    const uint64_t offset = round_up(start + tensor.data) - start;
    return offset + bytes <= bytes_ ? start_ + offset : nullptr;
  }

 private:
  const uint8_t* start_;
  uint64_t bytes_;
};

void store(const float* values, int count, uint32_t dtype, uint8_t* to) {
  if (dtype == kelp_f32) {
    std::memcpy(to, values, sizeof(float) * count);
    return;
  }
  uint16_t halves[group];
  std::transform(values, values + count, halves, kelp_f32_to_f16);
  std::memcpy(to, halves, sizeof(uint16_t) * count);
}

// The first tensor of an entry: codes of 16 bits.
void dequantise(const uint16_t* codes, const dsp_tensor& tensor, float* values) {
  const double zero_point = tensor.zero_point, scale = tensor.scale;
  for (int i = 0; i < group; ++i) {
    values[i] = tensor.dtype == kelp_u8
                    ? static_cast<float>((codes[i] * 0x1p-8 - zero_point) * scale)
                    : tensor.scale * static_cast<float>(codes[i] - int64_t{tensor.zero_point});
  }
}

// The second: floats, of each group first those with even numbers, then the others.
void invert(const float* stored, float scale, float* values) {
  for (int i = 0; i < group / 2; ++i) {
    values[2 * i] = 1 / (scale * stored[i]);
    values[2 * i + 1] = 1 / (scale * stored[group / 2 + i]);
  }
}

// Converts an entry's two tensors. Fails when they leave the DSP's block.
uint32_t convert(const dsp_block& from, const entry_record& entry, const dsp_tensor& first,
                 uint8_t* to, const caller_tensor (&tensors)[2]) {
  dsp_tensor second;
  if (!from.read(entry.tensors[1], &second)) return kelp_bad_argument;
  const int64_t count = std::max(entry.elements, 0);
  const int64_t whole_groups = (count + group - 1) / group * group;
  const uint8_t* codes = from.data(first, count * sizeof(uint16_t));
  const uint8_t* floats = from.data(second, whole_groups * sizeof(float));
  if (!codes || !floats) return kelp_bad_argument;

  const uint32_t dtype = tensors[0].dtype, bytes = element_bytes(dtype);
  uint8_t* results[] = {to + round_up(tensors[0].data), to + round_up(tensors[1].data)};
  for (int64_t k = 0; k < count; k += group) {
    const int taken = static_cast<int>(std::min<int64_t>(group, count - k));
    uint16_t group_codes[group] = {};
    float group_floats[group], values[group];
    std::memcpy(group_codes, codes + k * sizeof(uint16_t), taken * sizeof(uint16_t));
    std::memcpy(group_floats, floats + k * sizeof(float), sizeof group_floats);
    dequantise(group_codes, first, values);
    store(values, taken, dtype, results[0] + k * bytes);
    invert(group_floats, second.scale, values);
    store(values, taken, dtype, results[1] + k * bytes);
  }
  return kelp_ok;
}

bool converts(uint32_t from, const caller_tensor (&to)[2]) {
  return (from == kelp_u8 || from == kelp_u16) && to[0].dtype == to[1].dtype &&
         (to[0].dtype == kelp_f32 || to[0].dtype == kelp_f16);
}

}  // namespace

uint32_t QelN_RPC_HVX_context_exchange(kelp_net* handle, void* block, uint64_t) {
  const auto* net = reinterpret_cast<const kelp_rpc_net*>(handle);
  const uint32_t bytes = net->context_bytes;
  if (!net->context || bytes == 0) return kelp_unsupported;
  if (!block) return kelp_bad_argument;
  const remote_buffer buffer[] = {{net->context, bytes}};
  const kelp_rpc_net_record record = {net->remote_net, {bytes, bytes}};
  if (const int result = kelp_rpc_call(rpc_context_exchange, &record, buffer, buffer)) {
    return static_cast<uint32_t>(result);
  }

  const dsp_block from(net->context, bytes);
  auto* to = static_cast<uint8_t*>(block);
  const auto wanted = load<block_header>(to);
  block_header header;
  if (!from.read(0, &header)) return kelp_bad_argument;
  if (header.entry_count != wanted.entry_count || wanted.entry_count == 0 ||
      wanted.kind != caller_kind) {
    return kelp_unsupported;
  }
  uint32_t result = kelp_unsupported;
  for (uint64_t i = 0; i < wanted.entry_count; ++i) {
    uint32_t offset;
    entry_record entry;
    dsp_tensor first;
    if (!from.read(header.entries + 4 * i, &offset) || !from.read(offset, &entry)) {
      return kelp_bad_argument;
    }
    const auto target = load<entry_record>(to + load<uint32_t>(to + wanted.entries + 4 * i));
    if (entry.elements != target.elements || !from.read(entry.tensors[0], &first)) {
      return kelp_bad_argument;
    }
    const caller_tensor tensors[] = {load<caller_tensor>(to + target.tensors[0]),
                                     load<caller_tensor>(to + target.tensors[1])};
    if (!converts(first.dtype, tensors)) continue;
    if (const uint32_t status = convert(from, entry, first, to, tensors)) return status;
    result = kelp_ok;
  }
  return result;
}
