// Turns layer lists and raw weights into the two parts of stored networks.
//
//   build_networks MODELS_FOLDER OUTPUT_FOLDER NAME...
//
// NAME_gpu stands for the same network on OpenCL devices.
#include <cstdio>
#include <exception>
#include <fstream>

#include "model_reader.h"

namespace {

void Write(const std::string& path, const std::vector<uint64_t>& words) {
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(words.data()),
             static_cast<std::streamsize>(words.size() * sizeof(uint64_t)));
  if (!file.flush()) throw std::runtime_error(path + " can't be written");
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 4) {
    std::fprintf(stderr, "usage: %s MODELS_FOLDER OUTPUT_FOLDER NAME...\n", arguments[0]);
    return 2;
  }
  try {
    for (int i = 3; i < count; ++i) {
      const std::string name = arguments[i], start = std::string(arguments[2]) + "/" + name;
      const bool gpu = name.ends_with("_gpu");
      const model m = read_model(arguments[1], name.substr(0, name.size() - (gpu ? 4 : 0)),
                                 gpu ? kelp_device_opencl : kelp_device_cpu);
      Write(start + ".graph", m.graph);
      Write(start + ".weights", m.weights);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
  return 0;
}
