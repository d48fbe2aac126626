/// What the thread sanitizer is told in every test program.

#ifdef ZEB_THREAD_SANITIZER

// It sees the calls that oneTBB's library makes to the C library, but not the order between them.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_suppressions() {
  return "called_from_lib:libtbb.so\n";
}

#endif
