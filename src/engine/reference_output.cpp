// What the caller gets when a run fails: the reference frame.
#include "engine/frame_copy.h"
#include "engine/run.h"
#include "image/convert.h"
#include "image/crop.h"
#include "image/rect_resize.h"

int OutputReferenceOnFailure(const Run& run, int code) {
  Image reference = *run.callerReference;
  Image out = *run.callerOut;
  out.format = reference.format;  // 10-bit layouts are told apart below
  out.width &= ~1;
  out.height &= ~1;
  if (reference.width >= out.width && reference.height >= out.height) {
    const Rect window = CentreWindow(reference, out.width, out.height);
    QHDR_TRY(CopyImageRect(&out, nullptr, &reference, &window));
  } else {
    // The largest part of the frame that has the output's shape.
    Rect window = {0, 0, reference.width, reference.height};
    if (int64_t{out.width} * reference.height > int64_t{out.height} * reference.width) {
      window.bottom = static_cast<int>(int64_t{out.height} * reference.width / out.width);
    } else {
      window.right = static_cast<int>(int64_t{out.width} * reference.height / out.height);
    }
    Image part =
        FrameView(reference, CentreWindow(reference, Width(window) & ~1, Height(window) & ~1));
    window = {0, 0, part.width, part.height};
    QHDR_TRY(ImageResizeBasedRect(&part, &out, &window));
  }
  if (run.callerOut->format == QVL_PAF_P010_MSB) P010LsbToMsb(&out, &out);
  RepeatOddEdges(run.callerOut);
  return code;
}
