// What the caller gets when a run fails: the reference frame.
#include "engine/frame_copy.h"
#include "engine/run.h"
#include "image/convert.h"

int OutputReferenceOnFailure(const Run& run, int code) {
  Image reference = *run.callerReference;
  Image out = *run.callerOut;
  out.format = reference.format;  // 10-bit layouts are told apart below
  out.width &= ~1;
  out.height &= ~1;
  if (reference.width < out.width || reference.height < out.height) return code;
  const Rect window = CentreWindow(reference, out.width, out.height);
  QHDR_TRY(CopyImageRect(&out, nullptr, &reference, &window));
  if (run.highBitInput && run.callerOut->format == QVL_PAF_P010_MSB) P010LsbToMsb(&out, &out);
  RepeatOddEdges(run.callerOut);
  return code;
}
