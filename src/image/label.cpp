#include "image/label.h"

#include <algorithm>
#include <cstring>

#include "image/mask_regions.h"
#include "image/plane_ops.h"
#include "platform/memory.h"

namespace {

// A working label. Each run of pixels gets one; where runs turn out to touch, the
// younger labels are hung below the oldest, which is the largest number. Label 0 is
// the background.
struct Node {
  uint32_t parent;  // 0 for a root
  uint32_t region;  // final number
  uint32_t area;
  uint32_t left;
  uint32_t top;
  uint32_t right;
  uint32_t bottom;
};

class Scan {
 public:
  Scan(const LabelContext& context, Node* nodes)
      : context_(context), nodes_(nodes), nextLabel_(context.maxRegions - 1) {
    nodes_[0] = {};
  }

  // Labels the run of columns start to end - 1 of row y. The row above is done.
  void AddRun(int start, int end, int y, bool corners) {
    uint32_t* row = context_.labels + int64_t{y} * context_.width;
    const uint32_t label = y > 0 ? FindNeighbour(row - context_.width, std::max(start - corners, 0),
                                                 std::min(end + corners, context_.width))
                                 : 0;
    const uint32_t length = end - start, left = start, right = end - 1, line = y;
    if (label != 0) {
      Node& node = nodes_[label];
      node.area += length;
      node.left = std::min(node.left, left);
      node.right = std::max(node.right, right);
      node.bottom = line;
      std::fill(row + start, row + end, label);
    } else if (nextLabel_ > 0) {
      nodes_[nextLabel_] = {0, 0, length, left, line, right, line};
      std::fill(row + start, row + end, nextLabel_--);
    }
  }

  // Adds the labels up to regions, numbered from the oldest on; returns how many.
  int ResolveLabelRegions() {
    uint32_t count = 0;
    for (uint32_t label = context_.maxRegions - 1; label > nextLabel_; --label) {
      Node& node = nodes_[label];
      if (node.parent == 0) {
        node.region = ++count;
        context_.regions[count - 1] = {node.area, count - 1,  node.left,
                                       node.top,  node.right, node.bottom};
        continue;
      }
      node.region = nodes_[node.parent].region;
      LabelRegion& region = context_.regions[node.region - 1];
      region.area += node.area;
      region.left = std::min(region.left, node.left);
      region.top = std::min(region.top, node.top);
      region.right = std::max(region.right, node.right);
      region.bottom = std::max(region.bottom, node.bottom);
    }
    return static_cast<int>(count);
  }

 private:
  // The label that joins all runs found in columns start to end - 1 of a row, or 0.
  uint32_t FindNeighbour(const uint32_t* row, int start, int end) {
    int runs = 0;
    uint32_t only = 0, oldest = 0;
    ForRuns(row, start, end, [&](uint32_t label) {
      ++runs;
      only = label;
      while (nodes_[label].parent != 0) label = nodes_[label].parent;
      oldest = std::max(oldest, label);
    });
    if (runs < 2) return only;
    ForRuns(row, start, end, [&](uint32_t label) {
      while (label != 0) {
        const uint32_t parent = nodes_[label].parent;
        if (label < oldest) nodes_[label].parent = oldest;
        label = parent;
      }
    });
    return oldest;
  }

  template <typename Function>
  static void ForRuns(const uint32_t* row, int start, int end, Function&& run) {
    for (int x = start; x < end; ++x) {
      if (row[x] != 0 && (x == start || row[x - 1] == 0)) run(row[x]);
    }
  }

  const LabelContext& context_;
  Node* nodes_;
  uint32_t nextLabel_;  // labels are handed out downwards
};

// Sets all pixels of the chosen regions to `value`.
template <typename Chosen>
void Paint(const MaskRegions& regions, const Image& mask, uint8_t value, Chosen&& chosen) {
  for (const LabelRegion& region : regions) {
    if (!chosen(region)) continue;
    regions.ForPixels(region, [&](int x, int y) { Row<uint8_t>(mask, 0, y)[x] = value; });
  }
}

constexpr int kMaxRegions = 256;

}  // namespace

int InitLabeler(LabelContext* context, int x0, int y0, int width, int height, int pitch, int spare,
                int maxRegions) {
  *context = {nullptr, nullptr, x0, y0, width, height, pitch, spare, 0, maxRegions};
  context->regions =
      static_cast<LabelRegion*>(MMemAlloc(nullptr, int64_t{maxRegions} * sizeof(LabelRegion)));
  context->labels =
      static_cast<uint32_t*>(MMemAlloc(nullptr, int64_t{width} * height * sizeof(uint32_t)));
  if (!context->regions || !context->labels) {
    FreeLabeler(context);
    return QHDR_ERR_NO_MEMORY;
  }
  std::fill_n(context->regions, maxRegions, LabelRegion{});
  return QHDR_OK;
}

