#include "nn/opencl/runtime.h"

#include <cstring>
#include <string_view>

namespace {

// Found in CL_DEVICE_VENDOR; the first hit wins. Whole names, since processors that run
// OpenCL have similar ones ("GenuineIntel"): there the networks' own CPU operators are
// faster.
struct vendor_name {
  std::string_view text;
  gpu_vendor vendor;
};
constexpr vendor_name vendor_names[] = {
    {"Intel(R)", gpu_intel},
    {"NVIDIA", gpu_nvidia},
    {"Advanced Micro Devices", gpu_amd},
    {"QUALCOMM", gpu_qualcomm},
    {"ARM", gpu_arm},
    {"Imagination Technologies", gpu_imagination},
    {"Vivante", gpu_vivante},
    {"Samsung", gpu_samsung},
    {"Qualcomm", gpu_qualcomm_laptop},
    {"HUAWEI", gpu_huawei},
};

uint32_t classify(const std::string& vendor) {
  for (const vendor_name& name : vendor_names) {
    if (vendor.find(name.text) != vendor.npos) return name.vendor;
  }
  return gpu_unknown;
}

// Work groups that don't divide the work need OpenCL C 2.0 or later; some devices of
// version 3 have no 2.0 any more.
std::string language_option(const std::string& device_version) {
  if (device_version.starts_with("OpenCL 3")) return "-cl-std=CL3.0";
  if (device_version.starts_with("OpenCL 2")) return "-cl-std=CL2.0";
  return "";
}

}  // namespace

ocl_runtime& ocl_runtime::get() {
  static ocl_runtime runtime;
  return runtime;
}

bool ocl_runtime::acquire() {
  std::lock_guard guard(mutex_);
  return users_++ == 0 ? start() : queue_ != nullptr;
}

void ocl_runtime::release() {
  std::lock_guard guard(mutex_);
  if (users_ == 0 || --users_ > 0) return;
  for (const auto& [name, program] : programs_) cl.clReleaseProgram(program.program);
  programs_.clear();
  if (queue_) {
    cl.clFinish(queue_);
    cl.clReleaseCommandQueue(queue_);
  }
  if (context_) cl.clReleaseContext(context_);
  queue_ = nullptr;
  context_ = nullptr;
  device_ = nullptr;
  platform_ = nullptr;
  kernel_set_.clear();
  close_ocl_library();
}

bool ocl_runtime::start() {
  if (!open_ocl_library() || !find_device()) return false;
  const uint32_t vendor = classify(text(CL_DEVICE_VENDOR));
  if (vendor == gpu_unknown) return false;
  vendor_ = vendor;
  uses_images_ = vendor == gpu_qualcomm || vendor == gpu_qualcomm_laptop;
  if (!create_context() || !create_queue()) return false;
  const device_texts texts = {text(CL_DEVICE_NAME), text(CL_DEVICE_VERSION),
                              text(CL_DRIVER_VERSION)};
  kernel_set_ = select_kernel_set(vendor, texts);
  language_ = language_option(texts.version);
  return true;
}

// The first GPU of the first platform; without GPUs, its first device.
bool ocl_runtime::find_device() {
  if (cl.clGetPlatformIDs(1, &platform_, nullptr) || !platform_) return false;
  const cl_int code = cl.clGetDeviceIDs(platform_, CL_DEVICE_TYPE_GPU, 1, &device_, nullptr);
  if (code == CL_DEVICE_NOT_FOUND) device_ = nullptr;
  if (code && code != CL_DEVICE_NOT_FOUND) return false;
  if (device_) return true;
  return cl.clGetDeviceIDs(platform_, CL_DEVICE_TYPE_ALL, 1, &device_, nullptr) == CL_SUCCESS &&
         device_;
}

// Empty when the device doesn't tell.
std::string ocl_runtime::text(cl_uint what) const {
  size_t size = 0;
  if (cl.clGetDeviceInfo(device_, what, 0, nullptr, &size) || size == 0) return "";
  std::string result(size, '\0');
  if (cl.clGetDeviceInfo(device_, what, size, result.data(), nullptr)) return "";
  return result.c_str();  // without the final zero
}

bool ocl_runtime::create_context() {
  // The camera's preview has the GPU first, but our work is to run fast when it runs.
  constexpr intptr_t hints[] = {CL_CONTEXT_PERF_HINT_QCOM, CL_PERF_HINT_HIGH_QCOM,
                                CL_CONTEXT_PRIORITY_HINT_QCOM, CL_PRIORITY_HINT_LOW_QCOM, 0};
  cl_int error = CL_INVALID_VALUE;
  context_ = cl.clCreateContext(vendor_ == gpu_qualcomm ? hints : nullptr, 1, &device_, nullptr,
                                nullptr, &error);
  return context_ && !error;
}

bool ocl_runtime::create_queue() {
  cl_int error = CL_INVALID_VALUE;
  cl_command_queue queue;
  if (vendor_ != gpu_imagination &&
      text(CL_DEVICE_EXTENSIONS).find("cl_khr_priority_hints") != std::string::npos) {
    constexpr cl_ulong properties[] = {CL_QUEUE_PRIORITY_KHR, CL_QUEUE_PRIORITY_LOW_KHR, 0};
    queue = cl.clCreateCommandQueueWithProperties(context_, device_, properties, &error);
  } else {
    queue = cl.clCreateCommandQueue(context_, device_, 0, &error);
  }
  if (queue && error) cl.clReleaseCommandQueue(queue);
  queue_ = error ? nullptr : queue;
  return queue_ != nullptr;
}

bool ocl_runtime::finish() { return cl.clFinish(queue_) == CL_SUCCESS; }
bool ocl_runtime::flush() { return cl.clFlush(queue_) == CL_SUCCESS; }

bool ocl_runtime::set_path(const char* path) {
  constexpr size_t longest = 1024;
  if (!path || strnlen(path, longest + 1) > longest) return false;
  std::lock_guard guard(mutex_);
  path_ = path;
  return true;
}

const ocl_program* ocl_runtime::program(const std::string& name) {
  std::lock_guard guard(mutex_);
  const auto found = programs_.find(name);
  if (found != programs_.end()) return &found->second;
  const kernel_binary* binary = find_kernel_binary(name, "_arm64" + kernel_set_);
  const cl_program built = binary ? build(*binary) : nullptr;
  return built ? &(programs_[name] = {built, binary->blocks}) : nullptr;
}

cl_program ocl_runtime::build(const kernel_binary& binary) const {
  cl_int error = CL_INVALID_VALUE;
  cl_program program;
  std::string text, options;
  if (read_kernel_text(binary, &text)) {
    const char* start = text.data();
    const size_t size = text.size();
    program = cl.clCreateProgramWithSource(context_, 1, &start, &size, &error);
    options = language_;
  } else {
    const uint8_t* data = binary.data;
    program =
        cl.clCreateProgramWithBinary(context_, 1, &device_, &binary.size, &data, nullptr, &error);
  }
  if (!program) return nullptr;
  if (!error) error = cl.clBuildProgram(program, 1, &device_, options.c_str(), nullptr, nullptr);
  if (!error) return program;
  cl.clReleaseProgram(program);
  return nullptr;
}
