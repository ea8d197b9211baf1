// Opens the phone's OpenCL library at run time and gives the HDR engine its
// functions. On Android the library lies in the vendor partition and is reached
// through the platform's loader for it.
#pragma once

#include "platform/opencl.h"

// Logs "Error: NAME = (null).".
void LogMissingOpenCLEntry(const char* name);

// The engine's driver functions. Everything is empty until LoadOpenCLLibrary;
// between unloading and the next load nothing may be called.
struct OpenCLSymbolTable {
  void* (*android_load_sphal_library)(const char* name, int flags) = nullptr;
  int (*android_unload_sphal_library)(void* library) = nullptr;

#define QHDR_DECLARE_ENTRY(name, ...) OpenCLEntry<__VA_ARGS__, LogMissingOpenCLEntry> name{#name};
  QHDR_OPENCL_FUNCTIONS(QHDR_DECLARE_ENTRY)
#undef QHDR_DECLARE_ENTRY
};

// One for the process: openCL.clFlush(queue).
extern OpenCLSymbolTable openCL;

// Fills the table. Returns 0, or -1 with the table's functions as they were. The
// handles belong to the caller, after a failure too; vendorLoader is null where
// the library was opened directly.
[[nodiscard]] int LoadOpenCLLibrary(void** vendorLoader, void** library);

// Closes what LoadOpenCLLibrary opened; both may be null. Returns the status of
// the last close, 0 when there was none.
int UnloadOpenCLLibrary(void* vendorLoader, void* library);
