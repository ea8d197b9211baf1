// A built-in network, loaded.
#pragma once

#include <cstdint>

#include "face/embedded_models.h"
#include "nn/core/qeln.h"
#include "platform/memory.h"

class LoadedModel {
 public:
  LoadedModel() = default;
  ~LoadedModel() { Release(); }
  LoadedModel(const LoadedModel&) = delete;
  LoadedModel& operator=(const LoadedModel&) = delete;

  // Replaces what was loaded. Returns 0, 1 (no memory), 2 (no model) or the runtime's code.
  [[nodiscard]] int Load(const EmbeddedModel& model);
  kelp_net* get() const { return net_; }  // null before Load, and when it failed

 private:
  void Release() {
    if (net_) QelN_release(net_);
    net_ = nullptr;
  }

  kelp_net* net_ = nullptr;
  Scratch<uint8_t> workspace_;
};
