/*
 * Compiles one kernel, binds its arguments in the order of the calls, launches it and copies
 * results back to the caller. Each argument call fills the next slot, and those with a target also
 * queue a read-back, which Run performs after the launch. Targets are kept as pointers and have to
 * outlive Run. Any failure clears sound_; from then on no argument is set and Run returns false.
 * The other functions make, compute and compare tensors, and ExpectInEveryForm repeats a launch
 * for each way a device may store them.
 */
#include "support/kernel_run.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstring>
#include <random>

#include "nn/core/half.h"

namespace {

// The machine's driver, opened once.
struct Device {
  static void Missing(const char* name) { std::fprintf(stderr, "OpenCL lacks %s\n", name); }
// The list of functions is expanded twice, here into members and in the constructor into lookups,
// so both have the same names. Inside this struct a call such as clCreateContext means the member.
#define DECLARE_ENTRY(name, ...) OpenCLEntry<__VA_ARGS__, Missing> name{#name};
  QHDR_OPENCL_FUNCTIONS(DECLARE_ENTRY)
  cl_device_id device = nullptr;
  cl_context context = nullptr;
  cl_command_queue queue = nullptr;

  Device() {
    void* library = dlopen("libOpenCL.so.1", RTLD_NOW);
#define FIND_ENTRY(name, ...) name.Set(dlsym(library, #name));
    QHDR_OPENCL_FUNCTIONS(FIND_ENTRY)
    cl_platform_id platform = nullptr;
    cl_int error = 0;
    clGetPlatformIDs(1, &platform, nullptr);
    // The first device of any type will do, a processor as well as a GPU.
    clGetDeviceIDs(platform, CL_DEVICE_TYPE_ALL, 1, &device, nullptr);
    context = clCreateContext(nullptr, 1, &device, nullptr, nullptr, &error);
    queue = clCreateCommandQueueWithProperties(context, device, nullptr, &error);
  }
};

// Opened by the first call and shared by all runs.
Device& TheDevice() {
  static Device device;
  return device;
}

std::vector<uint8_t> Encode(const std::vector<float>& values, bool halves) {
  std::vector<uint8_t> bytes(values.size() * (halves ? 2 : 4));
  for (size_t i = 0; i < values.size(); ++i) {
    const uint16_t half = kelp_f32_to_f16(values[i]);
    std::memcpy(&bytes[i * (halves ? 2 : 4)], halves ? static_cast<const void*>(&half) : &values[i],
                halves ? 2 : 4);
  }
  return bytes;
}

// The target's size decides how much is read, so bytes needs at least that many elements. The two
// bytes copied first are ignored for floats.
void Decode(const std::vector<uint8_t>& bytes, bool halves, std::vector<float>* values) {
  for (size_t i = 0; i < values->size(); ++i) {
    uint16_t half;
    std::memcpy(&half, &bytes[i * 2], 2);
    if (halves) {
      (*values)[i] = kelp_f16_to_f32(half);
    } else {
      std::memcpy(&(*values)[i], &bytes[i * 4], 4);
    }
  }
}

// The pitches stay 0, which tells OpenCL that the rows and slices in host memory follow each other
// without gaps.
cl_image_desc ImageSize(cl_uint type, size_t width, size_t height, size_t depth) {
  cl_image_desc image = {};
  image.image_type = type;
  image.image_width = width;
  image.image_height = height;
  image.image_depth = depth;
  return image;
}

// A texel holds four columns. A tensor 10 wide and 6 high is padded to 12 x 8, so each slice is 3
// x 8 texels.
cl_image_desc ImageOf(const Tensor& tensor) {
  return ImageSize(CL_MEM_OBJECT_IMAGE3D, tensor.row() / 4, tensor.plane() / tensor.row(),
                   tensor.planes());
}

}  // namespace

// Values are multiples of 1/32 from -2 to 2. The padding keeps 30000, still within a half's range,
// so a kernel that lets it into a result is far off.
Tensor NoiseTensor(Extents extents, int seed) {
  Tensor tensor(extents, 30000);
  std::mt19937 random(seed);
  for (int p = 0; p < tensor.planes(); ++p) {
    for (int y = 0; y < extents.h; ++y) {
      for (int x = 0; x < extents.w; ++x) tensor.at(p, y, x) = int(random() % 129 - 64) / 32.0f;
    }
  }
  return tensor;
}

