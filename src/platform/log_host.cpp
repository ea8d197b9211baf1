// Logging for machines without the Android log.
#include <cstdarg>
#include <cstdio>
#include <mutex>

#include "platform/log.h"
#include "platform/log_testing.h"

namespace {

// Guards captured and the string behind it, so lines logged by several threads don't mix.
std::mutex lock;
std::string* captured = nullptr;

}  // namespace

int __android_log_print(int priority, const char* tag, const char* format, ...) {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  // The result is the full length even where text is cut: a message of 2000 characters keeps its
  // first 1023 and still returns 2000.
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  std::lock_guard guard(lock);
  // A capture takes lines of either priority; without one, those below kLogError are dropped.
  if (captured) {
    captured->append(tag).append(": ").append(text).append("\n");
  } else if (priority >= kLogError) {
    std::fprintf(stderr, "%s: %s\n", tag, text);
  }
  return length;
}

LogCapture::LogCapture() {
  std::lock_guard guard(lock);
  captured = new std::string;
}

LogCapture::~LogCapture() {
  std::lock_guard guard(lock);
  delete captured;
  captured = nullptr;
}

std::string LogCapture::Text() const {
  std::lock_guard guard(lock);
  return *captured;
}
