#include "face/embedded_models.h"

// Placed by embedded_models.S.
#define EMBEDDED(name) \
  extern "C" __attribute__((visibility("hidden"))) const char name[], name##_end[]

EMBEDDED(detector_graph);
EMBEDDED(detector_weights);
EMBEDDED(landmark_graph);
EMBEDDED(landmark_weights);
EMBEDDED(verify_graph);
EMBEDDED(verify_weights);
EMBEDDED(portrait_graph);
EMBEDDED(portrait_weights);
EMBEDDED(portrait_gpu_graph);
EMBEDDED(portrait_gpu_weights);
EMBEDDED(face_mask_weights);

namespace {

uint32_t Bytes(const char* begin, const char* end) { return static_cast<uint32_t>(end - begin); }

}  // namespace

#define MODEL(name)                                                      \
  {                                                                      \
    name##_graph, Bytes(name##_graph, name##_graph_end), name##_weights, \
        Bytes(name##_weights, name##_weights_end)                        \
  }

const EmbeddedModel kDetectorModel = MODEL(detector);
const EmbeddedModel kLandmarkModel = MODEL(landmark);
const EmbeddedModel kVerifyModel = MODEL(verify);
const EmbeddedModel kPortraitModel320 = MODEL(portrait);
const EmbeddedModel kPortraitGpuModel320 = MODEL(portrait_gpu);

const float* const kFaceMaskWeights = reinterpret_cast<const float*>(face_mask_weights);
const uint32_t kFaceMaskWeightCount = Bytes(face_mask_weights, face_mask_weights_end) / 4;