testing::AssertionResult SameTensors(const Tensor& expected, const Tensor& actual,
                                     const TensorForm& form, double tolerance) {
  for (int z = 0; z < expected.planes(); ++z) {
    for (int y = 0; y < expected.size.h; ++y) {
      for (int x = 0; x < expected.size.w; ++x) {
        const float want = expected.at(z, y, x), got = actual.at(z, y, x);
        // Relative to the expected value above 1, absolute below. By default halves may be off by
        // 0.002 and floats by 0.00001; at an expected 10 that is ten times as much.
        const double allowed = form.halves ? 1e-3 + 100 * tolerance : tolerance;
        // Asked this way round, a NaN fails too, as no comparison with it is true.
        if (std::abs(got - want) <= allowed * std::max(1.0f, std::abs(want))) continue;
        return testing::AssertionFailure() << "plane " << z << ", row " << y << ", column " << x
                                           << ": " << got << " instead of " << want;
      }
    }
  }
  return testing::AssertionSuccess();
}

WeightTable NoiseWeights(int rows, int channels, int taps, int seed) {
  WeightTable table{rows, channels, taps, std::vector<float>(size_t(rows) * channels * taps)};
  std::mt19937 random(seed);
  for (float& value : table.values) value = int(random() % 65 - 32) / 32.0f;
  return table;
}

// The form's name completes the kernel's, so each form has a program of its own. After an early
// return program_ and kernel_ are still null, which the destructor checks.
KernelRun::KernelRun(const std::string& kernel, const TensorForm& form, int entry)
    : form_(form), binary_(find_kernel_binary(kernel + form.name, "_arm64")), entry_(entry) {
  Device& cl = TheDevice();
  std::string text;
  if (!binary_ || !read_kernel_text(*binary_, &text)) {
    sound_ = false;
    return;
  }
  const char* source = text.c_str();
  cl_int error = 0;
  program_ = cl.clCreateProgramWithSource(cl.context, 1, &source, nullptr, &error);
  sound_ = cl.clBuildProgram(program_, 1, &cl.device, "-cl-std=CL3.0", nullptr, nullptr) == 0;
  std::vector<char> log(100000);
  cl.clGetProgramBuildInfo(program_, cl.device, CL_PROGRAM_BUILD_LOG, log.size(), log.data(),
                           nullptr);
  // Warnings count as failures. The log starts zero-filled, so it reads as an empty string when
  // the driver writes nothing.
  if (std::strstr(log.data(), "warning")) sound_ = false;
  if (!sound_) {
    std::printf("%s%s:\n%s\n", kernel.c_str(), form.name, log.data());
    return;
  }
  kernel_ = cl.clCreateKernel(program_, ("encrypted_kernel_name_" + std::to_string(entry)).c_str(),
                              &error);
  sound_ = error == 0;
}

// The memory objects work inside the guarded arrays, so they are released here, before the members
// and with them the arrays are destroyed.
KernelRun::~KernelRun() {
  Device& cl = TheDevice();
  for (cl_mem memory : memory_) cl.clReleaseMemObject(memory);
  if (kernel_) cl.clReleaseKernel(kernel_);
  if (program_) cl.clReleaseProgram(program_);
}

// Keeps the handle for the destructor, then binds it: OpenCL wants the address of the handle as
// the argument's value.
void KernelRun::Add(cl_mem memory) {
  memory_.push_back(memory);
  Value(&memory, sizeof memory);
}

