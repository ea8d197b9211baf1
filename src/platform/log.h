// The Android log.
#pragma once

enum LogPriority { kLogInfo = 4, kLogError = 6 };  // of what goes on, and of failures

// On Android the system's, elsewhere log_host.cpp, which writes failures to stderr.
#pragma GCC visibility push(default)
extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
#pragma GCC visibility pop
