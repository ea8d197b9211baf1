// The registry: every type code with its descriptor.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "nn/core/arena.h"
#include "nn/core/catalogue.h"
#include "nn/cpu/operators.h"

namespace {

struct type_row {
  uint32_t code = 0;
  kelp_family family = kelp_family::none;
  const void* type = nullptr;
};

constexpr kelp_layer_type bare_type = {sizeof(kelp_layer), 0, kelp_layer_init, nullptr};
constexpr type_row bare_layer = {0x1, kelp_family::layer, &bare_type};

constexpr type_row layer(uint32_t code, uint32_t kind) {
  return {code, kelp_family::layer, kelp_layer_types.data() + kind};
}
constexpr type_row op(uint32_t code, const kelp_op_type* type) {
  return {code, kelp_family::op, type};
}
constexpr type_row env(uint32_t code, const kelp_env_type* type) {
  return {code, kelp_family::env, type};
}
// A type that models may name and that this library can't run.
constexpr type_row unbuilt(uint32_t code) { return {code}; }

// In ascending order of codes.
// clang-format off
constexpr type_row types[] = {
    {}, bare_layer, layer(0x2, 2), layer(0x3, 5), layer(0x4, 3), layer(0x5, 4), layer(0x6, 6),
    layer(0x7, 1), layer(0x8, 0), layer(0x1d, 7), layer(0x1e, 8), layer(0x1f, 9), layer(0x22, 12),
    layer(0x25, 10), layer(0x26, 11), layer(0x29, 13), layer(0x2b, 14), layer(0x2e, 15),
    layer(0x31, 16), layer(0x34, 17), layer(0x37, 19), layer(0x3a, 18), layer(0x3d, 21),
    layer(0x3f, 20), env(0x6a, &kelp_cpu_env_type), op(0x6b, &cpu_input), op(0x6c, &cpu_output),
    op(0x6d, &cpu_convolution), op(0x6e, &cpu_pooling), op(0x6f, &cpu_relu),
    op(0x70, &cpu_concat), op(0x71, &cpu_kind14), layer(0x75, 23), layer(0x79, 24),
    layer(0x7a, 25), unbuilt(0x7b), unbuilt(0x7c), unbuilt(0x7d), unbuilt(0x7e), unbuilt(0x7f),
    unbuilt(0x80), unbuilt(0x81), unbuilt(0x82), op(0x83, &cpu_eltwise),
    op(0x84, &cpu_deconvolution), op(0x85, &cpu_innerproduct), op(0x86, &cpu_softmax),
    layer(0x88, 26), layer(0x8b, 27), layer(0x8d, 28), layer(0xb5, 30), layer(0xb7, 31),
    layer(0xb9, 32), layer(0xc0, 29), unbuilt(0xc2), layer(0xc3, 33), layer(0xcc, 34),
    layer(0xce, 35), layer(0xe8, 36), layer(0xed, 37), layer(0xef, 38), layer(0xf0, 39),
    layer(0xf2, 40), layer(0xfa, 41), op(0xfc, &cpu_flatten), op(0xfd, &cpu_permute),
    op(0xfe, &cpu_reshape), op(0xff, &cpu_slice), op(0x100, &cpu_upsample), op(0x101, &cpu_prelu),
    op(0x102, &cpu_sigmoid), op(0x103, &cpu_shufflechannel), op(0x104, &cpu_resizeBilinear),
    op(0x105, &cpu_relu6), unbuilt(0x109), layer(0x10f, 42), op(0x112, &cpu_reduction),
    unbuilt(0x113), unbuilt(0x114), unbuilt(0x115), unbuilt(0x116), unbuilt(0x117),
    unbuilt(0x118), unbuilt(0x119), unbuilt(0x11a), unbuilt(0x11b), unbuilt(0x11c),
    unbuilt(0x11d), unbuilt(0x11e), unbuilt(0x11f), unbuilt(0x120), unbuilt(0x121),
    unbuilt(0x122), unbuilt(0x123), unbuilt(0x124), unbuilt(0x125), layer(0x126, 43),
    unbuilt(0x128), layer(0x129, 44), layer(0x12b, 45), unbuilt(0x12d), unbuilt(0x12e),
    unbuilt(0x12f), layer(0x130, 46), layer(0x132, 47), layer(0x134, 48), unbuilt(0x136),
    unbuilt(0x137), unbuilt(0x138), layer(0x139, 49), unbuilt(0x13b), unbuilt(0x13c),
    layer(0x144, 50), layer(0x155, 51), layer(0x157, 52), op(0x17a, &cpu_kind20),
    op(0x17b, &cpu_kind51), layer(0x17c, 53), unbuilt(0x186), layer(0x187, 54), unbuilt(0x189),
    op(0x198, &cpu_scale), op(0x199, &cpu_normalize), op(0x19a, &cpu_resize_nearest_neighbor),
    layer(0x19b, 55), unbuilt(0x19d), layer(0x1b8, 56), layer(0x1ba, 57), layer(0x1bc, 58),
    op(0x1be, &cpu_kind55), unbuilt(0x1bf), unbuilt(0x1c0), op(0x1c1, &cpu_transpose),
    unbuilt(0x1c2), unbuilt(0x1c5), op(0x1cb, &cpu_depth_to_space), layer(0x1cc, 59),
    unbuilt(0x1ce), layer(0x1cf, 60), layer(0x1d2, 61), unbuilt(0x1d5),
    op(0x1dd, &cpu_instancenorm), layer(0x244, 62), layer(0x248, 63), layer(0x251, 64),
    layer(0x252, 65), unbuilt(0x255), unbuilt(0x256), unbuilt(0x257), unbuilt(0x258),
    unbuilt(0x259), unbuilt(0x25a), unbuilt(0x25b), unbuilt(0x25c), unbuilt(0x25d),
    unbuilt(0x25e), unbuilt(0x25f), unbuilt(0x260), unbuilt(0x261), unbuilt(0x262),
    layer(0x263, 66), layer(0x265, 67), op(0x267, &cpu_kind40), op(0x268, &cpu_tanh),
    unbuilt(0x269), layer(0x26a, 68), op(0x26c, &cpu_kind60), op(0x26d, &cpu_hardswish),
    op(0x26e, &cpu_clamp), op(0x26f, &cpu_kind59), op(0x270, &cpu_kind50), layer(0x271, 69),
    op(0x275, &cpu_kind63), layer(0x27c, 70), unbuilt(0x280), unbuilt(0x283),
    op(0x284, &cpu_crop), op(0x285, &cpu_nv21_to_rgb), layer(0x286, 71), op(0x288, &cpu_kind71),
    layer(0x289, 72), layer(0x28b, 73), op(0x28d, &cpu_kind73), layer(0x28e, 74),
    layer(0x290, 75), layer(0x292, 76), layer(0x294, 77), layer(0x296, 78), layer(0x298, 79),
    layer(0x29a, 80), layer(0x29c, 81), layer(0x29f, 82), unbuilt(0x2a6), layer(0x2a7, 83),
    op(0x2a9, &cpu_kind74), op(0x2aa, &cpu_kind75), op(0x2ab, &cpu_rgb_to_I420),
    op(0x2ac, &cpu_kind79), op(0x2ad, &cpu_I420_to_rgb), op(0x2ae, &cpu_kind78),
    op(0x2af, &cpu_rgb_to_nv21), op(0x2b0, &cpu_kind81), op(0x2b1, &cpu_kind80), layer(0x2b2, 84),
    layer(0x2b3, 85), op(0x2b5, &cpu_kind83), layer(0x2b6, 86), layer(0x2b8, 87), unbuilt(0x2ba),
    unbuilt(0x2bb), op(0x2bc, &cpu_kind85), unbuilt(0x2bd), op(0x2be, &cpu_kind66),
    op(0x2bf, &cpu_kind67), op(0x2c0, &cpu_kind64), layer(0x2c1, 88), layer(0x2c3, 89),
    layer(0x2c5, 90), layer(0x2c7, 91), layer(0x2c9, 92), layer(0x2cb, 93), layer(0x2cd, 94),
    layer(0x2cf, 95), layer(0x2d0, 96), layer(0x2d1, 97), layer(0x2d2, 98), layer(0x2d4, 99),
    layer(0x2d6, 100), layer(0x2d8, 101), layer(0x2da, 102), unbuilt(0x2dc), unbuilt(0x2dd),
    unbuilt(0x2de), op(0x2df, &cpu_kind89), op(0x2e0, &cpu_kind90), op(0x2e1, &cpu_kind88),
    op(0x2e2, &cpu_kind91), op(0x2e3, &cpu_kind92), op(0x2e4, &cpu_kind93),
    op(0x2e5, &cpu_kind94), op(0x2e6, &cpu_kind101), op(0x2e7, &cpu_kind98),
    op(0x2e8, &cpu_kind99), op(0x2e9, &cpu_kind100), unbuilt(0x31a), unbuilt(0x31b),
    layer(0x31d, 103), unbuilt(0x337), op(0x338, &cpu_matmul), op(0x33c, &cpu_dequantize),
    unbuilt(0x33d), op(0x33e, &cpu_kind45), unbuilt(0x340), layer(0x341, 104), unbuilt(0x343),
    unbuilt(0x344), unbuilt(0x345), unbuilt(0x346), layer(0x347, 105), unbuilt(0x348),
    layer(0x349, 106), op(0x34a, &cpu_tile), layer(0x35b, 107), layer(0x35d, 108),
    op(0x363, &cpu_conv3d), op(0x364, &cpu_kind65), op(0x365, &cpu_reshape_5d),
    op(0x366, &cpu_eltwise_5d), op(0x367, &cpu_transpose_5d), unbuilt(0x368), unbuilt(0x369),
    layer(0x36a, 109), unbuilt(0x36c), op(0x36f, &cpu_convolution_fast), layer(0x370, 110),
    layer(0x371, 111), layer(0x373, 112), unbuilt(0x377), unbuilt(0x378), unbuilt(0x379),
    layer(0x37c, 113), unbuilt(0x37e), layer(0x385, 114), layer(0x38a, 115), unbuilt(0x38c),
    unbuilt(0x38e), unbuilt(0x38f), unbuilt(0x390), unbuilt(0x391), unbuilt(0x392),
    unbuilt(0x393), unbuilt(0x394), unbuilt(0x395), unbuilt(0x396), unbuilt(0x397),
    unbuilt(0x398), unbuilt(0x399), unbuilt(0x39a), unbuilt(0x39b), unbuilt(0x39c),
    unbuilt(0x39d), unbuilt(0x39e), unbuilt(0x39f), unbuilt(0x3a0), unbuilt(0x3af),
    unbuilt(0x3b0), unbuilt(0x3b1), unbuilt(0x3b2), unbuilt(0x3b3), unbuilt(0x3b4),
    unbuilt(0x3b5), unbuilt(0x3b6), unbuilt(0x3b7), unbuilt(0x3b8), unbuilt(0x3b9),
    layer(0x3ce, 116), op(0x3d0, &cpu_kind116), layer(0x3d2, 117), layer(0x3d4, 118),
    layer(0x3d8, 119), layer(0x3db, 120), layer(0x3dc, 121), op(0x3df, &cpu_kind121),
    op(0x3e0, &cpu_kind119), layer(0x3e1, 122), layer(0x3e2, 123), op(0x3e7, &cpu_argmax),
    layer(0x3e8, 124), layer(0x3e9, 125), layer(0x3ea, 126), layer(0x3ef, 127), layer(0x3f2, 128),
    layer(0x3f5, 129), op(0x408, &cpu_tile_quant), unbuilt(0x409), op(0x40a, &cpu_strided_slice),
    unbuilt(0x40e), unbuilt(0x40f), unbuilt(0x410), op(0x412, &cpu_space_to_depth),
    unbuilt(0x413), unbuilt(0x414), op(0x41c, &cpu_kind111), op(0x41d, &cpu_kind70),
    unbuilt(0x41e), unbuilt(0x41f), unbuilt(0x420), unbuilt(0x421), unbuilt(0x422),
    unbuilt(0x423), unbuilt(0x424), unbuilt(0x425), unbuilt(0x426), unbuilt(0x427),
    unbuilt(0x428), unbuilt(0x429), unbuilt(0x42a), unbuilt(0x42b), layer(0x42c, 130),
    unbuilt(0x42f), unbuilt(0x430), layer(0x431, 131), op(0x433, &cpu_elu), layer(0x436, 132),
    unbuilt(0x43a), unbuilt(0x441), op(0x442, &cpu_pad), unbuilt(0x443), layer(0x444, 133),
    op(0x447, &cpu_math), layer(0x44a, 134), layer(0x44c, 135), unbuilt(0x44e), unbuilt(0x44f),
    layer(0x450, 136), unbuilt(0x452), unbuilt(0x456), layer(0x457, 137), unbuilt(0x459),
    unbuilt(0x45f), op(0x460, &cpu_kind130), op(0x461, &cpu_kind130_quant), unbuilt(0x462),
    unbuilt(0x463), unbuilt(0x464), op(0x465, &cpu_layernorm), unbuilt(0x466), unbuilt(0x467),
    unbuilt(0x468), unbuilt(0x469),
};
// clang-format on
constexpr uint32_t type_count = std::size(types);
static_assert(type_count == 390);
static_assert(std::is_sorted(std::begin(types), std::end(types),
                             [](const type_row& a, const type_row& b) { return a.code < b.code; }));

// The row of a type word in either form, null when it names none.
const type_row* find_row(kelp_type_word word) {
  if (!(word & kelp_stored_type)) return word < type_count ? &types[word] : nullptr;
  const uint32_t code = word & ~kelp_stored_type;
  const type_row* row = std::lower_bound(
      std::begin(types), std::end(types), code,
      [](const type_row& candidate, uint32_t key) { return candidate.code < key; });
  return row != std::end(types) && row->code == code ? row : nullptr;
}

uint32_t size_of(const type_row* row) {
  // All descriptors begin with their object's size.
  return row && row->type ? *static_cast<const uint32_t*>(row->type) : 0;
}

}  // namespace

