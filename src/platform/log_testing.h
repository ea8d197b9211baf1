// Lets a test read what the library logs, off Android.
#pragma once

#include <string>

// From its construction on, log lines ("tag: text\n") are collected instead of
// printed. One at a time.
class LogCapture {
 public:
  LogCapture();
  ~LogCapture();
  LogCapture(const LogCapture&) = delete;
  LogCapture& operator=(const LogCapture&) = delete;
  std::string Text() const;
};
