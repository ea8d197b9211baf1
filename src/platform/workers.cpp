/*
 * Spreads work over threads and falls back to the calling thread where one can't be started, so
 * work is still done. ForEachItem hands out items through RunParticipants, and SideTask runs a
 * single call beside its caller; both start threads with StartThread. A ThreadTask is passed by
 * address and must stay in place until its thread is joined.
 */
#include "platform/workers.h"

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "platform/system.h"

namespace {

// 0 means no override, so SetWorkerCount(0) goes back to the number of usable processors.
std::atomic<int> workerCountOverride{0};
std::atomic<bool> threadsFail{false};

}  // namespace

void* ThreadEntry(void* task) {
  if (const auto* own = static_cast<const ThreadTask*>(task)) own->run(own->context, own->index);
  return nullptr;
}

bool StartThread(ThreadTask* task, pthread_t* thread) {
  return !threadsFail && pthread_create(thread, nullptr, ThreadEntry, task) == 0;
}

int WorkerCount() {
  if (const int count = workerCountOverride) return count;
  return std::clamp(UsableProcessors(), 1, kMaxWorkers);
}

void SetWorkerCount(int count) { workerCountOverride = std::clamp(count, 0, kMaxWorkers); }

void FailThreadsForTest(bool fail) { threadsFail = fail; }

void RunParticipants(int count, FunctionRef<void(int)> participant) {
  pthread_t threads[kMaxWorkers];
  ThreadTask tasks[kMaxWorkers];
  bool started[kMaxWorkers] = {};
  // The caller takes part itself: a count of 4 starts threads for 0 to 2, and the caller runs 3.
  const int others = std::clamp(count - 1, 0, kMaxWorkers);
  for (int i = 0; i < others; ++i) {
    tasks[i] = {[](void* work, int index) { (*static_cast<FunctionRef<void(int)>*>(work))(index); },
                &participant, i};
    started[i] = StartThread(&tasks[i], &threads[i]);
  }
  for (int i = others; i < count; ++i) participant(i);
  // Nothing returns before this loop ends, because the threads use tasks and participant on this
  // stack.
  for (int i = 0; i < others; ++i) {
    if (started[i]) {
      pthread_join(threads[i], nullptr);
    } else {
      participant(i);
    }
  }
}

int ForEachItem(int count, FunctionRef<int(int)> item, int maxThreads) {
  std::atomic<int> next{0};
  std::atomic<int64_t> firstFailure{INT64_MAX};  // item << 32 | code: the lowest item wins
  const int threads = std::min(count, WorkerCount());
  RunParticipants(maxThreads < 1 ? threads : std::min(threads, maxThreads), [&](int) {
    for (int i = next++; i < count; i = next++) {
      const int code = item(i);
      if (code == 0) continue;
      // The unsigned cast keeps a negative code out of the item's half. Item 3 with code -30 stays
      // below item 5 with any code, and the low half turns back into -30.
      const int64_t failure = int64_t{i} << 32 | static_cast<uint32_t>(code);
      int64_t seen = firstFailure;
      // A failed exchange reloads seen, so the loop ends once this failure is stored or a lower
      // one is there.
      while (failure < seen && !firstFailure.compare_exchange_weak(seen, failure)) {
      }
    }
  });
  return firstFailure == INT64_MAX ? 0 : static_cast<int>(firstFailure & 0xFFFFFFFF);
}

void SideTask::Launch() {
  threadTask_ = {[](void* self, int) {
                   auto* task = static_cast<SideTask*>(self);
                   task->result_ = task->call_(task->task_);
                 },
                 this, 0};
  running_ = StartThread(&threadTask_, &thread_);
  // Without a thread the call runs right here, and Join then just returns its result.
  if (!running_) ThreadEntry(&threadTask_);
}

int SideTask::Join() {
  if (running_) pthread_join(thread_, nullptr);
  running_ = false;
  return result_;
}
