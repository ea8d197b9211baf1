// A mutex that is ready before any constructor runs and stays so after every
// destructor: co-processors are let go of while the process exits.
#pragma once

#include <pthread.h>

class plain_mutex {
 public:
  void lock() { pthread_mutex_lock(&handle_); }
  void unlock() { pthread_mutex_unlock(&handle_); }

 private:
  pthread_mutex_t handle_ = PTHREAD_MUTEX_INITIALIZER;
};
