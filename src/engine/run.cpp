#include "engine/run.h"

namespace {

using Stage = int (*)(Run&);

// Runs end with the reference frame after these, until the others are there.
constexpr Stage k8BitStages[] = {ModeSetupStage, BufferModeStage, WorkAllocStage, SmallImgStage};
constexpr Stage k10BitStages[] = {ModeSetupStage, BufferModeStage, WorkAllocStage, SmallImgStage};

template <size_t kCount>
int RunStages(Run& run, const Stage (&stages)[kCount]) {
  for (const Stage stage : stages) QHDR_TRY(stage(run));
  return QHDR_ERR_UNSUPPORTED;
}

template <size_t kCount>
int RunCapture(Engine* engine, Image* out, int32_t outIonFD, int bitDepth,
               const Stage (&stages)[kCount]) {
  int code;
  {
    Run run(engine, out, outIonFD, bitDepth);
    code = RunCheckStage(run);
    if (code == QHDR_OK) {
      code = RunStages(run, stages);
      if (code != QHDR_OK) code = OutputReferenceOnFailure(run, code);
    }
  }
  QHDR_ResetEngine(engine);
  return code;
}

}  // namespace

int QHDR_Run(Engine* engine, Image* out, int32_t outIonFD) {
  return RunCapture(engine, out, outIonFD, 8, k8BitStages);
}

int QHDR_Run_10Bit(Engine* engine, Image* out, int32_t outIonFD) {
  return RunCapture(engine, out, outIonFD, 10, k10BitStages);
}
