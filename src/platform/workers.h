// Short-lived worker threads: every thread of the library starts here and is
// joined before the call that started it returns.
#pragma once

#include <functional>

// Start routine of all worker threads. Takes a heap-allocated
// std::function<void()>, runs it once and frees it. Always returns null.
void* ThreadEntry(void* closure);

// How many threads, the caller included, share the work of one stage: the
// machine's processors, at most 8.
int WorkerCount();

// For tests and benchmarks: overrides WorkerCount; 0 restores the default.
// No result may depend on it.
void SetWorkerCount(int count);

// Runs participant(0) to participant(count - 1) at the same time, the last one
// on the caller's thread, and returns when all are done. Where a thread can't
// be started, the caller does its part.
void RunParticipants(int count, const std::function<void(int)>& participant);

// Runs item(i) for every i below count, spread over the workers. Returns the
// result of the lowest item that failed, or 0. All items run in any case.
[[nodiscard]] int ForEachItem(int count, const std::function<int(int)>& item);

// One task beside the caller's own work.
class SideTask {
 public:
  SideTask() = default;
  ~SideTask() { Join(); }
  SideTask(const SideTask&) = delete;
  SideTask& operator=(const SideTask&) = delete;

  // What the task refers to must live until Join.
  void Start(std::function<int()> task);
  // Waits for the task and returns its result; 0 when none was started. A
  // second call returns the same.
  int Join();

 private:
  unsigned long thread_ = 0;
  bool running_ = false;
  int result_ = 0;
};
