#include "support/test_driver.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>

TestDriver& Driver() {
  static TestDriver* const driver = [] {
    void* library = dlopen("libOpenCL.so", RTLD_NOW | RTLD_GLOBAL);
    void* found = library ? dlsym(library, "testDriver") : nullptr;
    if (!found) {
      std::fprintf(stderr, "the tests' libOpenCL.so was not found\n");
      std::abort();
    }
    return static_cast<TestDriver*>(found);
  }();
  return *driver;
}
