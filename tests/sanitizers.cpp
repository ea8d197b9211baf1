// What sanitizers ask every test program for.

// Leaks of the machine's own GPU drivers.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libVkLayer_khronos_validation.so\n"
         "leak:libpocl.so\n";  // when it compiles kernels for the first time
}

// Else the leak checker looks for thread-local memory where today's C library keeps other things,
// and crashes now and then.
extern "C" const char* __asan_default_options() { return "intercept_tls_get_addr=0"; }
