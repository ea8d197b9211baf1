// System properties and processor files for machines that are no phone.
#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <string>

#include "platform/processor_folder.h"
#include "platform/system.h"
#include "platform/system_testing.h"

namespace {

// The lock guards both the properties and the folder, since tests may change them while other
// threads read.
struct Phone {
  std::mutex lock;
  std::map<std::string, std::string> properties;
  std::string processorFolder;
};

// Built on the first call, so it is ready even for code that runs before main.
Phone& ThePhone() {
  static Phone phone;
  return phone;
}

}  // namespace

int __system_property_get(const char* name, char* value) {
  Phone& phone = ThePhone();
  std::lock_guard guard(phone.lock);
  const auto found = phone.properties.find(name);
  // A copy, with "" for a property that was not set.
  const std::string text = found == phone.properties.end() ? "" : found->second;
  // Leaves room for the final zero: of 100 characters 91 are written, and 91 is returned.
  const size_t length = std::min<size_t>(text.size(), kPropertyValueMax - 1);
  std::memcpy(value, text.data(), length);
  value[length] = 0;
  return static_cast<int>(length);
}

std::string ProcessorFolder() {
  Phone& phone = ThePhone();
  std::lock_guard guard(phone.lock);
  return phone.processorFolder;
}

void SetPropertyForTest(const char* name, const char* value) {
  Phone& phone = ThePhone();
  std::lock_guard guard(phone.lock);
  if (value) {
    phone.properties[name] = value;
  } else {
    phone.properties.erase(name);
  }
}

void SetProcessorFolderForTest(const char* folder) {
  Phone& phone = ThePhone();
  std::lock_guard guard(phone.lock);
  // An empty name makes the functions that read or switch processors return false.
  phone.processorFolder = folder ? folder : "";
}
