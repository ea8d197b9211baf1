// Short-lived worker threads, joined before the call that started them returns. Nothing here
// allocates, and work whose thread can't be started is done by the caller.
#pragma once

#include <pthread.h>

#include <cstddef>
#include <new>
#include <type_traits>

#include "platform/function_ref.h"

// What a thread runs. It lives with whoever joins the thread.
struct ThreadTask {
  void (*run)(void* context, int index);
  void* context;
  int index;
};

// Start routine of all threads. Takes a ThreadTask, or null for no work, and always returns
// null.
void* ThreadEntry(void* task);

// Starts a thread of the library. False when the system has none to give.
[[nodiscard]] bool StartThread(ThreadTask* task, pthread_t* thread);

constexpr int kMaxWorkers = 8;

// How many threads, the caller included, share the work of one stage: as many as there are
// processors that the caller may run on, at most kMaxWorkers. The system can change that at
// any time.
int WorkerCount();

// For tests and benchmarks: overrides WorkerCount; 0 restores the default.
// No result may depend on it.
void SetWorkerCount(int count);

// For tests: as if the system had no threads to give.
void FailThreadsForTest(bool fail);

// Runs participant(0) to participant(count - 1) at the same time, the last one
// on the caller's thread, and returns when all are done.
void RunParticipants(int count, FunctionRef<void(int)> participant);

// Runs item(i) for every i below count, spread over the workers. Returns the
// result of the lowest item that failed, or 0. All items run in any case. At most maxThreads
// threads work; below 1 there is no limit.
[[nodiscard]] int ForEachItem(int count, FunctionRef<int(int)> item, int maxThreads = 0);

// One task beside the caller's own work.
class SideTask {
 public:
  SideTask() = default;
  ~SideTask() { Join(); }
  SideTask(const SideTask&) = delete;
  SideTask& operator=(const SideTask&) = delete;

  // Copies the task, which holds a few references or numbers. What it refers to must live
  // until Join.
  template <typename Task>
  void Start(Task task) {
    static_assert(sizeof(Task) <= kTaskBytes && std::is_trivially_copyable_v<Task>);
    Join();
    new (task_) Task(task);
    call_ = [](void* copy) { return (*static_cast<Task*>(copy))(); };
    Launch();
  }
  // Waits for the task and returns its result; 0 when none was started. A
  // second call returns the same.
  int Join();

 private:
  static constexpr size_t kTaskBytes = 4 * sizeof(void*);
  void Launch();

  alignas(void*) std::byte task_[kTaskBytes];
  int (*call_)(void* task) = nullptr;
  ThreadTask threadTask_ = {};
  pthread_t thread_ = {};
  bool running_ = false;
  int result_ = 0;
};
