// Holds the Vulkan environment.
#pragma once

#include <memory>

#include "nn/core/options.h"
#include "nn/vulkan/environment.h"
#include "support/vulkan_driver.h"

// A network that has nothing but a place in the environment.
class VulkanUser {
 public:
  explicit VulkanUser(const kelp_options* options = nullptr) {
    net_->options = reinterpret_cast<uint64_t>(options);
    status_ = kelp_vk_acquire(net_.get());
  }
  ~VulkanUser() {
    kelp_vk_leave_slot(net_.get());
    kelp_vk_release();
  }
  VulkanUser(VulkanUser&&) = delete;
  int status() const { return status_; }
  uint32_t slot() const { return kelp_vk_model_slot(net_.get()); }

 private:
  std::unique_ptr<kelp_net> net_ = std::make_unique<kelp_net>();
  int status_;
};
