// Makes a test program a phone before the runtime looks for drivers, which it does ahead
// of main. PHONE is its "ro.hardware"; MISSING names a library that it lacks, FAILING a function
// that fails.
#include <dlfcn.h>
#include <unistd.h>

#include <cstdlib>

#include "phone.h"
#include "platform/system_testing.h"

extern "C" void* __real_dlopen(const char* name, int flags);
extern "C" void* __wrap_dlopen(const char* name, int flags) {
  return name && ThePhone().missing.count(name) ? nullptr : __real_dlopen(name, flags);
}

namespace {

__attribute__((constructor(101))) void Start() {
  const char* hardware = std::getenv("PHONE");
  const char* missing = std::getenv("MISSING");
  const char* failing = std::getenv("FAILING");
  SetPropertyForTest("ro.hardware", hardware ? hardware : "mt6771");
  if (missing) ThePhone().missing.insert(missing);
  if (failing) ThePhone().failing = failing;
  // The runtime also looks for the files themselves, by their bare names.
  if (chdir(PHONE_FOLDER)) std::abort();
}

}  // namespace