void KernelRun::Add(const std::vector<float>& values, const cl_image_desc* image,
                    std::vector<float>* target) {
  if (!sound_) return;
  Device& cl = TheDevice();
  const size_t element = form_.halves ? 2 : 4;
  const std::vector<uint8_t> bytes = Encode(values, form_.halves);
  // Four elements per texel: an image of 3 x 8 x 2 in halves takes 3 * 4 * 2 * 8 * 2 = 384 bytes.
  // 2-D images have depth 0, which counts as one slice.
  const size_t count = image ? image->image_width * 4 * element * image->image_height *
                                   std::max<size_t>(image->image_depth, 1)
                             : bytes.size();
  // The driver works in place, so that a kernel that goes too far ends the test.
  const auto& memory = *guarded_.emplace_back(std::make_unique<GuardedArray<uint8_t>>(count));
  std::memcpy(memory.data(), bytes.data(), std::min(count, bytes.size()));
  const cl_bitfield flags = CL_MEM_READ_WRITE | CL_MEM_USE_HOST_PTR;
  cl_int error = 0;
  if (!image) {
    Add(cl.clCreateBuffer(cl.context, flags, count, memory.data(), &error));
  } else {
    const cl_image_format format = {CL_RGBA, form_.halves ? CL_HALF_FLOAT : CL_FLOAT};
    Add(cl.clCreateImage(cl.context, flags, &format, image, memory.data(), &error));
  }
  // Binding the argument may have failed already, so a good error code mustn't set sound_ again.
  sound_ = sound_ && error == 0;
  if (!target) return;
  const cl_image_desc size = image ? *image : cl_image_desc{};
  // Runs only after the launch, when these locals are gone; hence the copies. The device is static
  // and may be held by reference.
  read_back_.push_back([&cl, target, size, memory = memory_.back(), halves = form_.halves, count] {
    std::vector<uint8_t> result(count);
    const size_t origin[3] = {}, region[3] = {size.image_width, size.image_height,
                                              std::max<size_t>(size.image_depth, 1)};
    // A width of 0 marks a buffer. Both reads block, so the result is complete before it is
    // decoded.
    const cl_int code = size.image_width
                            ? cl.clEnqueueReadImage(cl.queue, memory, 1, origin, region, 0, 0,
                                                    result.data(), 0, nullptr, nullptr)
                            : cl.clEnqueueReadBuffer(cl.queue, memory, 1, 0, count, result.data(),
                                                     0, nullptr, nullptr);
    Decode(result, halves, target);
    return code == 0;
  });
}

KernelRun& KernelRun::Image(const Tensor& source) {
  const cl_image_desc image = ImageOf(source);
  Add(source.values, form_.images ? &image : nullptr, nullptr);
  return *this;
}

KernelRun& KernelRun::Image(Tensor* target) {
  const cl_image_desc image = ImageOf(*target);
  Add(target->values, form_.images ? &image : nullptr, &target->values);
  return *this;
}

KernelRun& KernelRun::Image(const WeightTable& weights) {
  // Images start each channel on a new texel unless it has a single tap: 5 channels of 3 taps take
  // 20 elements, 5 of 1 tap take 5, widened to 8. Buffers stay packed, 15 and 5.
  const int row = weights.row(form_), width = (weights.plane(form_) + 3) / 4 * 4;
  const int pitch = form_.images ? width : weights.plane(form_);
  // Memory for constants is padded to 4 rows.
  std::vector<float> values(size_t(pitch) * ((weights.rows + 3) / 4 * 4), 30000.0f);
  for (int r = 0; r < weights.rows; ++r) {
    for (int c = 0; c < weights.channels; ++c) {
      for (int t = 0; t < weights.taps; ++t) {
        values[size_t(r) * pitch + c * row + t] = weights.at(r, c, t);
      }
    }
  }
  const cl_image_desc image =
      ImageSize(CL_MEM_OBJECT_IMAGE2D, width / 4, (weights.rows + 3) / 4 * 4, 0);
  Add(values, form_.images ? &image : nullptr, nullptr);
  return *this;
}

// The width is a whole padded plane, so the image has as many rows as the tensor has planes.
KernelRun& KernelRun::Rows(Tensor* planes) { return Table(&planes->values, planes->plane()); }

// For images the width has to be a multiple of 4 and divide the target's size, or texels and rows
// won't line up.
KernelRun& KernelRun::Table(std::vector<float>* target, int width) {
  const cl_image_desc image =
      ImageSize(CL_MEM_OBJECT_IMAGE2D, width / 4, target->size() / width, 0);
  Add(*target, form_.images ? &image : nullptr, target);
  return *this;
}

