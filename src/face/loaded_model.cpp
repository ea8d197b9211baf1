#include "face/loaded_model.h"

int LoadedModel::Load(const EmbeddedModel& model) {
  Release();
  if (!model.graph || !model.weights) return kelp_bad_argument;
  // The runtime aligns the workspace itself, and may lose 15 bytes by that.
  const uint32_t bytes = QelN_query_model(model.graph, kelp_query_work_size) + 15;
  if (!workspace_.Allocate(bytes)) return kelp_no_memory;
  return static_cast<int>(QelN_load_model(&net_, model.graph, model.graphBytes, model.weights,
                                          model.weightsBytes, workspace_.get(), bytes, nullptr));
}
