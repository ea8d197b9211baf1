// A network as a co-processor has it: made of nothing but what was handed over, and run
// on the processor.
#pragma once

#include <cstring>
#include <vector>

#include "nn/core/qeln.h"

class HostNet {
 public:
  HostNet(const void* image, size_t image_bytes, const void* weights, size_t weights_bytes,
          size_t work_bytes)
      : image_(Copy(image, image_bytes)),
        weights_(Copy(weights, weights_bytes)),
        workspace_(work_bytes / 8 + 2) {
    const uint32_t key = kelp_device_cpu;
    std::memcpy(reinterpret_cast<char*>(image_.data()) + 44, &key, sizeof key);
    status_ = QelN_load_model(&net_, image_.data(), static_cast<uint32_t>(image_bytes),
                              weights_.data(), static_cast<uint32_t>(weights_bytes),
                              workspace_.data(), static_cast<uint32_t>(work_bytes), nullptr);
  }
  ~HostNet() {
    if (net_) QelN_release(net_);
  }
  HostNet(const HostNet&) = delete;
  HostNet& operator=(const HostNet&) = delete;

  kelp_net* get() const { return net_; }
  uint32_t status() const { return status_; }

 private:
  static std::vector<uint64_t> Copy(const void* from, size_t bytes) {
    std::vector<uint64_t> copy((bytes + 7) / 8);
    std::memcpy(copy.data(), from, bytes);
    return copy;
  }

  std::vector<uint64_t> image_, weights_, workspace_;
  kelp_net* net_ = nullptr;
  uint32_t status_;
};