const void* kelp_type_of(kelp_net* net, kelp_ref object) {
  auto* word = object_at<kelp_type_word>(net, object);
  const type_row* row = find_row(*word);
  if (!row) return nullptr;
  *word = static_cast<kelp_type_word>(row - types);
  return row->type;
}

kelp_family kelp_family_of(kelp_type_word word) {
  const type_row* row = find_row(word);
  return row && row->type ? row->family : kelp_family::none;
}

uint32_t kelp_object_size(kelp_type_word word) { return size_of(find_row(word)); }

uint32_t kelp_layer_code(uint32_t kind) {
  for (const type_row& row : types) {
    if (kind < kelp_kind_count && row.type == kelp_layer_types.data() + kind) return row.code;
  }
  return 0;
}

kelp_ref kelp_object_create(kelp_net* net, uint32_t code) {
  const type_row* row = find_row(kelp_stored_type | code);
  const uint32_t size = size_of(row);
  const kelp_ref ref = size ? kelp_arena_alloc(net, size) : 0;
  if (!ref) return 0;
  void* object = object_at<void>(net, ref);
  std::memset(object, 0, size);
  if (row->family == kelp_family::layer) {
    static_cast<const kelp_layer_type*>(row->type)->ctor(net, object);
  } else if (row->family == kelp_family::env) {
    static_cast<const kelp_env_type*>(row->type)->ctor(net, object);
  }
  *object_at<kelp_type_word>(net, ref) = kelp_stored_type | code;
  return ref;
}

void kelp_object_destroy(kelp_net* net, kelp_ref ref) {
  const type_row* row = ref ? find_row(*object_at<kelp_type_word>(net, ref)) : nullptr;
  if (!size_of(row)) return;
  void* object = object_at<void>(net, ref);
  if (row->family == kelp_family::layer) {
    kelp_layer_release(net, object);
  } else if (row->family == kelp_family::env) {
    static_cast<const kelp_env_type*>(row->type)->dtor(net, object);
  }
  kelp_arena_free(net, ref, size_of(row));
}

uint32_t kelp_bsearch_u32(const uint32_t* keys, int32_t count, uint32_t key) {
  if (count < 1) return UINT32_MAX;
  const uint32_t* found = std::lower_bound(keys, keys + count, key);
  return found != keys + count && *found == key ? static_cast<uint32_t>(found - keys) : UINT32_MAX;
}

kelp_type_word kelp_stored_word(kelp_type_word word) {
  const type_row* row = find_row(word);
  return row ? kelp_stored_type | row->code : word;
}
