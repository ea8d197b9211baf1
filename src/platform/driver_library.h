// Opens the phone's driver libraries at run time. They lie in the vendor partition, which
// dlopen may not reach; where the platform has a loader for it, that one is used.
#pragma once

#include <initializer_list>

// The platform's loader for vendor libraries. Without handle there is none.
struct VendorLoader {
  void* handle;
  void* (*load)(const char* name, int flags);
  int (*unload)(void* library);

  bool complete() const { return load && unload; }
};

// A plain record, zero while nothing is open; copies name the same library.
struct DriverLibrary {
  VendorLoader loader;
  void* handle;
  bool byLoader;  // it came through the loader, and goes back that way
};

enum class DriverSearch {
  kOneWay,   // where there is a loader, through it alone, even if it lacks a function
  kEveryWay  // a loader in the process itself counts too, and dlopen comes last
};

// Opens the first of the names that there is. False when there is none; the loader then
// stays open and tells why, until CloseDriverLibrary.
[[nodiscard]] bool OpenDriverLibrary(std::initializer_list<const char*> names, DriverSearch search,
                                     DriverLibrary* library);

// Null when the library lacks the function, or isn't open.
void* FindDriverFunction(const DriverLibrary& library, const char* name);

// 0 for whatever was closed, or wasn't open.
struct DriverCloseStatus {
  int library, loader;
};

// Closes both and makes the record zero.
DriverCloseStatus CloseDriverLibrary(DriverLibrary* library);
