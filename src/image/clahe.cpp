#include "image/clahe.h"

#include <algorithm>

#include "image/row_bands.h"
#include "image/upscale.h"
#include "image/vector_loop.h"
#include "platform/memory.h"

namespace {

struct Grid {
  int tiles;  // in each direction
  int tileWidth;
  int tileHeight;
  int bits;
  int levels;

  int TilePixels() const { return tileWidth * tileHeight; }
};

// Counts the levels of one tile, limits the counts and spreads what was cut off
// over all levels; the running sum of that is the tile's table.
void BuildTable(const Image& src, const Grid& grid, int tile, int32_t* table) {
  const int left = tile % grid.tiles * grid.tileWidth;
  const int top = tile / grid.tiles * grid.tileHeight;
  std::fill_n(table, grid.levels, 0);
  for (int y = top; y < top + grid.tileHeight; ++y) {
    const uint16_t* row = Row<uint16_t>(src, 0, y) + left;
    for (int x = 0; x < grid.tileWidth; ++x) ++table[std::min<int>(row[x], grid.levels - 1)];
  }

  const int pixels = grid.TilePixels();
  const int limit = (pixels / grid.levels + 1) / 2;
  int excess = 0;
  for (int i = 0; i < grid.levels; ++i) {
    excess += std::max(table[i] - limit, 0);
    table[i] = std::min(table[i], limit);
  }
  const int increment = excess / grid.levels;
  int64_t sum = 0;
  for (int i = 0; i < grid.levels; ++i) {
    sum += table[i] + increment;
    table[i] = static_cast<int32_t>((sum * grid.levels + pixels / 2) / pixels);
  }
}

// The two tiles between whose centres a row or column lies.
struct Neighbours {
  int32_t first;
  int32_t weight;  // of the first one, out of the tile's size
};

void FindNeighbours(int count, int tileSize, int tiles, Neighbours* out) {
  for (int i = 0; i < count; ++i) {
    const float at = static_cast<float>(i) / static_cast<float>(tileSize) - 0.5f;
    if (at < 0) {
      out[i] = {0, tileSize};
    } else if (at >= static_cast<float>(tiles - 1)) {
      out[i] = {tiles - 2, 0};
    } else {
      const int first = static_cast<int>(at);
      const float share = static_cast<float>(first + 1) - at;
      out[i] = {first, static_cast<int32_t>(share * static_cast<float>(tileSize))};
    }
  }
}

// Blends the tables of a tile row with those of the row below; the result holds
// one table for each tile column.
void BlendTables(const int32_t* tables, const Grid& grid, Neighbours row, int32_t* blended) {
  const int count = grid.tiles * grid.levels;
  const int32_t* upper = tables + int64_t{row.first} * count;
  const int32_t* lower = upper + count;
  const int upperWeight = row.weight;
  const int lowerWeight = grid.tileHeight - row.weight;
  QHDR_VECTOR_LOOP
  for (int i = 0; i < count; ++i) blended[i] = upper[i] * upperWeight + lower[i] * lowerWeight;
}

// `tables` holds the row's blended tables.
void InterpolateByLocalTable(const uint16_t* src, uint16_t* dst, const uint8_t* mask, int width,
                             const Neighbours* columns, const int32_t* tables, const Grid& grid) {
  const int levels = grid.levels;
  const int tileWidth = grid.tileWidth;
  const int fadeBits = grid.bits - 2;
  const int quarter = 1 << fadeBits;  // from here to half the range the effect fades in
  // Exact, like a division of integers: the sums stay below 2^53.
  const double half = grid.TilePixels() / 2;
  const double pixels = grid.TilePixels();
  QHDR_VECTOR_LOOP
  for (int x = 0; x < width; ++x) {
    const int level = std::min<int>(src[x], levels - 1);
    const int entry = columns[x].first * levels + level;
    const int weight = columns[x].weight;
    const double sum = static_cast<double>(tables[entry]) * weight +
                       static_cast<double>(tables[entry + levels]) * (tileWidth - weight);
    const int equalised = static_cast<int>((sum + half) / pixels);
    const int effect = std::clamp(level - quarter, 0, quarter);
    const int blend = ((quarter - effect) * level + effect * equalised + quarter / 2) >> fadeBits;
    const int out = (mask[x] * level + (256 - mask[x]) * blend + 128) >> 8;
    dst[x] = static_cast<uint16_t>(std::clamp(out, 0, levels - 1));
  }
}

}  // namespace

int CLAHE(const Image* src, Image* dst, const Image* mask, int maskShift, int bits, int tiles) {
  const int width = src->width;
  const int height = src->height;
  const Grid grid = {tiles, width / tiles, height / tiles, bits, 1 << bits};
  const size_t rowTables = size_t(tiles) * grid.levels;

  ImageGuard fullMask;
  QHDR_TRY(CreateImage(fullMask.out(), width, height, QVL_PAF_GRAY));
  const Scratch<int32_t> tables(tiles * rowTables);
  const Scratch<int32_t> blended(kMaxWorkers * rowTables);
  const Scratch<Neighbours> columns(width);
  const Scratch<Neighbours> rows(height);
  if (!tables || !blended || !columns || !rows) return QHDR_ERR_NO_MEMORY;

  ScaleCopyPlane(fullMask->plane[0], width, height, fullMask->pitch[0], mask->plane[0], mask->width,
                 mask->height, mask->pitch[0], nullptr, maskShift);
  FindNeighbours(width, grid.tileWidth, tiles, columns.get());
  FindNeighbours(height, grid.tileHeight, tiles, rows.get());
  QHDR_TRY(ForEachItem(tiles * tiles, [&](int tile) {
    BuildTable(*src, grid, tile, tables.get() + int64_t{tile} * grid.levels);
    return QHDR_OK;
  }));
  ForRowBands(height, RowsPerBand(width), [&](int top, int bottom, int worker) {
    int32_t* rowTable = blended.get() + worker * rowTables;
    for (int y = top; y < bottom; ++y) {
      BlendTables(tables.get(), grid, rows[y], rowTable);
      InterpolateByLocalTable(Row<uint16_t>(*src, 0, y), Row<uint16_t>(*dst, 0, y),
                              Row<uint8_t>(*fullMask, 0, y), width, columns.get(), rowTable, grid);
    }
  });
  return QHDR_OK;
}