void FreeLabeler(LabelContext* context) {
  MMemFree(nullptr, context->labels);
  MMemFree(nullptr, context->regions);
  context->labels = nullptr;
  context->regions = nullptr;
}

void LabelComponents(LabelContext* context, const uint8_t* mask, int connectivity,
                     uint8_t foreground, bool writeFinal) {
  const int64_t pixels = int64_t{context->width} * context->height;
  std::fill_n(context->regions, context->maxRegions, LabelRegion{});
  std::fill_n(context->labels, pixels, 0);
  const Scratch<Node> nodes(context->maxRegions);
  if (!nodes) {
    context->regionCount = -2;
    return;
  }

  Scan scan(*context, nodes.get());
  for (int y = 0; y < context->height; ++y) {
    const uint8_t* row = mask + int64_t{context->y0 + y} * context->pitch + context->x0;
    int start = context->width;
    while (const void* last = memrchr(row, foreground, start)) {
      const int end = static_cast<int>(static_cast<const uint8_t*>(last) - row) + 1;
      start = end - 1;
      while (start > 0 && row[start - 1] == foreground) --start;
      scan.AddRun(start, end, y, connectivity != 4);
    }
  }
  context->regionCount = scan.ResolveLabelRegions();
  if (!writeFinal) return;
  for (int64_t i = 0; i < pixels; ++i) {
    if (context->labels[i] != 0) context->labels[i] = nodes[context->labels[i]].region;
  }
}

int EraseSmallBlobs(uint8_t* mask, int width, int height, int pitch, int r) {
  const Scratch<uint8_t> opened(int64_t{width} * height);
  if (!opened) return QHDR_ERR_NO_MEMORY;
  CopyPlane(opened.get(), width, mask, pitch, width, height);
  ErodeMask(opened.get(), width, width, height, r, nullptr);
  DilateMask(opened.get(), width, width, height, r + 2, nullptr);
  for (int y = 0; y < height; ++y) {
    const uint8_t* keep = opened.get() + int64_t{y} * width;
    uint8_t* row = mask + int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) row[x] = row[x] == 255 && keep[x] == 255 ? 255 : 0;
  }
  return QHDR_OK;
}

int FillMaskGaps(uint8_t* mask, int width, int height, int pitch, int r) {
  const Scratch<uint8_t> closed(int64_t{width} * height);
  if (!closed) return QHDR_ERR_NO_MEMORY;
  CopyPlane(closed.get(), width, mask, pitch, width, height);
  DilateMask(closed.get(), width, width, height, r, nullptr);
  ErodeMask(closed.get(), width, width, height, r, nullptr);
  for (int y = 0; y < height; ++y) {
    const uint8_t* fill = closed.get() + int64_t{y} * width;
    uint8_t* row = mask + int64_t{y} * pitch;
    for (int x = 0; x < width; ++x) row[x] = fill[x] != 0 ? 255 : row[x];
  }
  return QHDR_OK;
}

int RemoveSmallBlobs(Image* mask, int maxArea) {
  MaskRegions regions;
  QHDR_TRY(regions.Find(mask, MostLabels(*mask)));
  Paint(regions, *mask, 0,
        [&](const LabelRegion& region) { return static_cast<int>(region.area) <= maxArea; });
  return QHDR_OK;
}

int RemoveSmallBlobsBuf(uint8_t* mask, int width, int height, int pitch, int maxArea) {
  Image image = {QVL_PAF_GRAY, width, height, {mask}, {pitch}};
  return RemoveSmallBlobs(&image, maxArea);
}

int KeepBlobsOverlapping(Image* mask, const Image* ref, int minOverlap) {
  MaskRegions regions;
  QHDR_TRY(regions.Find(mask, kMaxRegions));
  Paint(regions, *mask, 0, [&](const LabelRegion& region) {
    int overlap = 0;
    regions.ForPixels(region, [&](int x, int y) { overlap += Row<uint8_t>(*ref, 0, y)[x] != 0; });
    return overlap <= minOverlap;
  });
  return QHDR_OK;
}

int FillSmallHoles(Image* mask, int r, int maxArea) {
  const int width = mask->width, height = mask->height;
  const Scratch<uint8_t> filled(int64_t{width} * height);
  if (!filled) return QHDR_ERR_NO_MEMORY;
  CopyPlane(filled.get(), width, mask->plane[0], mask->pitch[0], width, height);
  DilateMask(filled.get(), width, width, height, r, nullptr);

  const Image work = {QVL_PAF_GRAY, width, height, {filled.get()}, {width}};
  MaskRegions holes;
  QHDR_TRY(holes.Find(&work, kMaxRegions, 0));
  Paint(holes, work, 255,
        [&](const LabelRegion& hole) { return static_cast<int>(hole.area) <= maxArea; });
  ErodeMask(filled.get(), width, width, height, r, nullptr);
  CopyPlane(mask->plane[0], mask->pitch[0], filled.get(), width, width, height);
  return QHDR_OK;
}
