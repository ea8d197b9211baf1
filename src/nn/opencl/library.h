// The phone's OpenCL library, opened at run time for the networks.
#pragma once

#include "platform/opencl.h"

inline void ignore_missing_entry(const char*) {}

// Functions that the library lacks answer as OpenCLEntry tells, without a word: older
// drivers are no fault. They leave error codes unwritten, so preset those.
struct ocl_library {
#define QHDR_DECLARE_ENTRY(name, ...) OpenCLEntry<__VA_ARGS__, ignore_missing_entry> name{#name};
  QHDR_OPENCL_FUNCTIONS(QHDR_DECLARE_ENTRY)
#undef QHDR_DECLARE_ENTRY
};

// One for the process: cl.clFlush(queue). Functions may be called while the runtime has
// a user; see runtime.h.
extern ocl_library cl;

// Opens the first library that there is. After a failure closing is still due.
[[nodiscard]] bool open_ocl_library();
void close_ocl_library();

// Asks the driver for a function of an extension, which libraries needn't export. Arm's
// memory import is found once, and then stands in `cl` too.
void* find_ocl_extension(cl_platform_id platform, const char* name);
