#include "face/portrait.h"

#include "face/face_list.h"
#include "face/model_input.h"
#include "face/model_runner.h"
#include "image/convert.h"
#include "image/format.h"
#include "image/upscale.h"
#include "platform/memory.h"

namespace {

// Frees the runner that it made, never one that was given.
class RunnerGuard {
 public:
  ~RunnerGuard() { ModelRunner_Destroy(&own_); }
  int Create() { return ModelRunner_Create(kPortraitModel, &own_); }
  ModelRunner* get() const { return own_; }

 private:
  ModelRunner* own_ = nullptr;
};

}  // namespace

int SegmentPortrait(const Image* image, Image* mask, uint32_t orientation, ModelRunner* runner) {
  if (orientation < 1 || orientation > 4) return QHDR_ERR_UNSUPPORTED;
  const auto turn = static_cast<uint32_t>(UprightTurn(static_cast<int>(orientation)));

  ImageGuard converted;
  if (image->format == QVL_PAF_YUV444P) {
    QHDR_TRY(CreateImage(converted.out(), image->width, image->height, QVL_PAF_NV21));
    YUV444ToNV21(image, converted.get());
    image = converted.get();
  } else if (!IsByteFrame(image->format)) {
    return QHDR_ERR_UNSUPPORTED;
  }

  RunnerGuard own;
  if (!runner) {
    QHDR_TRY(own.Create());
    runner = own.get();
  }
  uint32_t width, height, channels;
  QHDR_TRY(ModelRunner_GetOutputSize(runner, &width, &height, &channels));
  if (width != height) return QHDR_ERR_INVALID_PARAM;
  const int side = static_cast<int>(width);
  const int64_t pixels = int64_t{side} * side;
  const Scratch<uint8_t> input(pixels * 3), turned(pixels), upright(pixels);
  const Scratch<float> scores(pixels * channels);
  if (!input || !turned || !upright || !scores) return QHDR_ERR_NO_MEMORY;
  QHDR_TRY(ModelRunner_Process(runner, image, nullptr, turn, input.get()));
  QHDR_TRY(ModelRunner_GetOutput(runner, input.get(), scores.get()));
  MarkProbabilities(scores.get(), pixels, upright.get());
  QHDR_TRY(RotatePacked(360 - turn, upright.get(), turned.get(), 1, side, side));
  return ResizeNearestU8(turned.get(), side, side, side, mask->plane[0], mask->width, mask->height,
                         mask->pitch[0]);
}
