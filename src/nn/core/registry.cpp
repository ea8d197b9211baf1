// The registry: finds an object's type by its code, in the catalogue of layers and in what
// the back ends bring.
#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <optional>

#include "nn/core/arena.h"
#include "nn/core/catalogue.h"
#include "nn/core/device.h"

namespace {

struct layer_code {
  uint32_t code, kind;
};
// clang-format off
constexpr layer_code layer_codes[] = {
    {0x2, 2}, {0x3, 5}, {0x4, 3}, {0x5, 4}, {0x6, 6}, {0x7, 1}, {0x8, 0}, {0x1d, 7}, {0x1e, 8},
    {0x1f, 9}, {0x22, 12}, {0x25, 10}, {0x26, 11}, {0x29, 13}, {0x2b, 14}, {0x2e, 15}, {0x31, 16},
    {0x34, 17}, {0x37, 19}, {0x3a, 18}, {0x3d, 21}, {0x3f, 20}, {0x75, 23}, {0x79, 24},
    {0x7a, 25}, {0x88, 26}, {0x8b, 27}, {0x8d, 28}, {0xb5, 30}, {0xb7, 31}, {0xb9, 32},
    {0xc0, 29}, {0xc3, 33}, {0xcc, 34}, {0xce, 35}, {0xe8, 36}, {0xed, 37}, {0xef, 38},
    {0xf0, 39}, {0xf2, 40}, {0xfa, 41}, {0x10f, 42}, {0x126, 43}, {0x129, 44}, {0x12b, 45},
    {0x130, 46}, {0x132, 47}, {0x134, 48}, {0x139, 49}, {0x144, 50}, {0x155, 51}, {0x157, 52},
    {0x17c, 53}, {0x187, 54}, {0x19b, 55}, {0x1b8, 56}, {0x1ba, 57}, {0x1bc, 58}, {0x1cc, 59},
    {0x1cf, 60}, {0x1d2, 61}, {0x244, 62}, {0x248, 63}, {0x251, 64}, {0x252, 65}, {0x263, 66},
    {0x265, 67}, {0x26a, 68}, {0x271, 69}, {0x27c, 70}, {0x286, 71}, {0x289, 72}, {0x28b, 73},
    {0x28e, 74}, {0x290, 75}, {0x292, 76}, {0x294, 77}, {0x296, 78}, {0x298, 79}, {0x29a, 80},
    {0x29c, 81}, {0x29f, 82}, {0x2a7, 83}, {0x2b2, 84}, {0x2b3, 85}, {0x2b6, 86}, {0x2b8, 87},
    {0x2c1, 88}, {0x2c3, 89}, {0x2c5, 90}, {0x2c7, 91}, {0x2c9, 92}, {0x2cb, 93}, {0x2cd, 94},
    {0x2cf, 95}, {0x2d0, 96}, {0x2d1, 97}, {0x2d2, 98}, {0x2d4, 99}, {0x2d6, 100}, {0x2d8, 101},
    {0x2da, 102}, {0x31d, 103}, {0x341, 104}, {0x347, 105}, {0x349, 106}, {0x35b, 107},
    {0x35d, 108}, {0x36a, 109}, {0x370, 110}, {0x371, 111}, {0x373, 112}, {0x37c, 113},
    {0x385, 114}, {0x38a, 115}, {0x3ce, 116}, {0x3d2, 117}, {0x3d4, 118}, {0x3d8, 119},
    {0x3db, 120}, {0x3dc, 121}, {0x3e1, 122}, {0x3e2, 123}, {0x3e8, 124}, {0x3e9, 125},
    {0x3ea, 126}, {0x3ef, 127}, {0x3f2, 128}, {0x3f5, 129}, {0x42c, 130}, {0x431, 131},
    {0x436, 132}, {0x444, 133}, {0x44a, 134}, {0x44c, 135}, {0x450, 136}, {0x457, 137},
};
// clang-format on

constexpr kelp_layer_type bare_type = {sizeof(kelp_layer), 0, kelp_layer_init, nullptr};

constexpr auto layer_types = [] {
  std::array<kelp_type_row, std::size(layer_codes) + 2> rows;
  rows[1] = {0x1, &bare_type};  // row 0 stays empty: code 0 names no type
  for (size_t i = 0; i < std::size(layer_codes); ++i) {
    rows[i + 2] = {layer_codes[i].code, kelp_layer_types.data() + layer_codes[i].kind};
  }
  return rows;
}();

// The lists of types: the layers', then each back end's.
std::span<const kelp_type_row> list_at(uint32_t list) {
  if (list == 0) return layer_types;
  const auto back_ends = kelp_back_ends();
  return list <= back_ends.size() ? back_ends[list - 1]->types : std::span<const kelp_type_row>();
}

// Where a type stands. A type word that was looked up holds both numbers.
struct place {
  uint32_t list, row;
};
constexpr int list_shift = 16;

std::optional<place> find_place(kelp_type_word word) {
  if (!(word & kelp_stored_type)) {
    const place known = {word >> list_shift, word & ((1u << list_shift) - 1)};
    return known.row < list_at(known.list).size() ? std::optional(known) : std::nullopt;
  }
  const uint32_t code = word & ~kelp_stored_type;
  for (uint32_t list = 0; list <= kelp_back_ends().size(); ++list) {
    const auto rows = list_at(list);
    const auto row = std::lower_bound(
        rows.begin(), rows.end(), code,
        [](const kelp_type_row& candidate, uint32_t key) { return candidate.code < key; });
    if (row != rows.end() && row->code == code) {
      return place{list, static_cast<uint32_t>(row - rows.begin())};
    }
  }
  return std::nullopt;
}

// The row of a type word in either form; an empty one when it names no type.
kelp_type_row find_row(kelp_type_word word) {
  const std::optional<place> found = find_place(word);
  return found ? list_at(found->list)[found->row] : kelp_type_row();
}

uint32_t size_of(const kelp_type_row& row) {
  // All descriptors begin with their object's size.
  return row.type ? *static_cast<const uint32_t*>(row.type) : 0;
}

}  // namespace

