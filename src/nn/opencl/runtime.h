// The GPU as the networks see it: one device, context and queue for the process, and
// the kernels' programs, built once each.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "nn/opencl/kernel_registry.h"
#include "nn/opencl/kernel_set.h"
#include "nn/opencl/library.h"

struct ocl_program {
  cl_program program;
  std::vector<kernel_block> blocks;  // of its entry points
};

class ocl_runtime {
 public:
  static ocl_runtime& get();

  // Counts a user, whatever the result; the first one starts OpenCL. False when it
  // couldn't: nobody gets it then until all users are gone.
  [[nodiscard]] bool acquire();
  // Gives one user back. With the last one everything is closed.
  void release();

  // The program of a kernel in one variant, as "relu_image_half"; null when there is none
  // or it doesn't build. Lives as long as the runtime has users.
  const ocl_program* program(const std::string& name);

  // They stay as they are while there are users.
  cl_device_id device() const { return device_; }
  cl_context context() const { return context_; }
  cl_command_queue queue() const { return queue_; }  // in order
  uint32_t vendor() const { return vendor_; }
  // Tensors are images, else buffers.
  bool uses_images() const { return uses_images_; }
  const std::string& kernel_set() const { return kernel_set_; }

  // Waits for everything enqueued.
  [[nodiscard]] bool finish();
  // Sends it to the device, and doesn't wait.
  [[nodiscard]] bool flush();

  // Keeps a path of at most 1024 characters for the caller; we don't use it. False, and
  // the old one stays, for null and longer ones.
  [[nodiscard]] bool set_path(const char* path);
  const std::string& path() const { return path_; }

 private:
  ocl_runtime() = default;
  bool start();
  bool find_device();
  bool create_context();
  bool create_queue();
  std::string text(cl_uint what) const;
  cl_program build(const kernel_binary& binary) const;

  std::mutex mutex_;
  uint32_t users_ = 0;
  cl_platform_id platform_ = nullptr;
  cl_device_id device_ = nullptr;
  cl_context context_ = nullptr;
  cl_command_queue queue_ = nullptr;
  uint32_t vendor_ = gpu_unknown;
  bool uses_images_ = false;
  std::string kernel_set_;
  std::string language_;  // option that chooses the version of OpenCL C
  std::map<std::string, ocl_program> programs_;
  std::string path_;
};