// Taken by value so that it can be padded with zeros: 5 elements become 8.
KernelRun& KernelRun::Buffer(std::vector<float> source) {
  source.resize((source.size() + 3) / 4 * 4);
  Add(source, nullptr, nullptr);
  return *this;
}

KernelRun& KernelRun::Buffer(std::vector<float>* target) {
  Add(*target, nullptr, target);
  return *this;
}

// The driver gets a copy here, not guarded memory. Results return to the same address, which has
// to stay valid until Run is over.
KernelRun& KernelRun::Bytes(void* data, size_t size) {
  if (!sound_) return *this;
  Device& cl = TheDevice();
  cl_int error = 0;
  Add(cl.clCreateBuffer(cl.context, CL_MEM_READ_WRITE | CL_MEM_COPY_HOST_PTR, size, data, &error));
  read_back_.push_back([&cl, data, size, memory = memory_.back()] {
    return cl.clEnqueueReadBuffer(cl.queue, memory, 1, 0, size, data, 0, nullptr, nullptr) == 0;
  });
  return *this;
}

// All words form a single argument of count * 4 bytes; missing words are 0 and surplus ones are
// cut off.
KernelRun& KernelRun::Shape(std::vector<int> words, size_t count) {
  words.resize(count);
  return Value(words.data(), count * 4);
}

// The slot number advances with each argument, so the order of calls is the kernel's order. A null
// value with a size reserves local memory.
KernelRun& KernelRun::Value(const void* value, size_t size) {
  if (sound_) sound_ = TheDevice().clSetKernelArg(kernel_, next_++, size, value) == 0;
  return *this;
}

bool KernelRun::Run(Extents size, std::vector<size_t> group) {
  if (!sound_) return false;
  Device& cl = TheDevice();
  const kernel_block& block = binary_->blocks[entry_];
  const auto blocks = [](int extent, uint32_t step) { return (extent + step - 1) / step; };
  // Each extent is rounded up to whole blocks: 10 elements in steps of 4 make 3 work items. OpenCL
  // has only three dimensions here, so depth, channels and batch share the last, each rounded
  // before they are multiplied.
  const size_t global[3] = {
      blocks(size.w, block.w), blocks(size.h, block.h),
      size_t(blocks(size.d, block.d)) * blocks(size.c, block.c) * blocks(size.n, block.n)};
  bool done =
      cl.clEnqueueNDRangeKernel(cl.queue, kernel_, 3, nullptr, global,
                                group.empty() ? nullptr : group.data(), 0, nullptr, nullptr) == 0 &&
      cl.clFinish(cl.queue) == 0;
  // read() stands first so that the remaining results are still fetched after a failure. A given
  // group needs three entries.
  for (const auto& read : read_back_) done = read() && done;
  return done;
}

void ExpectInEveryForm(const Tensor& expected,
                       const std::function<bool(const TensorForm&, Tensor*)>& launch,
                       double tolerance) {
  for (const TensorForm& form : kTensorForms) {
    // Starts at 77 everywhere, so an element that the kernel leaves out shows up in the
    // comparison.
    Tensor actual(expected.size, 77);
    EXPECT_TRUE(launch(form, &actual)) << form.name;
    EXPECT_TRUE(SameTensors(expected, actual, form, tolerance)) << form.name;
  }
}

Tensor Computed(Extents size, const std::function<double(int, int, int, int, int)>& f) {
  Tensor result(size);
  for (int z = 0; z < result.planes(); ++z) {
    // Undoes the plane number (n * c + channel) * d + depth: with 3 channels and depth 2, plane 7
    // is batch 1, channel 0, depth 1.
    const int d = z % size.d, c = z / size.d % size.c, n = z / size.d / size.c;
    for (int y = 0; y < size.h; ++y) {
      for (int x = 0; x < size.w; ++x) result.at(z, y, x) = float(f(n, c, d, y, x));
    }
  }
  return result;
}