const void* kelp_type_of(kelp_net* net, kelp_ref object) {
  auto* word = object_at<kelp_type_word>(net, object);
  const std::optional<place> found = find_place(*word);
  if (!found) return nullptr;
  *word = found->list << list_shift | found->row;
  return list_at(found->list)[found->row].type;
}

kelp_family kelp_family_of(kelp_type_word word) { return find_row(word).family; }

uint32_t kelp_object_size(kelp_type_word word) { return size_of(find_row(word)); }

uint32_t kelp_layer_code(uint32_t kind) {
  for (const layer_code& row : layer_codes) {
    if (row.kind == kind) return row.code;
  }
  return 0;
}

kelp_ref kelp_object_create(kelp_net* net, uint32_t code) {
  const kelp_type_row row = find_row(kelp_stored_type | code);
  const uint32_t size = size_of(row);
  const kelp_ref ref = size ? kelp_arena_alloc(net, size) : 0;
  if (!ref) return 0;
  void* object = object_at<void>(net, ref);
  std::memset(object, 0, size);
  if (row.family == kelp_family::layer) {
    static_cast<const kelp_layer_type*>(row.type)->ctor(net, object);
  } else if (row.family == kelp_family::env) {
    const auto* type = static_cast<const kelp_env_type*>(row.type);
    if (type->ctor) type->ctor(net, object);
  }
  *object_at<kelp_type_word>(net, ref) = kelp_stored_type | code;
  return ref;
}

void kelp_object_destroy(kelp_net* net, kelp_ref ref) {
  if (!ref) return;
  const kelp_type_row row = find_row(*object_at<kelp_type_word>(net, ref));
  if (!row.type) return;
  void* object = object_at<void>(net, ref);
  if (row.family == kelp_family::layer) {
    kelp_layer_release(net, object);
  } else if (row.family == kelp_family::env) {
    const auto* type = static_cast<const kelp_env_type*>(row.type);
    if (type->dtor) type->dtor(net, object);
  }
  kelp_arena_free(net, ref, size_of(row));
}

uint32_t kelp_bsearch_u32(const uint32_t* keys, int32_t count, uint32_t key) {
  if (count < 1) return UINT32_MAX;
  const uint32_t* found = std::lower_bound(keys, keys + count, key);
  return found != keys + count && *found == key ? static_cast<uint32_t>(found - keys) : UINT32_MAX;
}

kelp_type_word kelp_stored_word(kelp_type_word word) {
  const std::optional<place> found = find_place(word);
  return found ? kelp_stored_type | list_at(found->list)[found->row].code : word;
}
