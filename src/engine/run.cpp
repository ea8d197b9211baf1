#include "engine/run.h"

namespace {

constexpr Stage k8BitStages[] = {
    {"ModeSetup", ModeSetupStage},
    {"BufferMode", BufferModeStage},
    {"WorkAlloc", WorkAllocStage},
    {"SmallImg", SmallImgStage},
    {"GlobalAlign", GlobalAlignStage},
    {"GlobalWarp", GlobalWarpStage},
    {"GhostDetect", GhostDetectStage},
    {"LowImgModify", LowImgModifyStage},
    {"HighGhostRepair", HighGhostRepairStage},
    {"NoHighGhostRepair", NoHighGhostRepairStage},
    {"OverRegion", OverRegionStage},
    {"LocalAlign", LocalAlignStage},
    {"MaskConstruct", MaskConstructStage},
    {"HiddenLight", HiddenLightStage},
    {"ZigzagOrBright", ZigzagOrBrightStage},
    {"Fusion", FusionStage},
    {"Finish", FinishStage},
};

constexpr Stage k10BitStages[] = {
    {"ModeSetup", ModeSetupStage},
    {"BufferMode", BufferModeStage},
    {"WorkAlloc", WorkAllocStage},
    {"SmallImg", SmallImgStage},
    {"GlobalAlign", GlobalAlignStage},
    {"GlobalWarp", GlobalWarpStage},
    {"GhostDetect", GhostDetectStage},
    {"NoHighGhostRepair", NoHighGhostRepairStage},
    {"HighGhostRepair", HighGhostRepairStage},
    {"LocalAlign", LocalAlignStage},
    {"HiddenLight", HiddenLightStage},
    {"Fusion", FusionStage},
    {"Finish", FinishStage},
};

int RunStages(Run& run) {
  for (const Stage& stage : StagesOf(run.bitDepth)) QHDR_TRY(stage.run(run));
  return QHDR_OK;
}

int RunCapture(Engine* engine, Image* out, int32_t outIonFD, int bitDepth) {
  int code;
  {
    Run run(engine, out, outIonFD, bitDepth);
    code = RunCheckStage(run);
    if (code == QHDR_OK) {
      code = RunStages(run);
      if (code != QHDR_OK) code = OutputReferenceOnFailure(run, code);
    }
  }
  QHDR_ResetEngine(engine);
  return code;
}

}  // namespace

std::span<const Stage> StagesOf(int bitDepth) {
  if (bitDepth > 8) return k10BitStages;
  return k8BitStages;
}

int QHDR_Run(Engine* engine, Image* out, int32_t outIonFD) {
  return RunCapture(engine, out, outIonFD, 8);
}

int QHDR_Run_10Bit(Engine* engine, Image* out, int32_t outIonFD) {
  return RunCapture(engine, out, outIonFD, 10);
}
