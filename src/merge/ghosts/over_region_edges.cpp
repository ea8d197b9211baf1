#include "image/crop.h"
#include "image/downscale.h"
#include "image/format.h"
#include "image/gray_ops.h"
#include "merge/ghosts/over_region.h"

int ZigzagMask(const Image* frame, Image* small, int shift, Image* out, Image* scratch) {
  QHDR_TRY(DownscaleImage(frame, small, 1 << shift, nullptr));
  // The edges at small size fit into the scratch plane until they are enlarged.
  Image edges = GrayView(*small);
  edges.plane[0] = scratch->plane[0];
  edges.pitch[0] = PaddedPitch(small->width);
  QHDR_TRY(OverEdge(small, &edges));
  Upscale(&edges, out, shift);

  CopyGray(scratch, frame);
  QHDR_TRY(MaxFilter(scratch));
  QHDR_TRY(MaxFilter(scratch));
  MapPixels(
      out, [](int edge, int luma) { return edge ? luma : 0; }, out, scratch);
  return QHDR_OK;
}

int OverEdge(const Image* image, Image* out) {
  const int width = image->width, height = image->height;
  ImageGuard bright;
  QHDR_TRY(CreateImage(bright.out(), width, height, QVL_PAF_GRAY));
  Threshold(image, bright.get(), 240);
  Dilate(bright.get(), 1);
  Erode(bright.get(), 1);
  QHDR_TRY(Open(bright.get(), 2));
  QHDR_TRY(
      RemoveSmallBlobsBuf(bright->plane[0], width, height, bright->pitch[0], width * height / 500));
  CopyGray(out, bright.get());
  Erode(out, 2);
  Dilate(bright.get(), 2);
  AndNotMask(bright->plane[0], bright->pitch[0], out->plane[0], out->pitch[0], out->plane[0],
             out->pitch[0], width, height);
  return QHDR_OK;
}
