// A pool of threads that serves many small batches of tasks, and matrix products
// that run on it.
#pragma once

#include <cstdint>

struct TaskPool;

// Starts min(nThreads, configured processors, 16) threads; 0 means one for each
// processor that is online. Null when memory or a thread is missing.
TaskPool* Pool_Create(uint32_t nThreads);

// Queues fn(arg). Returns the task's id (0 or more), -1 for a null pool, or -4
// when 32 tasks are queued already.
int Pool_Post(TaskPool* pool, void (*fn)(void*), void* arg);

// Blocks until the task has run; each id is waited for once. Returns 0, or -1 for
// a null pool. Keep at most 32 tasks posted and not waited for.
int Pool_Wait(TaskPool* pool, int id);

// Ends the threads and frees the pool; tasks still queued never run. Returns 0,
// -1 for a null pool, or -3 when it is being destroyed already.
int Pool_Destroy(TaskPool* pool);

uint32_t Pool_ThreadCount(const TaskPool* pool);

struct TaskExecutor;

// Makes an executor on the given pool, or on one of its own when null, and
// switches on the processors that the phone keeps offline. Null on failure.
TaskExecutor* Exec_Create(TaskPool* pool);

// D = A B, for dense row-major matrices: A is M x K, B is K x N, D is M x N. Each
// element adds up in order of k with fused multiply-adds. Returns 0, or -1 when a
// matrix is null.
[[nodiscard]] int Exec_Sgemm(TaskExecutor* executor, const float* A, const float* B, float* D,
                             int M, int K, int N);

// Puts the processors back as they were and frees the executor. `pool` is what
// Exec_Create was given. Returns 0, -1 for a null executor, or -6 when its own
// pool is being destroyed already.
int Exec_Destroy(TaskPool* pool, TaskExecutor* executor);

// The product of `rows` rows, on the caller's thread.
[[nodiscard]] int SgemmBand(float* D, const float* A, const float* B, int rows, int K, int N);
