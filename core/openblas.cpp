/// What the core's private copy of OpenBLAS is told. These definitions take the place of the
/// archive's own, and stay as hidden as the archive.

#include <cstddef>

#include "zeb_core/serv.hpp"

extern "C" {

// One thread, whatever the environment says. Setting the count later would leave idle threads.
int openblas_num_threads_env() { return 1; }
int openblas_goto_num_threads_env() { return 1; }
int openblas_omp_num_threads_env() { return 1; }
int openblas_omp_adaptive_env() { return 0; }
int openblas_block_factor() { return 0; }
int openblas_verbose() { return 0; }
unsigned openblas_thread_timeout() { return 0; }
void openblas_read_env() {}

// Wrong arguments that BLAS and LAPACK find are reported like our own.
void xerbla_(const char* routine, const int* position, int length) {
  while (length > 0 && (routine[length - 1] == ' ' || routine[length - 1] == '\0')) --length;
  zeb_serv_xerbla(routine, position, length);
}

}  // extern "C"
