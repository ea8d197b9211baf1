#include "engine/run.h"

#include <chrono>

#include "engine/checks.h"
#include "image/format.h"
#include "platform/log.h"

namespace {

// Refuses an output or frames that no run can serve; the caller's memory stays as it is.
int CheckImages(const Capture& capture, const Image* out, int32_t outFd, int bitDepth) {
  QHDR_TRY(CheckIonFD(outFd));
  QHDR_TRY(CheckInputImage(out));
  const uint32_t format = capture.images[0]->format;
  if (IsTenBitFrame(format) != (bitDepth > 8) ||
      (out->format != format && out->format != LowBitFormat(format))) {
    return Refuse(QHDR_ERR_UNSUPPORTED, "output of format 0x%x for frames of 0x%x", out->format,
                  format);
  }
  for (int i = 1; i < capture.inputCount; ++i) {
    if (LowBitFormat(capture.images[i]->format) != LowBitFormat(format)) {
      return Refuse(QHDR_ERR_UNSUPPORTED, "frame %d of format 0x%x with others of 0x%x", i,
                    capture.images[i]->format, format);
    }
  }
  return QHDR_OK;
}

int RunCapture(Engine* engine, Image* out, int32_t outFd, int bitDepth,
               const StepObserver& observer) {
  const Recipe* recipe = FindRecipe(engine->capture, bitDepth);
  if (!recipe) {
    const int mode = engine->capture.inputMode;
    return Refuse(QHDR_ERR_INPUT_MODE, "input mode %d with %d bits", mode, bitDepth);
  }
  QHDR_TRY(CheckImages(engine->capture, out, outFd, bitDepth));
  Run run(engine, *recipe, bitDepth, out, outFd);
  const int code = RunSteps(run, recipe->steps, observer);
  return code ? OutputReferenceOnFailure(run, code) : QHDR_OK;
}

}  // namespace

int RunSteps(Run& run, std::span<const Step> steps, const StepObserver& observer) {
  using Clock = std::chrono::steady_clock;
  for (const Step& step : steps) {
    const Clock::time_point start = Clock::now();
    const int code = step.run(run);
    const std::chrono::duration<double, std::milli> time = Clock::now() - start;
    if (observer) observer(step.name, code, time.count());
    if (code) return code;
  }
  return QHDR_OK;
}

void LogFailedStep(const char* step, int code, double) {
  if (code) __android_log_print(kLogError, "QEL_HDR", "%s: %s (%d)", step, ResultText(code), code);
}

int QHDR_Run(Engine* engine, Image* out, int32_t outIonFD, const StepObserver& observer) {
  const int code = RunCapture(engine, out, outIonFD, 8, observer);
  QHDR_ResetEngine(engine);
  return code;
}

int QHDR_Run_10Bit(Engine* engine, Image* out, int32_t outIonFD, const StepObserver& observer) {
  const int code = RunCapture(engine, out, outIonFD, 10, observer);
  QHDR_ResetEngine(engine);
  return code;
}
