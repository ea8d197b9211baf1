// Opens the phone's OpenCL library at run time and gives the HDR engine its
// functions.
#pragma once

#include "platform/driver_library.h"
#include "platform/opencl.h"

// Logs "Error: NAME = (null).".
void LogMissingOpenCLEntry(const char* name);

// The engine's driver functions. Everything is empty until LoadOpenCLLibrary;
// between unloading and the next load nothing may be called.
struct OpenCLSymbolTable {
#define QHDR_DECLARE_ENTRY(name, ...) OpenCLEntry<__VA_ARGS__, LogMissingOpenCLEntry> name{#name};
  QHDR_OPENCL_FUNCTIONS(QHDR_DECLARE_ENTRY)
#undef QHDR_DECLARE_ENTRY
};

// One for the process: openCL.clFlush(queue).
extern OpenCLSymbolTable openCL;

// Fills the table. Returns 0, or -1 with the table as it was. What was opened belongs to
// the caller, after a failure too.
[[nodiscard]] int LoadOpenCLLibrary(DriverLibrary* library);

// Closes what LoadOpenCLLibrary opened. Returns the status of the last close, 0 when there
// was none.
int UnloadOpenCLLibrary(DriverLibrary* library);
