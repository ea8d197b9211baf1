// Facts about the phone: system properties and processors.
#pragma once

#include <cstdint>

// Longest value of a system property, with its final zero.
constexpr int kPropertyValueMax = 92;

// Writes the property's value, or "", into value[kPropertyValueMax] and returns
// its length. On Android the system's, elsewhere system_host.cpp.
#pragma GCC visibility push(default)
extern "C" int __system_property_get(const char* name, char* value);
#pragma GCC visibility pop

// Processors that the machine has, offline ones included.
int ConfiguredProcessors();
int OnlineProcessors();
// Those that the calling thread, and what it starts, may run on.
int UsableProcessors();

// Restricts the calling thread to processors `first` and above. Does nothing off
// Android: the machine's own scheduling stays as it is.
void PinThreadToProcessorsFrom(int first);

// Asks for large pages in a fresh block that is about to be filled. The first touch of
// 4 KiB pages costs more than most filters do. Small blocks stay as they are.
void PreferLargePages(void* block, int64_t bytes);

// The size of the buffer that a descriptor names, or -1 when the system doesn't tell.
int64_t SharedBufferBytes(int descriptor);

// Reads whether a processor is online, or switches it. False when the system
// doesn't tell or refuses, and always off Android unless a test gave a folder.
bool ReadProcessorOnline(int processor, bool* online);
bool SetProcessorOnline(int processor, bool online);
